/** A workspace as the global configuration lists it. */
export interface Workspace {
  id: string
  name: string
  slug: string
  rootPath: string
  createdAt: number
  lastAccessedAt?: number
  iconUrl?: string
  mcpUrl?: string
  mcpAuthType?: string
  remoteServer?: Record<string, unknown>
}

/** The global configuration. Keys that this version doesn't know are kept and written back. */
export interface StoredConfig {
  workspaces: Workspace[]
  activeWorkspaceId: string | null
  activeSessionId: string | null
  [setting: string]: unknown
}
