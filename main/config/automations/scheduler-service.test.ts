import { afterEach, expect, it, vi } from 'vitest'
import { SchedulerService } from './scheduler-service'

afterEach(() => {
  vi.useRealTimers()
})

it('ticks at the start of each minute, and once for each', async () => {
  vi.useFakeTimers({ now: new Date('2026-03-01T10:15:42.300Z') })
  const ticks: string[] = []
  const scheduler = new SchedulerService(({ timestamp }) => {
    ticks.push(timestamp.slice(11, 19))
  })
  scheduler.start()
  await vi.advanceTimersByTimeAsync(2 * 60_000)
  expect(ticks).toEqual(['10:16:00', '10:17:00'])

  // The clock is set back a little while the timer for 10:18 waits.
  vi.setSystemTime(Date.now() - 20)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ticks.slice(2)).toEqual(['10:18:00'])
  scheduler.stop()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(ticks).toHaveLength(3)
})

it('skips a tick while the last one runs', async () => {
  let finish = () => {}
  const onTick = vi.fn(() => new Promise<void>(resolve => (finish = resolve)))
  const scheduler = new SchedulerService(onTick)
  const first = scheduler.tick()
  await scheduler.tick()
  expect(onTick).toHaveBeenCalledTimes(1)
  finish()
  await first
  void scheduler.tick()
  expect(onTick).toHaveBeenCalledTimes(2)
})
