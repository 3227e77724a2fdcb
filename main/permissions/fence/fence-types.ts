import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { TrustedDirectory } from '../../../common/config/permissions'
import type { ShellSegment } from '../../../platform/commands/shell/segments'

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

/** A simple command and what is known about the place where it runs. */
export interface PlacedCommand extends ShellSegment {
  /** The words as the program gets them. */
  texts: string[]
  /** Where the program stands among them. */
  executableIndex: number
  /** The folders in which it may run, the likeliest first. */
  folders: readonly string[]
  /** The command whose output it reads. */
  input?: PlacedCommand
  /** Another command reads its output. */
  isPiped: boolean
  /** It runs on another machine. */
  isRemote?: boolean
  /** It stands in a script, whose own signs, such as "{name}", can be a part of its words. */
  isInScript?: boolean
}
