import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { TrustedDirectory } from '../../../common/config/permissions'

/** A path that the fences can judge, or why there is none. */
export type FenceResolution = { ok: true; path: string } | { ok: false; message: string }

export interface FenceViolation {
  /** For the model. */
  message: string
}

/** The folders of a session that the fences know. */
export interface SessionFolders {
  workspaceRootPath: string
  /** The folder in which the agent program runs. Relative paths start here. */
  toolCwd?: string
  /** What the user chose to work in: a write root. */
  workingDirectory?: string
  plansFolderPath?: string
  dataFolderPath?: string
  /** Managed output: readable, never written by tools. */
  outputsFolderPath?: string
  trustedDirectories?: readonly TrustedDirectory[]
}

/** What both fences judge a call against. */
export interface FenceContext extends SessionFolders {
  filePermissionMode: FilePermissionMode
  /** The files that the user gave this turn: readable, never written. */
  authorizedInputPaths?: readonly string[]
  /** Whether a path lies in a skill package that is registered for the session. */
  isAllowedSkillPackagePath?: (path: string) => boolean
  /** Whether a path lies below the folder of the built-in skills. */
  isBuiltinSkillPath?: (path: string) => boolean
}
