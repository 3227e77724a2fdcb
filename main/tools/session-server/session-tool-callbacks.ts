import type { PermissionMode } from '../../../common/config/permission-modes'

/** A session that the agent starts beside its own. Fields left out come from the calling session. */
export interface SpawnSessionRequest {
  prompt: string
  name?: string
  llmConnection?: string
  model?: string
  enabledSourceSlugs?: string[]
  permissionMode?: PermissionMode
  labels?: string[]
  workingDirectory?: string
  attachments?: { path: string; name?: string }[]
}

export interface SpawnSessionResult {
  sessionId: string
  name: string
  status: 'started'
  connection?: string
  model?: string
}

/** What a session can be started with. */
export interface SpawnSessionHelp {
  connections: {
    slug: string
    name: string
    isDefault: boolean
    providerType: string
    models: string[]
    defaultModel?: string
  }[]
  /** `enabled` means that the source's tools were found in this session. */
  sources: { slug: string; name: string; type: string; enabled: boolean }[]
  defaults: { defaultConnection: string | null; permissionMode: PermissionMode }
}
