/*
 * Checks which issues the validators report, at which path and in which order. Most manifest cases
 * alter one sound manifest in a few places, and the expected lists are compared whole, so an extra
 * or reordered issue fails too. The last test covers the two ways in which a package is refused
 * with an error.
 */
import { expect, it } from 'vitest'
import { assertValid, validateRunnableAgentManifest, validateRunnableAgentSkill } from './agent-validation'

const manifest = {
  schemaVersion: 1,
  slug: 'weekly-report',
  name: 'Weekly report',
  description: 'Writes the weekly report.',
  runtime: { type: 'llm', entrypoint: 'SKILL.md' },
  inputSchema: { type: 'object', properties: { topic: { type: 'string' } }, required: ['topic'] },
}
/**
 * The leading blank line, the mixed line endings and the space before a colon are deliberate: all
 * three must be accepted.
 */
const skill = '\n---\r\nname: report\r\ndescription : Writes.\r\n---\r\nDo it.'

it('accepts a sound package', () => {
  expect(() => assertValid(manifest, skill)).not.toThrow()
})

// Each row holds a label, a manifest and the expected "path: message" texts. The manifest itself
// has an empty path, hence the text that starts with a colon. "toString" shows that an inherited
// name does not count as a declared property.
it.each<[string, unknown, string[]]>([
  ['a list', [], [': manifest must be an object']],
  [
    'another version and a short slug',
    { ...manifest, schemaVersion: '1', slug: 'ab' },
    ['schemaVersion: schemaVersion must be 1', 'slug: slug must match lowercase kebab-case pattern'],
  ],
  ['no input', { ...manifest, inputSchema: undefined }, ['inputSchema: schema must be an object']],
  [
    'an input that is a text',
    { ...manifest, slug: 'A', inputSchema: { type: 'string' } },
    ['slug: slug must match lowercase kebab-case pattern', 'inputSchema.type: inputSchema must be an object schema'],
  ],
  [
    'an unknown type deep inside',
    { ...manifest, outputSchema: { type: 'array', items: { type: 'object', properties: { day: { type: 'date' } } } } },
    ['outputSchema.items.properties.day.type: schema type is required and must be supported'],
  ],
  [
    'a required field that is not there',
    { ...manifest, inputSchema: { type: 'object', required: ['toString'] } },
    ['inputSchema.required: required field "toString" is not defined in properties'],
  ],
  [
    'null instead of a list',
    { ...manifest, requiredSources: null, tags: [1], source: { type: 'web' } },
    [
      'requiredSources: requiredSources must be a string array',
      'tags: tags must be a string array',
      'source.type: only local source is supported',
    ],
  ],
])('says what is wrong with a manifest: %s', (_case, value, expected) => {
  const { valid, issues } = validateRunnableAgentManifest(value)
  expect(valid).toBe(false)
  expect(issues.map(issue => `${issue.path}: ${issue.message}`)).toEqual(expected)
})

// In the fourth text the closing marker follows the opening one directly, so both keys are
// missing. In the last, the indented name is not found, and nothing is left after the closing
// marker.
it.each([
  ['  ', ['SKILL.md']],
  ['name: x', ['SKILL.md.frontmatter']],
  ['---\nname: x\n', ['SKILL.md.frontmatter']],
  ['---\n---\nbody', ['SKILL.md.frontmatter.name', 'SKILL.md.frontmatter.description']],
  ['---\n  name: x\ndescription: y\n---\n', ['SKILL.md.frontmatter.name', 'SKILL.md.body']],
])('says what is missing in %j', (text, places) => {
  expect(validateRunnableAgentSkill(text).issues.map(issue => issue.path)).toEqual(places)
})

it('refuses a package with its code and all issues', () => {
  // A capital letter fails even the looser slug rule, so the error comes before any issues are
  // gathered.
  expect(() => assertValid({ ...manifest, slug: 'Abc' }, skill)).toThrow('Invalid runnable agent slug: Abc')
  // "abc-" passes the looser rule and fails the stricter one, so the full list is reached.
  expect(() => assertValid({ ...manifest, slug: 'abc-', name: '' }, '')).toThrow(
    expect.objectContaining({
      code: 'VALIDATION_FAILED',
      message:
        'slug: slug must match lowercase kebab-case pattern; name: name is required; SKILL.md: skill content is required',
    }),
  )
})
