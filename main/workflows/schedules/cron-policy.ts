import { nextRunTime } from '../../../common/cron-expression'

/** The first time after `after` at which the expression falls due here, in milliseconds. Null for an invalid one too. */
export function nextOccurrence(cronExpr: string, after: number): number | null {
  try {
    return nextRunTime(cronExpr, new Date(after))?.getTime() ?? null
  } catch {
    return null
  }
}

export const CronPolicy = {
  /** Five fields and a next run: the 30th of February has none. */
  isValid: (cronExpr: unknown): cronExpr is string =>
    typeof cronExpr === 'string' && nextOccurrence(cronExpr, Date.now()) !== null,

  canRegister: (task: { enabled: number | boolean; cronExpr: string }): boolean =>
    Boolean(task.enabled) && CronPolicy.isValid(task.cronExpr),
}
