import type { PermissionMode } from '../../../common/config/permission-modes'
import type { PermissionsContext } from '../../config/permission-rules/permissions-config-cache'

/** Who changed a session's mode last. */
export type ModeChangeOrigin = 'user' | 'system' | 'restore' | 'automation' | 'unknown'

/** A snapshot of a session's mode and its last change. */
export interface PermissionModeDiagnostics {
  permissionMode: PermissionMode
  previousPermissionMode?: PermissionMode
  /** The number of changes; 0 for a mode that was never set. */
  modeVersion: number
  /** ISO-8601 */
  lastChangedAt: string
  lastChangedBy: ModeChangeOrigin
  /** Such as "Explore -> Ask to Edit". */
  transitionDisplay?: string
  /** The user changed the mode and the model hasn't been told yet. */
  userModeSignalPending: boolean
}

/** Whether a mode admits a tool call. */
export type ToolPermissionResult = { allowed: true } | { allowed: false; reason: string }

export interface ToolPermissionOptions {
  plansFolderPath?: string
  dataFolderPath?: string
  /** The folder in which the agent program runs. Relative paths start here. */
  toolCwd?: string
  /** Without it the built-in Explore rules decide. */
  permissionsContext?: PermissionsContext
}
