/*
 * Exercises the guards on tool input together with the two neighbours that protect managed state
 * and point to the command-line tool. The cases share one temporary workspace, and those on
 * `config.json` build on each other: the file is absent at first, then valid, then replaced by a
 * pipe. A result of undefined from the redirect and block functions means that the call may go on.
 */
import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { ToolInput } from './check-types'
import { getConfigCliRedirect, getConfigDomainBashRedirect } from './cli-domain-policies'
import { getManagedStructuredStateBashBlock, getManagedStructuredStateBlock } from './managed-state'
import { authorizeRuntimeSkillName, expandToolPaths, stripToolMetadata, validateConfigWrite } from './tool-input-guards'

/**
 * A real folder is needed, since judging an edit reads the file from disk. Only the folder of the
 * source is made up front, not its `config.json`.
 */
const root = mkdtempSync(join(tmpdir(), 'korvane-guards-'))
const sourceConfig = join(root, '.ai/sources/crm/config.json')
beforeAll(() => mkdirSync(join(sourceConfig, '..'), { recursive: true }))
afterAll(() => rmSync(root, { recursive: true }))

describe('a rewritten input', () => {
  it('has its home folder expanded', () => {
    const input = { path: '~', pattern: '~' }
    // `pattern` keeps its "~" because it is no path field: in a search it is text to look for.
    expect(expandToolPaths('Grep', input).input).toEqual({ path: homedir(), pattern: '~' })
    // `toBe` asks for the same object, so an input that needs no change must not be copied.
    expect(expandToolPaths('Bash', input).input).toBe(input)
    // "~other" is not taken for somebody's home folder. The whole text counts as a relative path
    // below the given working folder.
    expect(expandToolPaths('Read', { file_path: '~other/a' }, '/work').input).toEqual({ file_path: '/work/~other/a' })
  })

  it('has lost what the model wrote for people', () => {
    const input = { command: 'ls' }
    // `_intent` is empty here and must still go: the presence of the key counts, not its value.
    expect(stripToolMetadata('Bash', { ...input, _intent: '' }).input).toEqual(input)
    expect(stripToolMetadata('Bash', input).input).toBe(input)
  })

  it.each([
    ['notes', 'korvane-runtime:notes'],
    [' other: notes ', 'korvane-runtime:notes'],
    ['', /^SKILL_INVALID_INPUT/],
    [5, /^SKILL_INVALID_INPUT/],
    ['secret', 'SKILL_NOT_IN_RUNTIME_SCOPE: Skill "secret" is not available to the current Digital Human.'],
  ])('names a skill of the turn: %s', (skill, expected) => {
    const result = authorizeRuntimeSkillName({ skill, args: 'a' }, ['notes'])
    // One table serves both outcomes: `expected` is the full skill name for an admitted call and
    // the text of the reason for a refused one. `args` shows that the other fields survive the
    // rewrite.
    if (result.allowed) expect(result.input).toEqual({ skill: expected, args: 'a' })
    else expect(result.reason).toMatch(expected)
  })
})

describe('state that lies in the database', () => {
  // The same file name is blocked or free depending on its folder: `permissions.json` counts below
  // a source, but not in `docs` or at the root of the disk.
  it.each([
    [{ file_path: 'statuses/config.json' }, 'statuses/config.json'],
    [{ file_path: join(root, '.ai/sources/crm/permissions.json') }, '.ai/sources/crm/permissions.json'],
    [{ file_path: 'docs/permissions.json' }, undefined],
    [{ file_path: '/permissions.json' }, undefined],
  ])('is not written to a file: %j', (input, path) => {
    const message = getManagedStructuredStateBlock('Write', input, root, root)?.message
    if (path) expect(message).toContain(`Direct writes to ${path} are blocked`)
    else expect(message).toBeUndefined()
  })

  // Paths are compared after quotes are joined and `x/..` is resolved, and an unclosed quote
  // doesn't hide one. A file name inside a longer quoted sentence is no path.
  it.each([
    ['cat views.json', 'views.json'],
    [`echo '{}'>"labels"/config.json`, 'labels/config.json'],
    ['cat ./x/../views.json | "', 'views.json'],
    ['echo "see views.json"', undefined],
    ['cat docs/views.json', undefined],
  ])('is not touched by a command: %s', (command, path) => {
    const message = getManagedStructuredStateBashBlock({ command }, root)?.message
    if (path) expect(message).toContain(`Direct Bash writes to ${path} are blocked`)
    else expect(message).toBeUndefined()
  })
})

it('lets no invalid configuration be written', () => {
  const check = (toolName: string, input: ToolInput) => {
    // `input` is spread last, so a case can bring its own `file_path`.
    const result = validateConfigWrite(toolName, { file_path: sourceConfig, ...input }, root)
    return result.valid ? undefined : result.error
  }
  // The middle of the pattern is open because the list of errors belongs to the validator; only
  // the frame around it is fixed here.
  expect(check('Write', { content: '{' })).toMatch(
    /^Cannot write invalid config to \.ai\/sources\/crm\/config\.json\.\n\nConfiguration has errors:[\s\S]*\n\nFix the errors above and try again\.$/,
  )
  // The same broken text passes in a file that isn't a known configuration file.
  expect(check('Write', { file_path: join(root, 'a.json'), content: '{' })).toBeUndefined()

  const config = {
    id: 'crm',
    name: 'a',
    slug: 'crm',
    provider: 'x',
    type: 'local',
    local: { path: '/a' },
    enabled: true,
  }
  writeFileSync(sourceConfig, JSON.stringify(config))
  // As a plain replacement string, `"$&"` would put the match back in and give `""a""`, which is
  // no JSON. Taken literally it gives the valid name `$&`.
  expect(check('Edit', { old_string: '"a"', new_string: '"$&"' })).toBeUndefined()
  // Only the first quote is removed, which already leaves `{id":"crm"` at the start.
  expect(check('Edit', { old_string: '"', new_string: '' })).toContain('Cannot write')

  // Reading a pipe would hold the whole program until somebody writes.
  rmSync(sourceConfig)
  execFileSync('mkfifo', [sourceConfig])
  // The writer waits until somebody opens the pipe. If the check read it, it would get `{` and
  // refuse the edit, so the undefined below shows that the pipe was left alone.
  const writer = spawn('sh', ['-c', 'echo "{" > "$0"', sourceConfig])
  expect(check('Edit', { old_string: 'a', new_string: 'b' })).toBeUndefined()
  // Nobody has read the pipe, so the writer could otherwise wait on after the test.
  writer.kill()
})

it('lets no edit break a skill that works', () => {
  const file_path = join(root, 'content/skills/notes/SKILL.md')
  const check = (toolName: string, input: ToolInput) => validateConfigWrite(toolName, { file_path, ...input }, root)
  // No skill file exists yet, so a draft without a header breaks nothing that worked.
  expect(check('Write', { content: 'A first draft' }).valid).toBe(true)
  mkdirSync(join(file_path, '..'), { recursive: true })
  writeFileSync(file_path, '---\nname: Notes\ndescription: Takes notes\n---\nWrite.')
  expect(check('Edit', { old_string: 'Write.', new_string: 'Write it down.' }).valid).toBe(true)
  // Renaming the key leaves the header without a `description`, which the skill had before.
  expect(check('Edit', { old_string: 'description', new_string: 'summary' })).toMatchObject({
    error: expect.stringContaining('没有填写 description'),
  })
  expect(check('Write', { content: '---\nname: Notes\ndescription: Use when: asked\n---\n' })).toMatchObject({
    error: expect.stringContaining('第 3 行的 YAML 有误'),
  })
})

describe('the command-line tool', () => {
  it('is named where a file would be edited', () => {
    expect(getConfigCliRedirect('Write', { file_path: sourceConfig }, root)?.message).toBe(
      [
        'Direct Write operations in .ai/sources/crm/config.json are blocked.',
        'Use `drellis-agent source ...` instead.',
        'Run `drellis-agent source --help` for the full source command reference.',
        '',
        'Examples:',
        '  drellis-agent source list',
        '  drellis-agent source get <slug>',
        '  drellis-agent source update <slug> --json "{...}"',
        '  drellis-agent source validate <slug>',
      ].join('\n'),
    )
    // Skill files have no such redirect, so they stay open to direct edits.
    expect(getConfigCliRedirect('Edit', { file_path: join(root, 'skills/a/SKILL.md') }, root)).toBeUndefined()
  })

  it.each([
    ['cat theme.json', true],
    ['cat themes/dark.json', true],
    ['drellis-agent theme set x theme.json', true],
    ['drellis-agent source get config.json', false],
    ['cat themes/a/b.json', false],
    ['cat notes.json', false],
    ['cat docs/theme.json', false],
  ])('is named for a command: %s %s', (command, isRedirected) => {
    // Paths count from the workspace root: `themes/dark.json` is matched, while a file one folder
    // deeper or a `theme.json` below `docs` is not. Starting with the command-line tool doesn't
    // exempt a command that names `theme.json`.
    expect(getConfigDomainBashRedirect({ command }, root, root) !== undefined).toBe(isRedirected)
  })
})
