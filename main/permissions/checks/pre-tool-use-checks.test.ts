/*
 * Sends tool calls through the whole chain of checks and pins which check answers when several
 * could. A session is opened afresh for each test; session.check takes a tool name, an input and
 * optional settings, and the type of its result tells whether the call is allowed, rewritten,
 * blocked or put to the user. Some tests store an approval, set an environment variable or change
 * the platform between two calls, so the order of the steps within a test matters.
 */
import { symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { host } from '../../../platform/commands/host'
import { recordAlwaysAllow } from '../modes/permission-manager'
import { type CallSettings, openCheckedSession } from '../testing/checked-session'
import type { PreToolUseCheckResult } from './pre-tool-use-checks'

let session: ReturnType<typeof openCheckedSession>
beforeEach(() => {
  session = openCheckedSession()
})
// Environment variables belong to the whole process, so a flag stubbed in one test would otherwise
// reach the next.
afterEach(() => {
  vi.unstubAllEnvs()
  session.close()
})

const MODES = ['safe', 'ask', 'allow-all'] as const
/**
 * Gives undefined for anything but a block, so a match on the reason fails when the call got
 * through.
 */
const reasonOf = (result: PreToolUseCheckResult) => (result.type === 'block' ? result.reason : undefined)

describe('a refusal', () => {
  it('says how the session came to its mode', () => {
    const reason = reasonOf(session.check('Write', { file_path: '/a' }, { mode: 'safe' }))
    expect(reason).toMatch(/^Write blocked \(Explore mode\)/)
    // The history is appended after a blank line and ends the message. Time and version number
    // differ between runs, so only their shape is matched.
    expect(reason).toMatch(/\n\nEffective mode: Explore\nLast mode change: unknown at \S+ \(modeVersion=\d+\)$/)
  })

  it('meets a way out of the sandbox, except where there is none', () => {
    const input = { command: 'ls', dangerouslyDisableSandbox: true }
    // The bypass is refused before the gate of the mode is asked, so even a plain ls gets the same
    // answer in each mode.
    for (const mode of MODES) {
      expect(reasonOf(session.check('Bash', input, { mode }))).toMatch(/^Bash sandbox bypass was rejected\.\n/)
    }
    expect(session.check('Bash', input, { filePermissionMode: 'full-access' }).type).toBe('allow')
  })

  it("protects the program's own files in every mode", () => {
    // The link lies in the workspace but leads to a protected folder, so its path alone looks
    // harmless and has to be resolved.
    const link = join(session.workspace, 'notes')
    symlinkSync(session.securityHome, link)
    const input = join(session.folder, 'given.txt')
    for (const mode of MODES) {
      for (const filePermissionMode of ['default', 'full-access'] as const) {
        // Being listed in authorizedInputPaths does not make the file writable: the Write to it
        // below is refused as well.
        const settings = { mode, filePermissionMode, authorizedInputPaths: [input] }
        const paths = ['permissions.json', '.ai/sources/crm/config.json', join(session.outputs, 'a'), input]
        for (const path of [...paths, join(link, 'auth/profile.json')]) {
          // The path stands in both arrays only so that a failure shows which one got through.
          expect([path, session.check('Write', { file_path: path, content: '{' }, settings).type]).toEqual([
            path,
            'block',
          ])
        }
        expect(session.check('Read', { file_path: join(link, 'auth/profile.json') }, settings).type).toBe('block')
      }
    }
    // The managed-state check runs before validateConfigWrite, so the answer speaks of SQLite and
    // not of the broken JSON.
    expect(reasonOf(session.check('Write', { file_path: 'permissions.json', content: '{' }))).toContain('SQLite')
  })

  it('comes before a question', () => {
    const settings = { mode: 'ask' } as const
    // Both copies go to /tmp and would raise a question; the mention of views.json turns the first
    // into a refusal.
    expect(session.check('Bash', { command: 'cp views.json /tmp/x' }, settings).type).toBe('block')
    expect(session.check('Bash', { command: 'cp src/a.ts /tmp/x' }, settings).type).toBe('prompt')
  })

  it('names the command-line tool only when it is there', () => {
    const input = { command: 'cat theme.json' }
    expect(session.check('Bash', input).type).toBe('allow')
    // The flag is read at each check and not once at import, so the same input now gets another
    // answer.
    vi.stubEnv('DRELLIS_FEATURE_DRELLIS_AGENTS_CLI', '1')
    expect(reasonOf(session.check('Bash', input))).toContain('drellis-agent theme')
    // With full access the redirect for Bash commands is skipped, although the flag is still on.
    expect(session.check('Bash', input, { filePermissionMode: 'full-access' }).type).toBe('allow')
  })
})

it.each([
  ['mcp__wiki__list', { type: 'source_activation_needed', sourceSlug: 'wiki', sourceExists: true }],
  ['mcp__none__list', { type: 'source_activation_needed', sourceSlug: 'none', sourceExists: false }],
  ['mcp__crm__list', { type: 'allow' }],
  ['mcp__official-web-search__search', { type: 'allow' }],
  ['mcp__odd', { type: 'allow' }],
  ['mcp__session__call_llm', { type: 'call_llm_intercept', input: { _intent: 'a' } }],
  ['mcp__session__spawn_session', { type: 'spawn_session_intercept', input: { _intent: 'a' } }],
])('%s', (toolName, result) => {
  // The intercepts come back before metadata is stripped, so their _intent survives. The allowed
  // rows send an empty input, because a stripped field would make the result modify.
  expect(session.check(toolName, result.type === 'allow' ? {} : { _intent: 'a' })).toEqual(result)
})

it('stops for a missing read, unless the command is that read', () => {
  const prerequisiteManager = {
    checkPrerequisites: () => ({ allowed: false as const, blockReason: 'Read first' }),
    // True makes the chain skip checkPrerequisites for this one call, although the stub there
    // refuses everything.
    trackBashSkillRead: ({ command }: { command?: unknown }) => command === 'cat SKILL.md',
    isRegisteredSkillPackagePath: () => false,
    isBuiltinSkillPath: () => false,
  }
  expect(session.check('Glob', {}, { prerequisiteManager })).toEqual({
    type: 'block',
    reason: 'Read first',
    source: 'prerequisite',
  })
  expect(session.check('Bash', { command: 'cat SKILL.md' }, { prerequisiteManager }).type).toBe('allow')
})

describe('an input', () => {
  it('runs as it is, or as the checks rewrote it', () => {
    expect(session.check('Read', { file_path: '~/notes.txt' })).toEqual({
      type: 'modify',
      input: { file_path: join(homedir(), 'notes.txt') },
    })
    expect(session.check('Skill', { skill: 'notes' }, { allowedSkillSlugs: ['notes'] })).toEqual({
      type: 'modify',
      input: { skill: 'korvane-runtime:notes' },
    })
    // Without a list of allowed skills none is allowed.
    expect(session.check('Skill', { skill: 'notes' }).type).toBe('block')
    expect(session.check('Bash', { command: 'ls' }, { privateEnvironmentVariableNames: ['KEY'] })).toEqual({
      type: 'modify',
      input: { command: "env -u KEY __KORVANE_APP_ENV_REMOVED=1 bash -c 'ls'" },
    })
  })

  it.each(['npm test', 'cp src/a.ts /tmp/x'])('is shown to the user as written: %s', command => {
    const result = session.check(
      'Bash',
      { command, _intent: 'Look' },
      { mode: 'ask', privateEnvironmentVariableNames: ['KEY'] },
    )
    // The question carries the command as written, while modifiedInput carries what will run.
    expect(result).toMatchObject({
      type: 'prompt',
      promptType: 'bash',
      command,
      modifiedInput: { command: `env -u KEY __KORVANE_APP_ENV_REMOVED=1 bash -c '${command}'` },
    })
    // toMatchObject overlooks extra fields, so the absence of _intent needs its own check.
    expect(result).not.toHaveProperty('modifiedInput._intent')
    if (result.type !== 'prompt') return
    recordAlwaysAllow(session.permissionManager, { toolName: 'Bash', ...result })
    // The stored approval covers npm test from now on, but cp is asked about again.
    expect(session.check('Bash', { command }, { mode: 'ask' }).type).toBe(command === 'npm test' ? 'allow' : 'prompt')
  })

  it('has a command that runs unasked because it reads ignore the settings of its folder', () => {
    const runs = (command: string, settings: CallSettings) => {
      const result = session.check('Bash', { command }, settings)
      return result.type === 'modify' ? String(result.input.command) : result.type
    }
    const degraded = { status: 'degraded', backend: 'none', platform: 'linux', reason: '' } as const
    for (const settings of [{ mode: 'safe' }, { mode: 'ask' }, { sandboxStatus: degraded }] as const) {
      // The settings are overridden on lines before the command, which itself stays unchanged at
      // the end.
      expect(runs('git status', settings)).toMatch(/core\.fsmonitor=false.*\ngit status$/s)
    }
    // In allow-all with an enforced sandbox the command stays as it is.
    expect(runs('git status', { mode: 'allow-all' })).toBe('allow')
    recordAlwaysAllow(session.permissionManager, { toolName: 'Bash', command: 'git pull', promptType: 'bash' })
    // git pull runs because it was approved, not because it only reads, so it keeps the folder's
    // settings.
    expect(runs('git pull', { mode: 'ask' })).toBe('allow')
  })

  it('of a Windows command for PowerShell reaches it, also behind a question', () => {
    host.platform = 'win32'
    const command = 'Remove-Item /tmp/x'
    const modifiedInput = { command: `powershell.exe -NoProfile -NonInteractive -Command '${command}'` }
    expect(session.check('Bash', { command }, { mode: 'ask' })).toMatchObject({
      type: 'prompt',
      command,
      modifiedInput,
    })
  })
})

it('asks for an administrator command once, with its own question', () => {
  host.platform = 'darwin'
  const command = 'installer -pkg /tmp/a.pkg -target /'
  // In ask mode the question about the file scope steps aside, though the command names a place
  // outside the workspace.
  expect(session.check('Bash', { command }, { mode: 'ask' })).toMatchObject({
    type: 'prompt',
    promptType: 'admin_approval',
    command,
    modifiedInput: { command: `osascript -e 'do shell script "${command}" with administrator privileges'` },
  })
  // Outside ask mode it does not step aside, and the same command gets an ordinary question.
  expect(session.check('Bash', { command })).toMatchObject({ promptType: 'bash' })
})

it('relies on the mode of the session, not on that of the caller', () => {
  const onDebug = vi.fn()
  expect(session.check('Write', { file_path: '/a' }, { mode: 'safe', permissionMode: 'allow-all', onDebug }).type).toBe(
    'block',
  )
  // The disagreement does not fail the call; it is only reported.
  expect(onDebug).toHaveBeenCalledWith(expect.stringContaining('incomingMode=allow-all effectiveMode=safe'))
})
