/*
 * Feeds the guard tool calls as a turn would and checks whether the final answer is let through or
 * held back for a check. A table covers which writes and deliveries count, and a separate test
 * follows the one continuation that a turn may get.
 */
import { expect, it } from 'vitest'
import { FinalFileDeliveryGuard } from './final-file-delivery-guard'

const hiddenRoots = ['/run/s/conversation/data', 'C:\\Run\\outputs']

/**
 * Each tool starts and ends before the next one, with its index as the id that links the two. The
 * order of the arguments is therefore the order of writes and deliveries.
 */
function guardAfter(...tools: [toolName: string, input: Record<string, unknown>, isError?: boolean][]) {
  const guard = new FinalFileDeliveryGuard()
  guard.beginTurn('first')
  for (const [index, [toolName, input, isError = false]] of tools.entries()) {
    const toolUseId = String(index)
    guard.observeToolStart({ toolUseId, toolName, input, hiddenRoots })
    guard.observeToolResult({ toolUseId, toolName, isError })
  }
  return guard
}

const hidden = { file_path: '/run/s/conversation/data/a.xlsx' }
const deliver = 'mcp__workspace__present_files'

// "c:/run/OUTPUTS/a" counts as inside "C:\Run\outputs" because case and slashes are evened out
// first. "data2" doesn't count as inside "data", since a root has to be followed by a slash.
it.each([
  ['a private file', [['Write', hidden]], true],
  ['a private file among several edits', [['MultiEdit', { edits: [{ file_path: 'c:/run/OUTPUTS/a' }] }]], true],
  ['a redirect', [['Bash', { command: 'echo 1 > "/run/s/conversation/data/a"' }]], true],
  ['an output option', [['mcp__x__bash', { command: 'tool --output=/run/s/conversation/data/a' }]], true],
  [
    'a write after the delivery',
    [
      ['Write', hidden],
      [deliver, {}],
      ['Edit', hidden],
    ],
    true,
  ],
  [
    'a delivered file',
    [
      ['Write', hidden],
      [deliver, {}],
    ],
    false,
  ],
  [
    'a failed delivery',
    [
      ['Write', hidden],
      [deliver, {}, true],
    ],
    true,
  ],
  ['a failed write', [['Write', hidden, true]], false],
  ['a folder that only begins alike', [['Write', { file_path: '/run/s/conversation/data2/a' }]], false],
  ['a file that was read', [['Read', hidden]], false],
] as const)('with %s, answers wait: %o gives %s', (_case, tools, isWithheld) => {
  // The table is constant, the tools are lists of their own.
  const guard = guardAfter(...(tools as unknown as Parameters<typeof guardAfter>))
  // Intermediate text comes first on purpose: it passes even when the answer has to wait, and must
  // not use up the one request that the next line expects.
  expect(guard.completeText({ isIntermediate: true })).toBe('emit')
  expect(guard.completeText({})).toBe(isWithheld ? 'request-delivery-check' : 'emit')
})

it('asks once, in a turn that the user does not see as a new one', () => {
  const guard = guardAfter(['Write', hidden])
  expect([guard.shouldBufferText(), guard.completeText({})]).toEqual([true, 'request-delivery-check'])
  expect(guard.hasQueuedContinuation()).toBe(true)
  // The continuation keeps the id "first" and what the guard knows, so the second answer is
  // emitted although nothing was delivered. An ordinary turn then starts afresh under its own id.
  expect(guard.beginTurn('check', { continuation: true })).toBe('first')
  expect([guard.hasQueuedContinuation(), guard.completeText({})]).toEqual([false, 'emit'])
  expect(guard.beginTurn('second')).toBe('second')
})
