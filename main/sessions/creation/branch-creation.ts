/*
 * Decides whether a new session may branch off a stored one and what it takes over. A request
 * passes a chain of checks, from its ids through workspace, stored parent, backend and message to
 * the parent's SDK session, and a failed check throws. Only then is the turn looked up at which
 * the SDK conversation is to be forked. The result pairs the parent's messages with the origin
 * fields for the new session's header. Nothing of the new session is written here, though a
 * registered parent is saved before it is read.
 */
import type { Workspace } from '../../../common/config/stored-config'
import type {
  CreateSessionOptions,
  SessionHeader,
  StoredMessage,
  StoredSession,
} from '../../../common/sessions/session-types'
import { type ResolvedBackendContext, resolveBackendContext } from '../../agent/creation/backend-context'
import { loadSession } from '../../config/sessions/session-storage'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import { assertNotLegacyDotAiSessionRoot } from '../records/legacy-root'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import { getClaudeTurnAnchor, getProviderTurnAnchor, isClaudeMessageUuid } from '../sources/turn-anchors'

/** Where a new session leaves an existing one. */
export interface BranchPoint {
  /** The parent's messages up to this point. */
  messages: StoredMessage[]
  /**
   * The three ids are certain once a branch is granted. The folder and the turn stay optional, as
   * a parent may have no sdkCwd and the turn lookup may find nothing.
   */
  origin: Required<Pick<SessionHeader, 'branchFromSessionId' | 'branchFromMessageId' | 'branchFromSdkSessionId'>> &
    Pick<SessionHeader, 'branchFromSdkCwd' | 'branchFromSdkTurnId'>
}

/** Nothing when no branch is wanted. Fails when it is impossible. */
export async function findBranchPoint(
  { registry, persistence }: { registry: SessionRegistry; persistence: SessionPersistence },
  workspace: Workspace,
  { branchFromSessionId, branchFromMessageId }: CreateSessionOptions,
  target: ResolvedBackendContext,
): Promise<BranchPoint | undefined> {
  if (!branchFromSessionId && !branchFromMessageId) return undefined
  const request = { workspaceId: workspace.id, branchFromSessionId, branchFromMessageId }
  // Returns the error instead of throwing it, so that the throw at the call lets TypeScript narrow
  // the checked value to one that is defined.
  const refuse = (reason: string, message: string): Error => {
    sessionLog.warn(`Branch validation failed: ${reason}`, request)
    return new Error(message)
  }
  if (!branchFromSessionId || !branchFromMessageId) {
    throw refuse(
      'missing branchFromSessionId or branchFromMessageId',
      'Invalid branch request: both branchFromSessionId and branchFromMessageId are required',
    )
  }
  const registered = registry.get(branchFromSessionId)
  if (registered && registered.workspace.rootPath !== workspace.rootPath) {
    throw refuse(
      'source session belongs to different workspace',
      'Invalid branch request: source session belongs to a different workspace',
    )
  }
  // The store gets everything that was said until now.
  if (registered) await persistence.saveHeader(registered, {})
  const source = loadSession(workspace.rootPath, branchFromSessionId)
  if (!source) {
    throw refuse(
      'source session not found on disk',
      `Invalid branch request: source session ${branchFromSessionId} not found`,
    )
  }
  const context = contextOf(source)
  if (context.branchCompatibilityKey !== target.branchCompatibilityKey) {
    throw refuse(
      'source and target providers are incompatible',
      'Branching is only supported within the same provider/backend. Switch this panel connection and try again.',
    )
  }
  // An unknown id gives position -1, and reading index -1 of an array gives undefined, so the
  // check on message covers that case too.
  const position = source.messages.findIndex(({ id }) => id === branchFromMessageId)
  const message = source.messages[position]
  if (!message) {
    throw refuse(
      'message not found in source session',
      `Invalid branch request: message ${branchFromMessageId} not found in source session`,
    )
  }
  const { sdkSessionId: branchFromSdkSessionId, sdkCwd: branchFromSdkCwd } = source
  assertNotLegacyDotAiSessionRoot({ branchFromSdkCwd })
  if (!branchFromSdkSessionId) {
    throw refuse(
      'sdk-fork requires parent SDK session ID',
      'Cannot create branch yet: parent session SDK context is not initialized. Send one message in the parent session and try again.',
    )
  }
  const branchFromSdkTurnId = findParentTurn(context, source.id, branchFromSdkSessionId, message)
  // The end of a slice is exclusive, so the chosen message itself is kept: the second of three
  // messages has position 1, and slice(0, 2) takes the first two.
  const messages = source.messages.slice(0, position + 1)
  sessionLog.info('Branch validation succeeded', { ...request, copiedMessageCount: messages.length })
  const sdkOrigin = { branchFromSdkSessionId, branchFromSdkCwd, branchFromSdkTurnId }
  return { messages, origin: { branchFromSessionId, branchFromMessageId, ...sdkOrigin } }
}

/**
 * Works out the parent's backend anew from its stored connection and model, together with the
 * default connection its workspace has now. The key compared with the target's therefore follows
 * the present configuration.
 */
const contextOf = ({ workspaceRootPath, llmConnection, model }: StoredSession): ResolvedBackendContext =>
  resolveBackendContext({
    sessionConnectionSlug: llmConnection,
    workspaceDefaultConnectionSlug: loadWorkspaceConfig(workspaceRootPath)?.defaults.defaultLlmConnection,
    managedModel: model,
  })

/** Without a turn, the branch forks the parent's whole conversation. */
function findParentTurn(
  { capabilities }: ResolvedBackendContext,
  sessionId: string,
  sdkSessionId: string,
  { id: messageId, turnId }: StoredMessage,
): string | undefined {
  const forkEverything = (problem: string): undefined => {
    sessionLog.warn(`${problem}: falling back to full-history fork for this branch`, { sessionId, messageId })
  }
  switch (capabilities.branchTurnAnchorStrategy) {
    case 'message-turn-id':
      // A message without a turnId also leads to a fork of everything, but without the warning
      // that the other strategies log.
      return turnId
    case 'provider-sidecar':
      return getProviderTurnAnchor(sessionId, messageId) ?? forkEverything('Provider branch anchor missing')
    case 'claude-message-uuid': {
      const anchor = getClaudeTurnAnchor(sessionId, messageId)
      if (!anchor) return forkEverything('Claude branch anchor missing')
      if (!isClaudeMessageUuid(anchor.sdkMessageUuid)) return forkEverything('Claude branch anchor malformed')
      // An anchor only counts within the SDK conversation it was recorded in: one saved under
      // sdk-0 is passed over when the parent's session is sdk-1.
      if (anchor.sdkSessionId !== sdkSessionId) return forkEverything('Claude branch anchor lineage mismatch')
      return anchor.sdkMessageUuid
    }
  }
}
