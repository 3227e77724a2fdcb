/*
 * Tests how permission rules from the built-in part, the default file, the workspace and its
 * sources are merged, and how workspace rules are added and removed. Rules are saved in a store
 * installed for each test and read back through the shared permissionsConfigCache. Whoever changes
 * the program folder, the default file or a feature flag within a test has to clear that cache,
 * while rules added through the workspace functions must show without it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { PermissionsConfig } from '../../../common/config/permissions'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { processorTimeOf } from '../../../tests/processor-time'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { SqliteStructuredStateStore } from '../structured-state/sqlite-structured-state-store'
import { installStructuredStateStore } from '../structured-state/testing'
import { permissionsConfigCache } from './permissions-config-cache'
import { validatePermissionsConfig } from './permissions-schema'
import { loadRawWorkspacePermissions } from './rule-sets'
import { SAFE_MODE_CONFIG } from './safe-mode-config'
import {
  addWorkspaceAllowedApiEndpoint,
  addWorkspaceAllowedBashCommand,
  addWorkspaceAllowedMcpTool,
  addWorkspaceAllowedWritePath,
  listWorkspacePermissionRules,
  removeWorkspacePermissionRule,
} from './workspace-rules'

/**
 * The program's own root, so most tests read the real default file. Adding a pattern or hint there
 * shifts the fixed positions used below, such as slice(11).
 */
const programFolder = resolve(import.meta.dirname, '../../..')
/**
 * The blank and the slashes show that the path is encoded in the sqlite address:
 * '%2Fwork%20space%2Fw'.
 */
const root = '/work space/w'
const workspace = { type: 'workspace', workspaceRootPath: root } as const

let database: DatabaseRuntime
let store: SqliteStructuredStateStore

beforeEach(() => {
  ;({ database, store } = installStructuredStateStore(root))
  useProgramFolder(programFolder)
})
afterEach(() => {
  // A feature flag left on would add patterns to the default layer and shift the positions that
  // later tests count from.
  vi.unstubAllEnvs()
  database.close()
})

/**
 * The cache outlives a test and may hold rules read from the previous folder, so it is emptied
 * after the shell is replaced.
 */
function useProgramFolder(appPath: string) {
  installDesktopShell(createInMemoryShell({ userData: '/unused', appPath }))
  permissionsConfigCache.clear()
}

/**
 * Asks the cache anew on each call, so a test sees the rules as they are at that moment.
 */
const merged = (...activeSourceSlugs: string[]) =>
  permissionsConfigCache.getMergedConfig({ workspaceRootPath: root, activeSourceSlugs })
const bashSources = () => merged().readOnlyBashPatterns.map(pattern => pattern.source)
const allowsTool = (tool: string, ...slugs: string[]) =>
  merged(...slugs).readOnlyMcpPatterns.some(pattern => pattern.test(tool))

describe('merged rules', () => {
  it('begin with the built-in patterns and go on with the default file', () => {
    const builtIn = SAFE_MODE_CONFIG.readOnlyBashPatterns.map(pattern => pattern.source)
    const usual = bashSources()
    expect(usual.slice(0, 2 * builtIn.length)).toEqual([...builtIn, ...builtIn])
    expect(usual.length).toBeGreaterThan(2 * builtIn.length)
    expect(merged()).toMatchObject({
      allowedWritePaths: ['plans/**', 'data/**'],
      allowedApiEndpoints: [{ method: 'GET' }, { method: 'HEAD' }],
      permissionPaths: {
        workspacePath: 'sqlite://workspace/%2Fwork%20space%2Fw/permissions',
        appDefaultPath: join(programFolder, 'resources/permissions/default.json'),
      },
    })
    expect(merged().blockedCommandHints.map(hint => hint.command)).toEqual(['rm', 'mv', 'cp', 'curl'])

    // Patterns for the switched-off tool are left out during compiling, so the flag has an effect
    // only once the cached result is gone.
    vi.stubEnv('DRELLIS_FEATURE_DRELLIS_AGENTS_CLI', 'yes')
    permissionsConfigCache.clear()
    expect(bashSources().length).toBeGreaterThan(usual.length)
  })

  it("let a source's patterns reach only its own tools", () => {
    const save = (sourceSlug: string, pattern: string) =>
      store.savePermissionRules(
        { type: 'source', workspaceRootPath: root, sourceSlug },
        { allowedMcpPatterns: [pattern], allowedWritePaths: [sourceSlug] },
      )
    // Scoped without a group this would read 'mcp__a__.*drop|target', whose second half matches
    // 'mcp__b__delete_target' as well.
    save('a', 'drop|target')
    // Broken by itself, but valid once wrapped: '(?:x)|(target)' would match a target on any
    // server. The pattern therefore has to be checked before it is put into the group.
    save('b', 'x)|(target')
    expect(allowsTool('mcp__a__find_target', 'a', 'b')).toBe(true)
    expect(allowsTool('mcp__a__drop', 'b', 'a')).toBe(true)
    expect(allowsTool('mcp__b__delete_target', 'a', 'b')).toBe(false)
    // toBe asks for the very same object: the order of the slugs must not lead to a second cache
    // entry.
    expect(merged('b', 'a')).toBe(merged('a', 'b'))
    expect(merged('b', 'a').allowedWritePaths.slice(-2)).toEqual(['a', 'b'])
  })

  it('leave out what does not compile and keep the rest', () => {
    const hint = { command: ' Printf ', reason: 'r' }
    // Each list mixes broken rules with usable ones, except the endpoints, whose only rule is
    // broken. Of the hints, the first has a blank command, the second a broken condition, and the
    // third survives.
    const rules: PermissionsConfig = {
      allowedBashPatterns: ['(', '^make$'],
      allowedApiEndpoints: [{ method: 'POST', path: '[' }],
      blockedCommandHints: [{ ...hint, command: ' ' }, { ...hint, whenNotMatching: '(' }, hint],
    }
    store.savePermissionRules(workspace, rules)
    // The built-in part and the default file fill the first 11 places, so the rest comes from the
    // workspace. The hints below start after the four default ones in the same way.
    expect(bashSources().slice(11)).toEqual(['^make$'])
    expect(merged().allowedApiEndpoints).toHaveLength(2)
    expect(merged().blockedCommandHints.slice(4)).toEqual([{ ...hint, command: 'printf' }])
    // The validator names each broken pattern by its place in the input. The blank command is
    // dropped in compiling but not reported here.
    expect(validatePermissionsConfig(rules)).toEqual([
      'allowedBashPatterns[0]: Invalid regex pattern: (',
      'allowedApiEndpoints[0].path: Invalid regex pattern: [',
      'blockedCommandHints[1].whenNotMatching: Invalid regex pattern: (',
    ])
  })

  it('fall back to the built-in part and the workspace when the default file is unusable', () => {
    const folder = mkdtempSync(join(tmpdir(), 'korvane-permissions-'))
    try {
      useProgramFolder(folder)
      // The folder is still empty, so these four patterns are there without any default file.
      expect(bashSources()).toHaveLength(4)
      mkdirSync(join(folder, 'resources/permissions'), { recursive: true })
      // The number makes the whole file unusable: 'ls' is not taken from it either, as the last
      // check shows.
      writeFileSync(join(folder, 'resources/permissions/default.json'), '{"allowedBashPatterns": ["ls", 5]}')
      permissionsConfigCache.clear()
      addWorkspaceAllowedBashCommand(root, 'make')
      expect(bashSources().slice(4)).toEqual(['^make$'])
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  })
})

describe('patterns over shell commands', () => {
  const isReadOnly = (command: string) => merged().readOnlyBashPatterns.some(({ regex }) => regex.test(command))

  // Several refused commands are near misses: 'lsof' merely begins like 'ls', and 'cat a; rm a'
  // hangs a second command on an allowed one.
  it.each([
    ['ls', true],
    [' ls -la src ', true],
    ['lsof', false],
    ['cat a; rm a', false],
    ['find . -maxdepth 2 -name *.ts', true],
    ['find', false],
    ['find . -name (x)', false],
    ['git log -1', true],
    ['git push', false],
  ])('judge %j', (command, expected) => {
    expect(isReadOnly(command)).toBe(expected)
  })

  // The pattern texts, compiled as plain regular expressions, are the reference for what
  // compileBashPattern makes of them. Any difference between the two would allow or refuse a
  // command against the written rule.
  it('match the same commands as their texts say', () => {
    const { allowedBashPatterns } = JSON.parse(
      readFileSync(join(programFolder, 'resources/permissions/default.json'), 'utf8'),
    )
    const texts: string[] = allowedBashPatterns.slice(0, 7).map((entry: { pattern: string }) => entry.pattern)
    // Thirteen pieces in three places, joined with and without blanks, give 2 × 13³ = 4394
    // commands. The empty piece and the white space bring in shorter commands and odd gaps.
    const pieces = ['ls', 'rg', 'find', 'git log', 'npm ls', '', ' ', '\t ', '-name', 'x', '-ls', ';', '\n']
    for (const a of pieces) {
      for (const b of pieces) {
        for (const c of pieces) {
          for (const command of [a + b + c, `${a} ${b} ${c}`]) {
            const expected = texts.some(text => new RegExp(text).test(command))
            // The command stands on both sides so that a failure shows which one it was.
            expect([command, isReadOnly(command)]).toEqual([command, expected])
          }
        }
      }
    }
  })

  // The forbidden character comes last, so a pattern fails only after reading everything before
  // it. One that then tries every other way to split the options or blanks would take far too
  // long.
  it.each([
    ['many options', `find . ${'-name a '.repeat(40)}(`],
    ['many blanks', `ls${' '.repeat(20_000)};`],
  ])('answer at once for %s before a forbidden character', (_case, command) => {
    const time = processorTimeOf(() => {
      expect(isReadOnly(command)).toBe(false)
    })
    expect(time).toBeLessThan(1000)
  })
})

describe('rules of a workspace', () => {
  it('grow by exact matches, each stored once and in force at once', () => {
    // This read fills the cache. Nothing clears it by hand afterwards, so the checks at the end
    // pass only if adding a rule makes the old result invalid.
    const before = bashSources()
    // The second round repeats every call and must leave no duplicates.
    for (let time = 0; time < 2; time++) {
      addWorkspaceAllowedBashCommand(root, ' ls *.txt ')
      addWorkspaceAllowedMcpTool(root, 'mcp__a__write')
      addWorkspaceAllowedWritePath(root, 'C:\\work\\out')
      addWorkspaceAllowedApiEndpoint(root, ' post ', '/api/items')
      // An unknown method and a blank command are ignored without an error, so neither appears in
      // the list below.
      addWorkspaceAllowedApiEndpoint(root, 'FETCH', '/api/items')
      addWorkspaceAllowedBashCommand(root, '  ')
    }
    const comment = 'Always allow from approval UI'
    // An id is the kind of rule and its index within that kind. Values are escaped and anchored,
    // so 'ls *.txt' allows that literal text and not every text file.
    expect(listWorkspacePermissionRules(root)).toEqual([
      { id: 'allowedBashPattern:0', kind: 'allowedBashPattern', value: '^ls \\*\\.txt$', comment },
      { id: 'allowedMcpPattern:0', kind: 'allowedMcpPattern', value: '^mcp__a__write$', comment },
      { id: 'allowedWritePath:0', kind: 'allowedWritePath', value: 'C:/work/out', comment },
      { id: 'allowedApiEndpoint:0', kind: 'allowedApiEndpoint', value: '^/api/items$', comment, method: 'POST' },
    ])
    expect(bashSources()).toEqual([...before, '^ls \\*\\.txt$'])
    expect(allowsTool('mcp__a__write')).toBe(true)
    expect(allowsTool('mcp__a__write_all')).toBe(false)
  })

  it('lose the rule that is removed and no other', () => {
    addWorkspaceAllowedWritePath(root, 'a')
    addWorkspaceAllowedWritePath(root, 'b')
    // None of these ids names a stored rule. The -1 matters most: passed on to splice, it would
    // remove the last rule, 'b'.
    for (const id of ['allowedWritePath:x', 'allowedWritePath:-1', 'allowedWritePath:7', 'blockedCommandHint:0']) {
      removeWorkspacePermissionRule(root, id)
    }
    expect(merged().allowedWritePaths.slice(2)).toEqual(['a', 'b'])
    // Removing index 0 moves 'b' into its place, so ids from an earlier listing no longer fit.
    removeWorkspacePermissionRule(root, 'allowedWritePath:0')
    expect(merged().allowedWritePaths.slice(2)).toEqual(['b'])
  })

  it('stay as they are when they are invalid and a new one is approved', () => {
    // The set as a whole counts as invalid and reads as null, although '^make$' would be fine
    // alone.
    store.savePermissionRules(workspace, {
      allowedBashPatterns: ['^make$'],
      allowedApiEndpoints: [{ method: 'get', path: '/' }],
    })
    const stored = store.loadPermissionRules(workspace)
    expect(loadRawWorkspacePermissions(root)).toBeNull()
    // Null here doesn't mean that there are no rules. An approval that started from an empty set
    // would overwrite what is stored, so it has to leave everything alone.
    addWorkspaceAllowedBashCommand(root, 'ls')
    expect(store.loadPermissionRules(workspace)).toEqual(stored)
  })
})
