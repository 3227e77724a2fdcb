import { setTimeout as pause } from 'node:timers/promises'

/** Whether the work ends within so many milliseconds. It goes on if not; if it fails in time, so does this. */
export const endsWithin = (milliseconds: number, work: Promise<unknown>): Promise<boolean> =>
  Promise.race([work.then(() => true), pause(milliseconds, false, { ref: false })])
