const SHORTEST_DELAY_MS = 1_000

export interface SchedulerTiming {
  /** How late a slot may still run, and how long before it the heartbeat quickens. */
  triggerWindowMs: number
  activeHeartbeatMs: number
  idleHeartbeatMs: number
}

export const readSchedulerTiming = (environment = process.env): SchedulerTiming => ({
  triggerWindowMs: resolvePositiveIntEnv(environment.KORVANE_SCHEDULER_TRIGGER_WINDOW_MS, 60_000),
  activeHeartbeatMs: resolvePositiveIntEnv(environment.KORVANE_SCHEDULER_ACTIVE_HEARTBEAT_MS, 5_000),
  idleHeartbeatMs: resolvePositiveIntEnv(environment.KORVANE_SCHEDULER_IDLE_HEARTBEAT_MS, 30_000),
})

function resolvePositiveIntEnv(text: string | undefined, fallback: number): number {
  const value = Number(text)
  return Number.isFinite(value) && value >= 1 ? Math.floor(value) : fallback
}

/** Wakes when the nearest run enters its window, often inside it, and at last on the time itself. */
export function computeNextHeartbeatDelay(untilNearestRun: number, timing: SchedulerTiming): number {
  const delay =
    untilNearestRun <= timing.triggerWindowMs
      ? Math.min(untilNearestRun, timing.activeHeartbeatMs)
      : Math.min(untilNearestRun - timing.triggerWindowMs, timing.idleHeartbeatMs)
  return Math.max(delay, SHORTEST_DELAY_MS)
}

export interface SchedulerClock {
  now(): number
  /** Gives the way to call it off. */
  after(delayMs: number, work: () => void): () => void
  refreshTimeZone(): void
}

export function systemClock(): SchedulerClock {
  const isZoneFixed = process.env.TZ !== undefined
  return {
    now: () => Date.now(),
    after(delayMs, work) {
      const timer = setTimeout(work, delayMs).unref()
      return () => clearTimeout(timer)
    },
    refreshTimeZone() {
      // Node keeps the zone of its start, and looks again only when this variable is touched.
      if (!isZoneFixed) delete process.env.TZ
    },
  }
}
