/*
 * Creates a session from a workspace's settings and the caller's options, either empty or as a
 * branch of another session. All checks on the request come before the first write, so a refused
 * one needs no cleanup. After that, a failure while the branch is filled or the runtime session is
 * ensured discards the new session and passes the error on. Only a session that got through all of
 * this is registered and announced, which keeps half-made ones out of the registry.
 */
import { errorText } from '../../../common/error-text'
import type { CreateSessionOptions, Session } from '../../../common/sessions/session-types'
import { pickSessionFields } from '../../config/sessions/session-fields'
import { getSessionPath } from '../../config/sessions/session-folders'
import { createSession, saveSession } from '../../config/sessions/session-storage'
import { getWorkspaceByNameOrId } from '../../config/workspaces'
import type { SessionAgents } from '../agents/session-agents'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { assertNotLegacyDotAiSessionRoot } from '../records/legacy-root'
import { summarizeRuntimeHookError } from '../records/log-text'
import { createManagedSession, type ManagedSession, managedToSession } from '../records/managed-session'
import { DEFAULT_TOKEN_USAGE } from '../records/message-records'
import type { Conversations } from '../registry/conversations'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import type { SessionRemoval } from '../registry/session-removal'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { sessionIdentity } from '../turns/content-run'
import { type BranchPoint, findBranchPoint } from './branch-creation'
import { copyMessages, copySessionFiles } from './message-copies'
import { resolveSessionSettings } from './session-defaults'

/** Makes sessions. One that can't be completed leaves nothing behind. */
export class SessionCreation {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly agents: SessionAgents,
    private readonly removal: SessionRemoval,
  ) {}

  async createSession(workspaceNameOrId: string, options: CreateSessionOptions = {}): Promise<Session> {
    const { registry, persistence, publisher, removal } = this
    const workspace = getWorkspaceByNameOrId(workspaceNameOrId)
    if (!workspace) throw new Error(`Workspace ${workspaceNameOrId} not found`)
    const { settings, context } = resolveSessionSettings(workspace, options)
    const { workingDirectory, systemPromptPreset, model } = settings
    assertNotLegacyDotAiSessionRoot({ workspaceRootPath: workspace.rootPath, workingDirectory })
    // Has to come before createSession, as it throws when the branch is impossible and nothing
    // would remove a session made earlier, outside the try block.
    const branch = await findBranchPoint({ registry, persistence }, workspace, options, context)

    // The header of a branch is not stored yet, since startBranch writes it together with the
    // copied messages.
    const header = await createSession(workspace.rootPath, { ...settings, deferPersistence: branch !== undefined })
    if (systemPromptPreset === 'mini' || options.model) {
      sessionLog.info(`🤖 Creating mini agent session: model=${model}, systemPromptPreset=${systemPromptPreset}`)
    }
    const source = { ...header, ...branch?.origin }
    // A plain session has no messages to fetch. A branch is marked as not loaded, so that
    // startBranch reads its copied messages back from the store.
    const session = createManagedSession(source, workspace, { systemPromptPreset, messagesLoaded: !branch })
    try {
      if (branch) await this.startBranch(session, branch)
      await ensureRuntimeSession(session)
    } catch (error) {
      await removal.discard(session)
      throw error
    }
    // Registered before the event goes out, so whoever reacts to it can already find the session.
    registry.add(session)
    publisher.send(session, { type: 'session_created' })
    // The list is copied, so messages added to the session later don't appear in the caller's
    // result.
    return managedToSession(session, { messages: [...session.messages] })
  }

  /**
   * Stores the messages first, then their files, and loads the messages into the session before an
   * agent is made for it. The agent's check comes last because it needs the finished branch; its
   * failure makes createSession discard everything stored here.
   */
  private async startBranch(session: ManagedSession, { messages, origin }: BranchPoint): Promise<void> {
    const { id, workspace } = session
    const sourceFolder = getSessionPath(workspace.rootPath, origin.branchFromSessionId)
    const folder = getSessionPath(workspace.rootPath, id)
    await saveSession({
      ...pickSessionFields(session),
      messages: copyMessages(messages, sourceFolder, folder),
      tokenUsage: { ...DEFAULT_TOKEN_USAGE },
    })
    await copySessionFiles(sourceFolder, folder)
    await this.conversations.ensureMessagesLoaded(session)
    try {
      const agent = await this.agents.getOrCreateAgent(session)
      await agent.ensureBranchReady()
    } catch (error) {
      const message = errorText(error)
      const details = { sessionId: id, workspaceId: workspace.id, error: summarizeRuntimeHookError(error) }
      sessionLog.warn('Branch creation failed during backend preflight handshake', details)
      // The new message tells the user which step failed, while the cause keeps the original error
      // with its stack.
      throw new Error(`Could not create branch: ${message}`, { cause: error })
    }
  }
}

/**
 * Logs a failure with the session's ids and rethrows it, so that createSession can clean up. Of
 * the business workspace code and the agent id, the log only tells whether they are there.
 */
async function ensureRuntimeSession(session: ManagedSession): Promise<void> {
  const { systemPromptPreset } = session
  const identity = sessionIdentity(session)
  try {
    await sessionRuntimeHooks().ensureRuntimeSession({ ...identity, systemPromptPreset })
  } catch (error) {
    sessionLog.error('[runtime-hooks] session ensure failed during create', {
      sessionId: identity.sessionId,
      workspaceId: identity.workspaceId,
      systemPromptPreset,
      hasBusinessWorkspaceCode: Boolean(identity.businessWorkspaceCode),
      hasAgentId: Boolean(identity.agentId),
      error: summarizeRuntimeHookError(error),
    })
    throw error
  }
}
