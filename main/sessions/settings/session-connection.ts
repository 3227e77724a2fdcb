/*
 * Changes the connection or the model of a session, saves the choice in its header and then tells
 * the listeners. The connection is fixed once a conversation has messages, whereas the model can
 * change at any time and is also passed to a running agent.
 */
import { resolveSessionConnection } from '../../agent/creation/backend-context'
import { getLlmConnection } from '../../config/llm/llm-connections'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import { withoutAlias } from '../creation/session-defaults'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { type ManagedSession, resolveSupportsBranching } from '../records/managed-session'
import type { Conversations } from '../registry/conversations'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

/** Which model answers in a session, and over which connection. */
export class SessionConnection {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  async setSessionConnection(sessionId: string, connectionSlug: string): Promise<void> {
    const { registry, conversations, persistence, publisher } = this
    const session = registry.load(sessionId)
    // The check below counts messages. Without loading them first, a session with a stored
    // conversation could look as if it had not started.
    if (session) await conversations.ensureMessagesLoaded(session)
    const problem = findProblem(session, sessionId, connectionSlug)
    if (!session || problem) {
      sessionLog.warn(`[setSessionConnection] ${problem}`)
      throw new Error(problem)
    }
    await persistence.saveHeader(session, { llmConnection: connectionSlug })
    sessionLog.info(`Set LLM connection for session ${sessionId} to ${connectionSlug}`)
    const supportsBranching = resolveSupportsBranching(session)
    publisher.send(session, { type: 'connection_changed', connectionSlug, supportsBranching })
  }

  /**
   * An unknown session is ignored here, while `setSessionConnection` throws for it.
   */
  async updateSessionModel(
    sessionId: string,
    _workspaceId: string,
    model: string | null,
    connectionSlug?: string,
  ): Promise<void> {
    const { registry, persistence, publisher } = this
    const session = registry.load(sessionId)
    if (!session) return
    // For a locked session the given connection is dropped without an error, and the model is
    // still changed.
    const isFree = connectionSlug && !session.connectionLocked
    // When the connection is not free, the spread adds no key at all, so the change does not touch
    // `llmConnection`. A null model becomes undefined, which clears the session's own choice.
    const change = { model: model ?? undefined, ...(isFree && { llmConnection: connectionSlug }) }
    await persistence.saveHeader(session, change)
    // Without an agent there is nothing to switch, and the saved header is enough.
    if (session.agent) {
      const effectiveModel = resolveEffectiveModel(session)
      if (!effectiveModel) {
        return sessionLog.warn(
          `[updateSessionModel] No effective model resolved for session ${sessionId}; keeping current agent model`,
        )
      }
      session.agent.setModel(effectiveModel)
    }
    publisher.send(session, { type: 'session_model_changed', model })
    sessionLog.info(`Session ${sessionId} model updated to: ${model ?? '(global config)'}`)
  }
}

/**
 * The missing session comes first because the next check reads its messages. Undefined means that
 * the change may go ahead.
 */
function findProblem(session: ManagedSession | null, sessionId: string, slug: string): string | undefined {
  if (!session) return `Session ${sessionId} not found`
  if (session.messages.length > 0) return 'Cannot change connection after session has started'
  return getLlmConnection(slug) ? undefined : `LLM connection "${slug}" not found`
}

/**
 * The session's own model wins, then the workspace default, then the default of the resolved
 * connection. `||` lets an empty model fall through: '' with workspace default 'm1' passes 'm1' to
 * `withoutAlias`. The connection is consulted only when that call gives null or undefined.
 */
function resolveEffectiveModel({ workspace, llmConnection, model }: ManagedSession): string | undefined {
  const defaults = loadWorkspaceConfig(workspace.rootPath)?.defaults
  const chosen = withoutAlias(model || defaults?.model)
  return chosen ?? resolveSessionConnection(llmConnection, defaults?.defaultLlmConnection)?.defaultModel
}
