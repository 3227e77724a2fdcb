/*
 * Checks the permission decision with a table: each row gives the expected outcome, a title, the
 * options and what sets the request apart from an ordinary Bash call. The callback notes that it
 * was reached, which tells a question to the application from a decision that the settings made.
 */
import { expect, it } from 'vitest'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { decideToolCall } from './permission-flow'

const sandbox = { enabled: true, failIfUnavailable: false, allowUnsandboxedCommands: false }
const asking = { canUseTool: true }
const skipping = { permissionMode: 'bypassPermissions' as const, allowDangerouslySkipPermissions: true }

it.each<[string, string, Partial<ProgramOptions>, { isPlainRead?: boolean; isSandboxed?: boolean }]>([
  ['allowed', 'a plain read', {}, { isPlainRead: true }],
  ['refused', 'a write that nobody can be asked about', {}, {}],
  ['asked', 'a write', asking, {}],
  ['refused', 'a write where nobody may be asked', { ...asking, permissionMode: 'dontAsk' }, {}],
  ['allowed', 'a named tool', { allowedTools: ['Bash'], permissionMode: 'dontAsk' }, {}],
  ['allowed', 'everything without questions', skipping, {}],
  ['asked', 'without the flag for that', { ...skipping, ...asking, allowDangerouslySkipPermissions: false }, {}],
  [
    'allowed',
    'a sandboxed command',
    { sandbox: { ...sandbox, autoAllowBashIfSandboxed: true } },
    { isSandboxed: true },
  ],
  ['asked', 'a command beside the sandbox', { ...asking, sandbox: { ...sandbox, autoAllowBashIfSandboxed: true } }, {}],
])('%s: %s', async (outcome, _, options, request) => {
  // The row is spread last, so `{}` leaves a call that is neither a plain read nor sandboxed.
  const call = { name: 'Bash', input: { command: 'ls' }, isPlainRead: false, isSandboxed: false, ...request }
  let isAsked = false
  const decision = await decideToolCall(call, options as ProgramOptions, async (_name, updatedInput) => {
    isAsked = true
    return { behavior: 'allow', updatedInput }
  })
  // `isAsked` has to be looked at first: the callback answers `allow` too, and would otherwise
  // count as "allowed".
  expect(isAsked ? 'asked' : decision.behavior === 'allow' ? 'allowed' : 'refused').toBe(outcome)
})
