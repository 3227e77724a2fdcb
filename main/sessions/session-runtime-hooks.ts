import type { FilePermissionMode, PermissionMode } from '../../common/config/permission-modes'
import type { AppliedOutput } from '../../common/content/views'
import type { FileResourceRef } from '../../common/knowledge/file-resources'
import type { StoredAttachment } from '../../common/sessions/session-types'
import type { NativeInputResolution, NativeTextQueryResult } from '../knowledge/file-resources/native-input'
import type { FileResourceTextQuery } from '../tools/session-server/session-tool-callbacks'
import { getSessionPlatform, sessionLog } from './session-platform'

/** Which session a service is asked for. */
export interface SessionIdentity {
  sessionId: string
  workspaceId: string
  workspaceRootPath: string
  /** The partner's workspace. */
  businessWorkspaceCode?: string
  agentId?: string
}

interface PresetIdentity extends SessionIdentity {
  systemPromptPreset?: string
}

/** What a session may do with files at this moment. Built anew for each call. */
export interface FileResourceRuntimeContext extends SessionIdentity {
  workingDirectory?: string
  permissionMode: PermissionMode
  filePermissionMode: FilePermissionMode
  /** The run that collects what the turn changes in the workspace's content. */
  rootExecutionRunId?: string
}

/** Changes for the coming turn. A field that is there counts, even when it is empty. */
export interface TurnRuntimePolicy {
  systemPromptAppend?: string
  systemPromptPreset?: string
  enabledSourceSlugs?: string[]
  allowedSkillSlugs?: string[]
}

/** How a turn ended. */
export type StopReason = 'complete' | 'interrupted' | 'error' | 'timeout'

export interface RuntimeMemoryInput {
  kind: string
  content: string
  sourceSessionId: string
  confidence: number
  tags: string[]
}

export interface RuntimeMemorySummary {
  id: string
  kind: string
  confidence: number
  sensitivity: string
  retention: string
}

type MaybePromise<T> = T | Promise<T>

/** Everything that sessions ask of the services around them. */
export interface SessionRuntimeHooks {
  updateBadgeCount(unreadSessions: number): void
  /** Whether the signed-in account has the partner. The conversations of other accounts stay on the machine. */
  isPartnerOfAccount(wkpCode: string): boolean
  onSessionStarted(): void
  onSessionStopped(): void
  writeRuntimeAudit(event: string, payload: Record<string, unknown>): void
  /** Runs before a new session can be seen; when it fails, the session is undone. */
  ensureRuntimeSession(session: PresetIdentity): MaybePromise<unknown>
  prepareTurnRuntimePolicy(
    turn: PresetIdentity & { message: string; internal: boolean; systemPromptAppendOverride?: string },
  ): MaybePromise<TurnRuntimePolicy | undefined>

  /**
   * Fetches the account's language model anew, after its key was refused or when there is none. Waits for the next sign-in
   * when the login has expired. Fails when the signal ends the wait, or when somebody else has signed in.
   */
  renewAccountModel(stop: AbortSignal): MaybePromise<void>

  /** Gives at least one resource for each attachment. */
  resolveTurnFileResources(
    turn: Omit<FileResourceRuntimeContext, 'rootExecutionRunId'> & {
      message: string
      storedAttachments: StoredAttachment[]
    },
  ): MaybePromise<FileResourceRef[]>
  /** Gives the turn its own read-only copies. */
  materializeTurnFileResources(
    turn: Omit<FileResourceRuntimeContext, 'rootExecutionRunId'> & { turnId: string; resources: FileResourceRef[] },
  ): MaybePromise<FileResourceRef[]>
  resolveTurnFileResourceNativeInputs(
    turn: SessionIdentity & { workingDirectory?: string; resources: FileResourceRef[]; allowImages: boolean },
  ): MaybePromise<NativeInputResolution>
  listFileResources(context: FileResourceRuntimeContext): MaybePromise<FileResourceRef[]>
  inspectFileResource(context: FileResourceRuntimeContext & { resourceId: string }): MaybePromise<FileResourceRef>
  queryFileResourceNativeText(
    query: FileResourceRuntimeContext & FileResourceTextQuery,
  ): MaybePromise<NativeTextQueryResult>

  applyExecutionOutputs(
    outputs: FileResourceRuntimeContext & { operationId: string; stagingOutputsPath: string },
  ): MaybePromise<AppliedOutput[]>
  beginPersistentContentTurn(
    turn: FileResourceRuntimeContext & { intent: 'transform' | 'new-output' },
  ): MaybePromise<{ rootExecutionRunId: string }>
  finishPersistentContentTurn(
    turn: FileResourceRuntimeContext & { rootExecutionRunId: string; outcome: StopReason },
  ): MaybePromise<void>
  getActiveWorkspaceTaskExecution(context: FileResourceRuntimeContext): { rootExecutionRunId: string } | null
  /** True when an attempt was finished; the content run then belongs to the task. */
  finishActiveWorkspaceTaskAttempt(turn: FileResourceRuntimeContext & { outcome: StopReason }): MaybePromise<boolean>
  bindWorkspaceTaskProviderTurn(
    turn: FileResourceRuntimeContext & { provider: string; providerSessionId: string; providerTurnId: string },
  ): MaybePromise<void>

  getAppToolsetRevision(session: SessionIdentity): MaybePromise<string | undefined>
  /** Nothing when no memory was stored. */
  writeRuntimeMemory(memory: PresetIdentity & RuntimeMemoryInput): MaybePromise<RuntimeMemorySummary | undefined>
  captureException(error: unknown, context: { errorSource: string; sessionId?: string }): void
  /** A text for the model about the command-line connectors; empty when there is nothing to say. */
  getConnectorContext(session: SessionIdentity): MaybePromise<string>
}

/** Those that the program's services stand behind. The others keep their defaults. */
export type ServiceHooks = Omit<
  SessionRuntimeHooks,
  'updateBadgeCount' | 'onSessionStarted' | 'onSessionStopped' | 'captureException'
>

const unavailable = (service: string) => (): never => {
  throw new Error(`${service} Runtime is unavailable`)
}
const doNothing = () => undefined

/** With these, sessions work without any service beside them. */
export const defaultSessionRuntimeHooks: SessionRuntimeHooks = {
  updateBadgeCount: doNothing,
  isPartnerOfAccount: () => true,
  onSessionStarted: doNothing,
  onSessionStopped: doNothing,
  writeRuntimeAudit: doNothing,
  ensureRuntimeSession: doNothing,
  prepareTurnRuntimePolicy: doNothing,
  renewAccountModel: doNothing,
  resolveTurnFileResources: () => [],
  materializeTurnFileResources: ({ resources }) => resources,
  resolveTurnFileResourceNativeInputs: () => ({ inputs: [], issues: [] }),
  listFileResources: unavailable('File Resource'),
  inspectFileResource: unavailable('File Resource'),
  queryFileResourceNativeText: unavailable('File Resource'),
  applyExecutionOutputs: () => [],
  beginPersistentContentTurn: unavailable('Persistent Content'),
  finishPersistentContentTurn: doNothing,
  getActiveWorkspaceTaskExecution: () => null,
  finishActiveWorkspaceTaskAttempt: () => false,
  bindWorkspaceTaskProviderTurn: doNothing,
  getAppToolsetRevision: doNothing,
  writeRuntimeMemory: doNothing,
  getConnectorContext: () => '',
  captureException(thrown, { errorSource, sessionId }) {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown))
    const captureError = getSessionPlatform()?.captureError
    if (captureError) return captureError(error)
    const { message, stack } = error
    sessionLog.error('[runtime-hooks] captureException fallback:', { errorSource, sessionId, message, stack })
  },
}

let hooks = defaultSessionRuntimeHooks

/** The hooks as they are now. Ask again for every call: start-up installs them while sessions exist already. */
export const sessionRuntimeHooks = (): SessionRuntimeHooks => hooks

/** Replaces the given hooks and leaves the others as they are. */
export function setSessionRuntimeHooks(replacements: Partial<SessionRuntimeHooks>): void {
  hooks = { ...hooks, ...replacements }
}
