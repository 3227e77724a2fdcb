/** Ends more than the step in which it happens. Every other error is a warning, and the flow goes on. */
export class Interruption extends Error {}

export class LeaveLoop extends Interruption {}

export class NextRound extends Interruption {}

/** Ends the run as a success. */
export class EndRun extends Interruption {}

/** Its message is for the user. */
export class RunFailure extends Interruption {}

/** For steps whose author has set no limit. */
const LONGEST_SECONDS = 3_600

export const secondsOf = (limit: number): number => (limit > 0 ? limit : LONGEST_SECONDS)

export async function within<Value>(limit: number, work: Promise<Value>): Promise<Value> {
  const seconds = secondsOf(limit)
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`超过 ${seconds} 秒仍未完成`)), Math.min(seconds * 1000, 2 ** 31 - 1))
  })
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}
