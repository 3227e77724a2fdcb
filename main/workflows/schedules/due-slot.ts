const SMALL_SETBACK_MS = 3 * 3_600_000

/** All times are milliseconds. */
export interface SlotQuestion {
  now: number
  /** The task's stored next run. */
  stored: number | null
  lastRun: number | null
  /** How late a slot may still run. */
  windowMs: number
  /** The first occurrence after a time. */
  next(after: number): number | null
}

export interface DueSlot {
  /** The first of the slots that are too old to run. */
  missedSince?: number
  /** The slot that runs now. */
  run?: number
  /** What the next run is from here on. */
  next: number | null
}

/**
 * What a task has to do at this moment. Its stored time counts only while the expression still yields it: in another
 * time zone, or after a clock that stood years ahead, the next run is counted anew.
 */
export function dueSlot({ now, stored, lastRun, windowMs, next }: SlotQuestion): DueSlot {
  // After the clock was set back a little, what has run doesn't run again.
  const after = lastRun !== null && lastRun > now && lastRun - now <= SMALL_SETBACK_MS ? lastRun : now
  const upcoming = next(after)
  if (stored === upcoming) return { next: stored }
  if (stored === null || upcoming === null || stored > upcoming || next(stored - 1000) !== stored) {
    return { next: upcoming }
  }
  if (stored > now) return { next: stored }
  const oldestInTime = next(Math.max(stored - 1000, now - windowMs))
  const missedSince = oldestInTime === stored ? undefined : stored
  return oldestInTime !== null && oldestInTime <= now
    ? { missedSince, run: oldestInTime, next: next(oldestInTime) }
    : { missedSince, next: oldestInTime }
}
