import type { RunLogRecord } from './run-log'
import type { RunQueueItem, RunTriggerType } from './run-queue'
import type { RunningAppInstance, WorkspaceAppCapability } from './workspace-apps'

export type AppRunStatus = 'queued' | 'running' | 'completed' | 'failed' | 'cancelled'

export const ACTIVE_STATUSES: ReadonlySet<AppRunStatus> = new Set(['queued', 'running'])
export const TERMINAL_STATUSES: ReadonlySet<AppRunStatus> = new Set(['completed', 'failed', 'cancelled'])

/** A record or its JSON text: values by name, or `StructuredRunParams`. */
export type AppRunParams = object | string | null

export interface AppInputParameter {
  name: string
  type: string
  description: string
}

/** Whether an app has all that it needs to run, and what to ask the user for when it hasn't. */
export interface AppRunPreparation {
  ready: boolean
  nextAction: 'run_app' | 'ask_user'
  reason: string
  wkpCode: string
  wkpName: string
  appCode: string
  appName: string
  appVersion: string
  manifestSummary: string | null
  requiredParams: AppInputParameter[]
  optionalParams: AppInputParameter[]
  missingRequiredParams: AppInputParameter[]
  providedParams: string[]
  example: unknown
  /** One for each missing parameter. */
  suggestedQuestions: string[]
}

export interface AppRunRequest {
  wkpCode: string
  appCode: string
  appVersion?: string
  runParams?: AppRunParams
  /** Only 0 and what reads as 0 keep Chrome open. */
  is_close_chrome?: unknown
  /** "manual" unless given. */
  triggerType?: RunTriggerType
  /** "append" waits at the end of the queue; otherwise the run goes ahead of the scheduled ones. */
  enqueueMode?: 'append' | 'first'
  /** The conversation and the tool call that start the run. They get its result. */
  sessionId?: string
  toolUseId?: string
  /** False for a caller that follows the run itself. */
  notifySessionOnComplete?: boolean
}

export interface AppRunSubmission {
  taskId: string
  status: 'queued' | 'running'
  /** 1 for the run that starts next, null for one in progress. */
  queuePosition: number | null
  queueItem: RunQueueItem
  app: WorkspaceAppCapability
}

export interface AppRunStatusRecord {
  taskId: string
  status: AppRunStatus
  /** Who knew the run. */
  source: 'queue' | 'runtime' | 'log'
  wkpCode: string | null
  appCode: string | null
  appName: string | null
  queuePosition: number | null
  queueItem: RunQueueItem | null
  runningInstance: RunningAppInstance | null
  runLog: RunLogRecord | null
}

/** A file of a run. Once it is "applied" to a conversation's content, a revision takes the place of its path. */
export interface AppStagedOutput {
  name: string
  path?: string
  description?: string
  status: 'staged' | 'applied'
  worksetId?: string
  revisionId?: string
}

/** What a run says of its own outcome. */
export interface AppRunReceipt {
  taskId: string
  appCode: string
  /** ISO 8601, or empty. */
  executedAt: string
  /** "success" or "completed", else a word for the failure. */
  status: string
  summary: { intent?: string; highlights?: string[]; error?: string; cancelled?: boolean; [more: string]: unknown }
  outputs: Record<string, unknown>
  warnings: unknown[]
  stagedOutputs: AppStagedOutput[]
}

export interface AppRunResult extends AppRunStatusRecord {
  logContent: string | null
  /** Null until the run has ended, and when it left none. */
  receipt: AppRunReceipt | null
}

/** Who asks for the files of a run. Each has them applied once. */
export type AppOutputProducer = 'app' | 'workflow'

export interface AppCancelResult {
  taskId: string
  cancelled: boolean
  /** Null for a run that nobody knows. */
  previousStatus: AppRunStatus | null
  message: string
}
