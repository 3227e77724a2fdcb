import type { FilePermissionMode, PermissionMode } from './permission-modes'
import type {
  BashSandboxStatus,
  GitBashHealth,
  ManagedSandboxPolicyInfo,
  TrustedDirectory,
  WorkspacePermissionRule,
} from './permissions'
import type { ThinkingLevel } from './thinking-levels'

/** The settings of a workspace that a user can change, by their keys. */
export interface WorkspaceSettings {
  name: string
  model?: string
  permissionMode?: PermissionMode
  filePermissionMode: FilePermissionMode
  cyclablePermissionModes?: PermissionMode[]
  thinkingLevel?: ThinkingLevel
  workingDirectory?: string
  trustedDirectories: TrustedDirectory[]
  localMcpEnabled: boolean
  defaultLlmConnection?: string
  /** They belong to the partner's role, not to the workspace's configuration. */
  enabledSourceSlugs: string[]
}

/** The settings with what the machine says about the workspace's shell commands. */
export interface WorkspaceSettingsView extends WorkspaceSettings {
  sandboxStatus: BashSandboxStatus
  gitBashStatus: GitBashHealth
  managedSandboxStatus: ManagedSandboxPolicyInfo
  permissionRules: WorkspacePermissionRule[]
}
