/** What starts an app run. */
export type RunTriggerType = 'manual' | 'agent' | 'scheduled'

export interface RunQueueRequest {
  appCode: string
  wkpCode: string
  appName: string
  appVersion?: string
  /** JSON text of `StructuredRunParams` or of a flat record of values. */
  runParams?: string
  /** The partner's Chrome profile. */
  userDir?: string
  /** Whether Chrome closes when the run ends: only 0 and what reads as 0 keep it open. */
  is_close_chrome?: unknown
  triggerType: RunTriggerType
  scheduledTaskId?: string
  agentSessionId?: string
}

/** An app run that waits or is in progress. A run that has ended is no longer in its queue. */
export interface RunQueueItem extends RunQueueRequest {
  /** Also the task id by which executor, log and result name the run. */
  id: string
  runParams: string
  userDir: string
  remoteDebugPort: number
  is_close_chrome: 0 | 1
  /** ISO 8601 */
  addedAt: string
  status: 'waiting' | 'running'
}

/** One partner's runs: first the one in progress, then the waiting ones in their order. */
export interface RunQueueSnapshot {
  wkpCode: string
  queue: RunQueueItem[]
}
