import type { RunTriggerType } from './run-queue'

/** The states of an app run as they are stored and reported. */
export const APP_STATUS = {
  /** Handed to the executor, which has not reported yet. */
  WAITING: 0,
  RUNNING: 1,
  SUCCESS: 2,
  FAILED: 3,
  CANCELLED: 4,
  STOPPING: 5,
} as const

export type AppStatus = (typeof APP_STATUS)[keyof typeof APP_STATUS]

/** What every place calls a success that has warnings. */
export const DONE_WITH_GAPS = '完成，但有缺漏'

/** What every place calls a scheduled run that never began, since its partner was busy: a cancelled one with a reason. */
export const SKIPPED = '跳过'

export interface RunLogRecord {
  logId: string
  userId: string
  appName: string
  status: AppStatus
  triggerType: RunTriggerType
  /** The executor's log file; empty while there is none. */
  path: string
  /** What a finished run has not done. With some, its success is `DONE_WITH_GAPS`, and a cancelled one was `SKIPPED`. */
  warnings: string[]
  /** ISO 8601 */
  startTime: string
}

export interface RunLogQuery {
  pageNo?: number
  pageSize?: number
  /** A part of the app's name, the log's path or its id. */
  search?: string
  triggerType?: string
  /** An `APP_STATUS`, also as text; an empty text stands for all. */
  status?: number | string
}

export interface RunLogPage {
  data: RunLogRecord[]
  pageNo: number
  pageSize: number
  totalCount: number
  hasNextPage: boolean
}
