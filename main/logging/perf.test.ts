/*
 * Drives `perf` with a clock that moves only when a test adds to `now`, which makes durations
 * exact. Metrics live in the module, so they are cleared after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { perf } from './perf'

/**
 * Never set back between tests; durations are differences, so the starting value does not matter.
 */
let now = 0
let printed = ''
beforeEach(() => {
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.spyOn(process.stderr, 'write').mockImplementation(line => {
    printed += line
    return true
  })
  perf.setEnabled(true)
})
afterEach(() => {
  vi.restoreAllMocks()
  perf.setEnabled(false)
  perf.clearMetrics()
  printed = ''
})

const take = (name: string, duration: number) => {
  const end = perf.start(name)
  now += duration
  return end()
}

it('answers durations but keeps nothing while it is off', () => {
  perf.setEnabled(false)
  expect(take('x', 5)).toBe(5)
  expect(perf.getStats().size).toBe(0)
  expect(printed).toBe('')
})

it('folds durations into statistics, with percentiles over the latest hundred', () => {
  for (let duration = 1; duration <= 10; duration += 1) take('ten', duration)
  // Ten sorted values give index 5 for the median, which holds 6, and index 9 for p95, which holds
  // 10.
  expect(perf.getStats().get('ten')).toEqual({
    count: 10,
    totalMs: 55,
    minMs: 1,
    maxMs: 10,
    avgMs: 5.5,
    p50Ms: 6,
    p95Ms: 10,
  })
  // The 900 leaves the latest hundred but stays in the total: 900 + 1000 × 2 = 2900.
  take('many', 900)
  for (let count = 0; count < 1000; count += 1) take('many', 2)
  expect(perf.getStats().get('many')).toMatchObject({ count: 1001, totalMs: 2900, p95Ms: 2 })
  expect(perf.getRecentMetrics()).toHaveLength(1000)
  const summary = perf.formatStatsSummary()
  expect(summary.indexOf('many')).toBeLessThan(summary.indexOf('ten'))
})

it('prints the marks and the metadata of a span', () => {
  const span = perf.span('session.sendMessage', { sessionId: 's1' })
  now += 10
  span.mark('agent.ready')
  now += 5
  // Counted from the span's start, hence 15 and not 5.
  span.mark('chat.complete')
  expect(span.end()).toBe(15)
  expect(printed).toMatch(
    / \[PERF\] session\.sendMessage: 15\.00ms \(agent\.ready:10\.0ms → chat\.complete:15\.0ms\) \{"sessionId":"s1"\}\n$/,
  )
})
