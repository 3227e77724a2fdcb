import type { RunLogRecord } from '../apps/run-log'

/** An app run or a prompt that starts by the clock. All times are ISO-8601 texts. */
export interface ScheduledTask {
  id: string
  userId: string
  wkpCode: string
  wkpName: string
  /** Whether that partner has been deleted. */
  wkpDeleted: 0 | 1
  taskName: string | null
  /** In the machine's own time. */
  cronExpr: string
  enabled: 0 | 1
  /** Whether an app run waits for the one before it. */
  queueEnabled: 0 | 1
  targetType: 'app' | 'prompt'
  /** The app's code, or "prompt". */
  targetId: string
  targetName: string
  /** The same as `targetId` and `targetName`. */
  appCode: string
  appName: string
  /** JSON text: the app's run parameters, or the prompt. */
  paramsJson: string | null
  /** JSON text of whoever made the task. */
  targetMetaJson: string | null
  sessionMode: string | null
  lastSessionId: string | null
  lastRunRefId: string | null
  nextRunTime: string | null
  lastRunTime: string | null
  /** How the run of that time stands. Null for a prompt that was answered. */
  lastRun: Pick<RunLogRecord, 'status' | 'warnings'> | null
  createdAt: string
  updatedAt: string
}

export type ScheduledTaskInput = Partial<
  Pick<
    ScheduledTask,
    | 'targetType'
    | 'targetId'
    | 'targetName'
    | 'appCode'
    | 'appName'
    | 'wkpCode'
    | 'taskName'
    | 'cronExpr'
    | 'enabled'
    | 'queueEnabled'
    | 'paramsJson'
    | 'targetMetaJson'
    | 'sessionMode'
  >
>

export interface ScheduledTaskQuery {
  pageNo?: number
  pageSize?: number
  /** A part of the task's or its target's name. */
  taskName?: string
  /** -1 stands for both. */
  enabled?: -1 | 0 | 1
  wkpCode?: string
  targetType?: string
}

export interface ScheduledTaskPage {
  data: ScheduledTask[]
  pageNo: number
  pageSize: number
  totalCount: number
  hasNextPage: boolean
}

export interface ScheduledTaskChange {
  action: 'create' | 'update' | 'toggle' | 'delete'
  taskId: string
  wkpCode: string
  /** Rises with every change. */
  version: number
}
