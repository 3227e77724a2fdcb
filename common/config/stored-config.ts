import type { LlmConnection } from './llm-connection'
import type { FilePermissionMode, PermissionMode } from './permission-modes'
import type { TrustedDirectory } from './permissions'
import type { ThinkingLevel } from './thinking-levels'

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

export interface NetworkProxySettings {
  enabled: boolean
  httpProxy?: string
  httpsProxy?: string
  noProxy?: string
}

/** The settings of the whole program. An absent one has the value of the configuration defaults. */
export interface AppSettings {
  notificationsEnabled?: boolean
  colorTheme?: string
  autoCapitalisation?: boolean
  sendMessageKey?: string
  spellCheck?: boolean
  keepAwakeWhileRunning?: boolean
  richToolDescriptions?: boolean
  extendedPromptCache?: boolean | null
  browserToolEnabled?: boolean
  enable1MContext?: boolean
  gitBashPath?: string
  dismissedUpdateVersion?: string
  setupDeferred?: true
  networkProxy?: NetworkProxySettings
}

/** The global configuration. Keys that this version doesn't know are kept and written back. */
export interface StoredConfig extends AppSettings {
  workspaces: Workspace[]
  activeWorkspaceId: string | null
  activeSessionId: string | null
  llmConnections?: LlmConnection[]
  /** The slug of the connection that sessions use when nothing else is said. */
  defaultLlmConnection?: string
  /** As stored: older configurations say "think". */
  defaultThinkingLevel?: ThinkingLevel | 'think'
  [setting: string]: unknown
}

/** What new sessions of a workspace begin with. Further keys are kept and written back. */
export interface WorkspaceDefaults {
  model?: string
  thinkingLevel?: ThinkingLevel
  /** Absent follows the application's default connection. */
  defaultLlmConnection?: string
  permissionMode?: PermissionMode
  filePermissionMode?: FilePermissionMode
  cyclablePermissionModes?: PermissionMode[]
  workingDirectory?: string
  colorTheme?: string
  enabledSourceSlugs?: string[]
  [setting: string]: unknown
}

/** The configuration of one workspace. */
export interface WorkspaceConfig {
  id: string
  name: string
  slug: string
  defaults: WorkspaceDefaults
  localMcpServers: { enabled: boolean }
  trustedDirectories: TrustedDirectory[]
  createdAt: number
  updatedAt: number
}
