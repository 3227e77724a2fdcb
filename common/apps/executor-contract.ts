import type { BrowserEngine } from '../run-params'
import type { AppStatus } from './run-log'
import type { CompatibilityInputParameter, TaskOutputParameter, TaskSchema } from './task-document'

/** Where the program listens for executors, unless something else holds this port. */
export const ACTUATOR_PORT = 35798

/** What the program tells an executor through its environment. */
export const EXECUTOR_ENVIRONMENT = {
  port: 'KORVANE_ACTUATOR_PORT',
  secret: 'KORVANE_ACTUATOR_SECRET',
  key: 'KORVANE_PAYLOAD_KEY',
  iv: 'KORVANE_PAYLOAD_IV',
  python: 'KORVANE_EXECUTOR_PYTHON',
} as const

/** One run as the executor gets it: a line of JSON, in this order of keys. */
export interface ActuatorTaskFile {
  user_id: string
  app_id: string
  app_version: string
  app_name: string
  wkp_code: string
  task_id: string
  /** The `PreparedTaskSchema` in the payload cipher, without compression. */
  schema: string
  /** Chrome's profile folder. */
  user_dir: string
  is_close_chrome: 0 | 1
  /** 0 lets Chrome choose. */
  remote_debug_port: number
  /** Holds log and receipt. */
  data_dir: string
  browser_path: string
  browser_engine: BrowserEngine
  input_params: CompatibilityInputParameter[]
  output_params: TaskOutputParameter[]
  /** What the user has picked for this run, or written into an app of his own. Web pages get no other file. */
  user_files: string[]
  /** Whether this account has made the app. */
  is_own_app: boolean
}

/** An app's flow with the values of one run in its nodes. */
export interface PreparedTaskSchema extends TaskSchema {
  savePath?: string
  browser_path: string
  data_dir: string
}

export type ResultRow = Record<string, string | number>

export type ActuatorStatusDetail =
  | { type: 'log'; content: string | { data: string; log_file_path?: string } }
  | { type: 'result'; content: ResultRow | ResultRow[] }
  /** With the final status: what the run has not done, each once. */
  | { type: 'warnings'; content: string[] }

export interface ActuatorStatus {
  task_id: string
  status: AppStatus
  appCode?: string
  appName?: string
  extends?: ActuatorStatusDetail
}

/** A frame between executor and program. */
export type ActuatorSocketMessage =
  | { event: 'app_status'; data: ActuatorStatus }
  | { event: 'stop'; data: { task_id: string } }
  | { event: 'HEARTBEAT' | 'HEARTBEAT_RSP'; data?: unknown }

/** A file that a run made for the conversation that started it. */
export interface StagedOutput {
  name: string
  path: string
  description: string
}

/** What the executor leaves in `<data_dir>/result/<task_id>_receipt.json` before its final status. */
export interface RunReceiptFile {
  task_id: string
  appCode: string
  /** ISO 8601 */
  executedAt: string
  status: 'success' | 'completed' | 'failed'
  summary: { intent: string; highlights: string[]; error?: string }
  outputs: Record<string, unknown>
  warnings: string[]
  staged_outputs: StagedOutput[]
}

/** The name of a run's log folder in the data folder. */
export const runLogFolderName = (appCode: string, taskId: string): string =>
  `${appCode.replace(/[\\/:*?"<>|]/g, '_') || 'unknown_app'}_${taskId}`

export const runLogFileName = (taskId: string): string => `Task_${taskId}.log`

export const receiptFileName = (taskId: string): string => `${taskId}_receipt.json`
