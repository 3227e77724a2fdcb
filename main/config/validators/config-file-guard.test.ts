/*
 * Covers the way of a configuration file before it is written: its path tells the type, its
 * content is validated for that type, and the result becomes text for the agent. The helper check
 * feeds the validator and summary shortens each issue to one line. The comparisons include the
 * order of the issues, so reordering the checks in a validator can break them.
 */
import { describe, expect, it } from 'vitest'
import type { ValidationResult } from '../schemas/validation-result'
import { type ConfigFileType, detectConfigFileType, validateConfigFileContent } from './config-file-guard'
import { formatValidationResult } from './format-validation-result'

// Sources count under .ai and not directly under the root, while skills and statuses do lie there.
// "/ws-other" begins like the root but is another folder, so comparing bare prefixes would wrongly
// accept its automations.json.
it.each([
  ['/ws/.ai/sources/github/config.json', { type: 'source', slug: 'github' }],
  ['\\ws\\skills\\review\\SKILL.md', { type: 'skill', slug: 'review' }],
  ['/ws/.ai/sources/github/permissions.json', { type: 'permissions', slug: 'github' }],
  ['/ws/statuses/config.json', { type: 'statuses' }],
  ['/ws/sources/github/config.json', undefined],
  ['/ws-other/automations.json', undefined],
])('recognises %s', (path, expected) => {
  // The same root with a closing slash and with backslashes: neither may change what is
  // recognised.
  for (const root of ['/ws', '/ws/', '\\ws\\']) {
    const detection = detectConfigFileType(path, root)
    if (expected) expect(detection).toMatchObject(expected)
    else expect(detection).toBeUndefined()
  }
})

/**
 * Text is passed on untouched, which allows torn JSON and skill files; other content is turned
 * into JSON first.
 */
const check = (type: ConfigFileType, content: unknown, slug?: string): ValidationResult =>
  validateConfigFileContent(
    { type, slug, displayFile: 'permissions.json' },
    typeof content === 'string' ? content : JSON.stringify(content),
  )

/** Each issue as "path: beginning of the message". */
const summary = ({ errors, warnings }: ValidationResult) => ({
  errors: errors.map(({ path, message }) => `${path}: ${message}`),
  warnings: warnings.map(({ path, message }) => `${path}: ${message}`),
})

describe('a configuration file that an agent is about to write', () => {
  it('must be JSON', () => {
    for (const type of ['source', 'statuses', 'labels', 'permissions'] as const) {
      expect(check(type, '{"torn').errors).toMatchObject([
        { path: '', message: expect.stringMatching(/^Invalid JSON: /) },
      ])
    }
  })

  it('keeps the statuses that the system needs', () => {
    const status = { category: 'open', isFixed: true, isDefault: false, order: 0 }
    const statuses = [
      { ...status, id: 'todo', label: 'Todo', isFixed: false },
      { ...status, id: 'done', label: 'Done' },
      { ...status, id: 'done', label: 'Done again' },
    ]
    expect(summary(check('statuses', { version: 1, defaultStatusId: 'new', statuses }))).toEqual({
      errors: [
        "statuses: Required fixed status 'cancelled' is missing",
        "statuses[id=done]: Duplicate status ID 'done'",
        "defaultStatusId: Default status 'new' does not exist in statuses array",
      ],
      warnings: [
        "statuses[id=todo].isFixed: Status 'todo' should have isFixed: true",
        'statuses: No status with category "closed" - sessions cannot be archived',
      ],
    })
  })

  it('has labels with unique ids, five levels at most and patterns that compile', () => {
    // Builds a single chain from level-1 down to level-7, two levels deeper than allowed.
    const nest = (level: number): object[] => [
      { id: `level-${level}`, name: 'Level', ...(level < 7 && { children: nest(level + 1) }) },
    ]
    // The twin repeats an id from below the permitted depth, so the search for duplicates has to
    // go through the whole tree. Its first pattern repeats a group that itself repeats, which can
    // make matching extremely slow and is an error. The second compiles but captures nothing,
    // which is a warning.
    const twin = { id: 'level-7', name: 'Twin', autoRules: [{ pattern: '(a+)+' }, { pattern: 'b' }] }
    const fourth = 'labels[0].children[0].children[0].children[0]'
    expect(summary(check('labels', { version: 1, labels: [...nest(1), twin] }))).toEqual({
      errors: [
        expect.stringMatching(/^labels\[1\]\.id: Duplicate label ID 'level-7'/),
        `${fourth}.children[0].children: Label tree exceeds maximum depth of 5 levels`,
        expect.stringMatching(/^labels\[1\]\.autoRules\[0\]\.pattern: Pattern contains nested quantifiers/),
      ],
      warnings: [expect.stringMatching(/^labels\[1\]\.autoRules\[1\]\.pattern: Pattern has no capture groups/)],
    })
  })

  it('names the permission pattern that does not compile', () => {
    // The first pattern is valid, so the issue must point to index 1. The place appears twice
    // because the message repeats the path that summary puts in front.
    expect(summary(check('permissions', { allowedBashPatterns: ['^ls$', '('] })).errors).toEqual([
      'allowedBashPatterns[1]: allowedBashPatterns[1]: Invalid regex pattern: (',
    ])
  })

  // Frontmatter that is not valid YAML ends the check with one error, although the slug is wrong
  // too. The third file can be read, so its faults are reported together, and a body of spaces
  // counts as no content.
  it.each([
    { text: '---\nname: A\ndescription: B\n---\nDo it.', slug: 'my-skill', errors: [] },
    { text: '---\nname: [\n---\n', slug: 'My Skill', errors: ['frontmatter'] },
    { text: '---\nname: A\n---\n \n', slug: 'My Skill', errors: ['slug', 'description', 'content'] },
  ])('is a skill with a description and instructions: $errors', ({ text, slug, errors }) => {
    expect(check('skill', text, slug).errors.map(issue => issue.path)).toEqual(errors)
  })

  it('gets a folder name suggested for a skill', () => {
    const text = '---\nname: A\ndescription: B\n---\nDo it.'
    // Letters become small, runs of spaces or hyphens become one hyphen and the exclamation mark
    // is dropped. Nothing usable remains of "!!", so a fixed example name is suggested.
    expect(check('skill', text, '!My  Skill--2').errors[0]?.suggestion).toBe("Rename folder to 'my-skill-2'")
    expect(check('skill', text, '!!').errors[0]?.suggestion).toBe("Rename folder to 'valid-slug-name'")
  })
})

it('formats a result for the agent', () => {
  const issue = { file: 'a.json', path: 'b', message: 'Wrong', severity: 'error', suggestion: 'Mend it' } as const
  expect(formatValidationResult({ valid: true, errors: [], warnings: [] })).toBe('All configuration files are valid.')
  // The list of warnings is empty, so the text has no heading for them. The suggestion follows its
  // issue on an indented line.
  expect(formatValidationResult({ valid: false, errors: [issue], warnings: [] })).toBe(
    'Configuration has errors:\n\n**Errors:**\n- `a.json` at `b`: Wrong\n  → Mend it\n',
  )
})
