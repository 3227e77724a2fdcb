import type { SessionToolResult } from '../tool-result'
import type { SessionScopedToolCallbacks } from './session-tool-callbacks'

/**
 * What the handlers of the session tools know about their session.
 * Sources, preferences and everything else that belongs to the process they take from its owner.
 */
export interface SessionToolContext {
  readonly sessionId: string
  /** The workspace's root folder. */
  readonly workspacePath: string
  readonly workspaceId: string
  readonly workingDirectory?: string
  /** For child processes and for whatever the session's environment decides. */
  readonly runtimeEnv: Readonly<Record<string, string | undefined>>
  /** Has a link to each skill of the run. */
  readonly skillsPath: string
  /** The packages themselves. */
  readonly skillFolders: readonly string[]
  /** Keeps what the session's tools answered when that was too long for the model. */
  readonly sessionPath: string
  /** The folders of the session's run. */
  readonly workspaceInputsPath: string
  readonly workspaceDataPath: string
  readonly workspaceOutputsPath: string
  readonly workspaceUploadsPath: string
  /** What the session's owners registered by now: read a member when it is needed, and keep none. */
  readonly callbacks: SessionScopedToolCallbacks
}

/** The schema has checked the arguments. A handler answers expected failures as error results. */
export type SessionToolHandler<Input> = (
  context: SessionToolContext,
  input: Input,
  /** Fires when the turn is stopped. */
  signal?: AbortSignal,
) => Promise<SessionToolResult> | SessionToolResult
