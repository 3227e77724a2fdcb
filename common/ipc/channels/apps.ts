import type { AppSchemaRecord, AppSchemaSource } from '../../apps/app-schema'
import type { RunLogPage, RunLogQuery } from '../../apps/run-log'
import type { RunQueueItem, RunQueueRequest, RunQueueSnapshot } from '../../apps/run-queue'
import type { ManifestV2CheckResult } from '../../workflows/app-manifest'
import type {
  ScheduledTask,
  ScheduledTaskInput,
  ScheduledTaskPage,
  ScheduledTaskQuery,
} from '../../workflows/scheduled-task'
import { type Failure, type Outcome, operation, operations, request } from '../contract'

/** Native dialogs over the main window. They answer the chosen path, or null. */
export const dialogs = {
  selectFolder: request<[options?: { title?: string; defaultPath?: string }], string | null>('dialog-select-folder'),
  selectFile: request<[], string | null>('dialog-select-file'),
}

export const runLog = operations('runlog-operation', {
  list: operation<RunLogQuery | undefined, RunLogPage>(),
  /** The text of a run's log file, or why there is none. */
  detail: operation<{ path: string }, { content: string; error: string | null }>(),
  delete: operation<{ logId: string }, Outcome>(),
})

/** The flows of apps, as they are kept on this machine. */
export const schemas = operations('app-schema-operation', {
  /** An app without an address only has its manifest stored. */
  download: operation<AppSchemaSource, Outcome<{ localPath?: string }>>(),
  'batch-download': operation<
    { apps: AppSchemaSource[] },
    Outcome<{ results: { appCode: string; success: boolean; error?: string }[] }>
  >(),
  get: operation<{ appCode: string }, Outcome<{ data: AppSchemaRecord }> & { data?: AppSchemaRecord }>(),
  /** The flow as JSON text. */
  'get-content': operation<{ appCode: string }, Outcome<{ content: string }>>(),
  list: operation<undefined, Outcome<{ data: AppSchemaRecord[] }>>(),
  'get-path': operation<{ appCode: string }, Outcome<{ path: string }>>(),
  /** The given apps that need a download. */
  'check-updates': operation<{ apps: AppSchemaSource[] }, Outcome<{ data: AppSchemaSource[] }>>(),
  delete: operation<{ appCode: string }, Outcome>(),
  'needs-update': operation<{ appCode: string; version: string }, Outcome<{ needsUpdate: boolean }>>(),
})

export const schemaDocuments = {
  /** Takes the flow as JSON text and answers JSON text: `{ success, downloadUrl }` or `{ success, error }`. */
  save: request<[document: string], string>('save_app_schema'),
  /** The document that a new flow begins with. */
  getBlank: request<[], unknown>('get_app_schema'),
}

export const manifests = {
  validate: request<[check: { manifestText: string; appCode?: string }], ManifestV2CheckResult>(
    'app-manifest:validate',
  ),
}

/** What the user last entered for an app of a partner. */
export const runParams = operations('app-run-params-operation', {
  get: operation<{ appCode: string; wkpCode: string }, Outcome<{ paramsJson: string | null }>>(),
  set: operation<{ appCode: string; wkpCode: string; paramsJson: string | Record<string, unknown> }, Outcome>(),
})

export interface UploadInput {
  path: string
  name: string
  /** MIME type */
  type: string
  /** Where the cloud files it; "assets" unless given. */
  uploadType?: string
}

/** Sends a local file to the cloud's public storage. */
export const assets = {
  upload: request<[file: UploadInput], { success: true; downloadUrl: string; fileName: string }>('oss-upload-handle'),
}

export const runQueue = {
  /** Before all scheduled runs that wait. */
  enqueueFirst: request<
    [run: Omit<RunQueueRequest, 'triggerType'> & Partial<Pick<RunQueueRequest, 'triggerType'>>],
    Outcome<{ item: RunQueueItem }>
  >('run-queue:enqueue-first'),
  get: request<[partner: { wkpCode: string }], Outcome<{ queue: RunQueueItem[] }>>('run-queue:get'),
  getAll: request<[], Outcome<{ queues: RunQueueSnapshot[] }>>('run-queue:get-all'),
  /** Only a run that still waits. */
  cancel: request<[item: { wkpCode: string; itemId: string }], { success: boolean }>('run-queue:cancel'),
}

export const scheduledTask = {
  list: request<[query?: ScheduledTaskQuery], Outcome<ScheduledTaskPage>>('scheduled-task:list'),
  get: request<[task: { id: string }], Outcome<{ data: ScheduledTask }>>('scheduled-task:get'),
  validateCron: request<[input: { cronExpr: string }], Outcome<{ valid: boolean }> & { valid: boolean }>(
    'scheduled-task:validate-cron',
  ),
  /** ISO-8601 texts. */
  previewNextRuns: request<
    [input: { cronExpr: string; count?: number }],
    ({ success: true } | Failure) & { data: string[] }
  >('scheduled-task:preview-next-runs'),
  create: request<[task: ScheduledTaskInput], Outcome<{ data: ScheduledTask }>>('scheduled-task:create'),
  update: request<[task: ScheduledTaskInput & { id: string }], Outcome<{ data: ScheduledTask }>>(
    'scheduled-task:update',
  ),
  delete: request<[task: { id: string }], { success: boolean; error?: string }>('scheduled-task:delete'),
  toggle: request<[task: { id: string; enabled: 0 | 1 | boolean }], Outcome<{ data: ScheduledTask }>>(
    'scheduled-task:toggle',
  ),
}
