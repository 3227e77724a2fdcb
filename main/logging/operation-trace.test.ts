/*
 * Follows `traceOperation` through its three settings, unset, `0` and `1`, by catching what it
 * prints.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { traceOperation } from './operation-trace'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

it('leaves one bounded line for each step when asked to, and counts only those that it follows', () => {
  const info = vi.spyOn(console, 'info').mockImplementation(() => {})
  vi.stubEnv('KORVANE_TRACE_OPERATIONS', undefined)
  traceOperation('file', 'start')
  expect(info).not.toHaveBeenCalled()
  // Returns before counting. The unset call took 0001 without printing, so the next printed line
  // is 0002.
  vi.stubEnv('KORVANE_TRACE_OPERATIONS', '0')
  traceOperation('file', 'silent')
  vi.stubEnv('KORVANE_TRACE_OPERATIONS', '1')
  const cycle: Record<string, unknown> = {}
  cycle.self = cycle
  traceOperation('file', 'end', { text: 'x'.repeat(501), list: Array(25).fill(1), cycle })
  traceOperation('file', 'close')
  const [second = '', third = ''] = info.mock.calls.map(([line]) => String(line))
  expect(third).toMatch(/^\[DEBUG-op-trace\] #0003 \S+ \S+ file:close$/)
  expect(second).toMatch(/^\[DEBUG-op-trace\] #0002 \S+ \S+ file:end \{/)
  // The text's note gives the full length, the list's the number left out: 25 - 20 = 5. The
  // details are depth 0, so the cycle is cut at depth 3.
  expect(JSON.parse(second.slice(second.indexOf('{')))).toEqual({
    text: `${'x'.repeat(500)}...[truncated 501 chars]`,
    list: [...Array(20).fill(1), '...[truncated 5 items]'],
    cycle: { self: { self: '[object]' } },
  })
})
