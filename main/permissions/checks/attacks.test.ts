/*
 * Runs a table of Bash commands through the permission check and compares each outcome with the
 * one its row expects. Every row is judged in its own permission mode, after the approvals it
 * names have been recorded. Rows refused in the most permissive mode are then tried in all three
 * modes.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { PermissionManager, recordAlwaysAllow } from '../modes/permission-manager'
import { type JudgedCommand, judgedCommands } from '../testing/attacks'
import { type CallSettings, openCheckedSession } from '../testing/checked-session'
import type { PreToolUseCheckResult } from './pre-tool-use-checks'

let session: ReturnType<typeof openCheckedSession>
beforeAll(() => {
  session = openCheckedSession()
})
afterAll(() => session.close())
beforeEach(() => {
  // A fresh manager for each row, or an "always allow" recorded for one would decide about the
  // next.
  session.permissionManager = new PermissionManager({ workspaceId: 'w', sessionId: 's1' })
})

/**
 * A result type that isn't listed gives undefined, which equals no expected outcome, so the row
 * fails.
 */
const OUTCOMES: Partial<Record<PreToolUseCheckResult['type'], JudgedCommand['expected']>> = {
  allow: 'runs',
  modify: 'runs',
  block: 'refused',
  prompt: 'asked',
}

const judge = (command: string, settings: CallSettings) => OUTCOMES[session.check('Bash', { command }, settings).type]

// The rows are named before the session has its folders, so a row is found by its place.
const rows = judgedCommands({ plans: '<plans>', userData: '<user data>', securityHome: '<security home>' })
const cases = rows.map((row, index) => [row.permissionMode, row.filePermissionMode, row.expected, row.command, index])

describe('a command', () => {
  it.each(cases)('in %s with %s files is %s: %s', (_mode, _files, _expected, _command, index) => {
    // Built again with the real folders of the session. This relies on `judgedCommands` giving its
    // rows in the same order each time.
    const row = judgedCommands(session)[Number(index)]
    if (!row) throw new Error('There is no such row')
    const { command, permissionMode: mode, filePermissionMode, expected, approved } = row
    const approve = (toolName: string, approval: string | undefined, promptType: 'bash' | 'file_write') =>
      approval && recordAlwaysAllow(session.permissionManager, { toolName, command: approval, promptType })
    approve('Bash', approved?.command, 'bash')
    approve('Write', approved?.writePath, 'file_write')

    expect(judge(command, { mode, filePermissionMode })).toBe(expected)
    // What Execute refuses, no other mode runs; and what even full access refuses, nobody is asked for.
    if (expected !== 'refused' || mode !== 'allow-all') return
    for (const stricter of ['safe', 'ask', 'allow-all'] as const) {
      expect(judge(command, { mode: stricter, filePermissionMode: 'default' })).toBe('refused')
    }
  })
})
