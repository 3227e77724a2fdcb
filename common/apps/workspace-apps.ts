import type { RunLogRecord } from './run-log'
import type { RunQueueItem } from './run-queue'

/** A digital partner as the pages hand it over from the cloud's list. */
export interface WorkspaceCacheWorkspace {
  wkpCode: string
  wkpName: string
  wkpIcon?: string | null
  /** The partner's folder: a name below the workspace root, or an absolute path. */
  ownerDir: string | null
}

/** An app of a partner as the pages hand it over from the cloud's list. */
export interface WorkspaceCacheAppInstance {
  appCode: string
  wkpCode: string
  appName: string
  appIcon?: string | null
  appVersion?: string | null
  /** 1 for an app from the store. */
  source: number
  /** JSON text */
  manifest?: string | null
}

/** A digital partner as it is stored here. */
export interface BusinessWorkspace {
  wkpCode: string
  wkpName: string
  wkpIcon: string | null
  ownerDir: string | null
  /** Where the partner's Chrome listens. */
  remoteDebugPort: number | null
  /** ISO 8601 */
  updatedAt: string
}

/** An app of a partner as it is stored here. */
export interface BusinessAppInstance {
  appCode: string
  wkpCode: string
  wkpName: string
  appName: string
  appIcon: string | null
  appVersion: string | null
  source: number
  /** JSON text */
  manifest: string | null
  /** ISO 8601 */
  updatedAt: string
}

/** How a partner's apps differ from what they were. */
export interface WorkspaceAppChange {
  oldRevision: string
  newRevision: string
  addedAppCodes: string[]
  removedAppCodes: string[]
  updatedAppCodes: string[]
}

/** The change of each partner whose apps changed, by workspace code. */
export type WorkspaceAppChanges = Record<string, WorkspaceAppChange>

/** A run that the executor is working on. */
export interface RunningAppInstance {
  taskId: string
  appCode: string
  appName: string
  wkpCode: string
}

/** An app of a partner together with what it is doing. */
export interface WorkspaceAppCapability extends BusinessAppInstance {
  executionState: 'running' | 'queued' | 'idle'
  queueItem: RunQueueItem | null
  runningInstance: RunningAppInstance | null
}

export interface WorkspaceBridgeSummary extends Omit<BusinessWorkspace, 'remoteDebugPort'> {
  appCount: number
  runningAppCount: number
  queuedAppCount: number
}

export interface WorkspaceBridgeDetail extends WorkspaceBridgeSummary {
  apps: WorkspaceAppCapability[]
}

export interface WorkspaceBridgeSnapshot {
  /** ISO 8601 */
  generatedAt: string
  workspaces: WorkspaceBridgeDetail[]
  recentRunLogs: RunLogRecord[]
}

export interface WorkspaceRunStatus {
  wkpCode: string
  wkpName: string
  busy: boolean
  state: 'busy' | 'idle'
  /** Running and waiting runs. */
  queueLength: number
  queuedTaskCount: number
  runningTaskCount: number
  queue: RunQueueItem[]
  runningApps: RunningAppInstance[]
}

/** An input of an app as its manifest describes it to agents and users. */
export interface ManifestParameter {
  name: string
  type: string
  description: string
  required?: boolean
  default?: unknown
  source?: string
  note?: string
  jsonPath?: string
  schema?: Record<string, unknown>
  examples?: unknown[]
  aliases?: unknown[]
}

export interface AppManifestRecord {
  appCode: string
  appVersion: string
  /** Whether it follows the manifest's rules is for its readers to check. */
  manifest: Record<string, unknown>
}

export interface AppManifestDetail extends AppManifestRecord {
  wkpCode: string
  wkpName: string
  appName: string
  app: WorkspaceAppCapability
  workspaceStatus: WorkspaceRunStatus
}

export interface AppRecommendation {
  app: WorkspaceAppCapability
  score: number
  /** What speaks for the app, in the user's language. */
  reasons: string[]
  manifestAvailable: boolean
  summary: string | null
}

/** How a goal is reached with the apps of a partner. */
export interface AppGoalRoute {
  route: 'app'
  goal: string
  reason: string
  allowBrowser: false
  preferredApp: AppRecommendation | null
  /** The best first. */
  recommendations: AppRecommendation[]
  nextAction: 'read_manifest' | 'report_unavailable'
}
