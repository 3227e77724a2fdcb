/*
 * Moves a session between workspaces in two halves that meet in the transfer payload. The export
 * takes an idle session of the given workspace, has that session's agent summarise its messages
 * and returns the summary with a few header fields, or null when there is no such session or no
 * summary. The import validates a payload of unknown shape, creates a session from the header
 * fields and then saves the summary in the new session's header, marked as not applied yet.
 */
import { z } from 'zod'
import { PERMISSION_MODE_ORDER } from '../../../common/config/permission-modes'
import type { SessionHeader } from '../../../common/sessions/session-types'
import { buildConversationSummaryPrompt } from '../../tools/prompts/conversation-summary'
import type { SessionAgents } from '../agents/session-agents'
import type { SessionCreation } from '../creation/session-creation'
import { conversationMessages } from '../records/conversation-messages'
import type { ManagedSession } from '../records/managed-session'
import type { Conversations } from '../registry/conversations'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

/**
 * The summary is trimmed before its length is checked, so one of blanks alone fails the whole
 * payload. The other fields only decorate the session: a value of the wrong type, or a permission
 * mode missing from PERMISSION_MODE_ORDER, becomes undefined and the import goes on. Keys not
 * listed here, such as sourceSessionId, are stripped by zod.
 */
const transferSchema = z.object({
  summary: z.string().trim().min(1),
  name: z.string().optional().catch(undefined),
  sessionStatus: z.string().optional().catch(undefined),
  labels: z.array(z.string()).optional().catch(undefined),
  permissionMode: z.enum(PERMISSION_MODE_ORDER).optional().catch(undefined),
})

/** A conversation on its way to another workspace: its summary in place of its messages. */
export interface RemoteSessionTransfer
  extends Pick<SessionHeader, 'name' | 'sessionStatus' | 'labels' | 'permissionMode'> {
  sourceSessionId: string
  summary: string
}

/** Takes a conversation to another workspace as a summary, which the model reads before the next message. */
export class SessionTransfer {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly creation: SessionCreation,
    private readonly agents: SessionAgents,
  ) {}

  async exportRemoteSessionTransfer(sessionId: string, workspaceId: string): Promise<RemoteSessionTransfer | null> {
    const session = findExportableSession(this.registry, sessionId, workspaceId)
    // A session that wasn't found skips the model call, and the check below answers both cases
    // with null.
    const summary = session && (await this.summarize(session))
    if (!summary) return null
    const { name, sessionStatus, labels, permissionMode } = session
    return { sourceSessionId: sessionId, name, sessionStatus, labels, permissionMode, summary }
  }

  private async summarize(session: ManagedSession): Promise<string | undefined> {
    // The messages have to be in memory before the prompt is built from them.
    await this.conversations.ensureMessagesLoaded(session)
    const prompt = buildConversationSummaryPrompt(conversationMessages(session.messages))
    // An empty prompt ends the chain here, so no agent is started for a conversation that gives
    // nothing to summarise.
    const agent = prompt && (await this.agents.getOrCreateAgent(session))
    const summary = agent && (await agent.runMiniCompletion(prompt))?.trim()
    if (!summary) sessionLog.warn(`Cannot transfer session ${session.id}: there is no summary of it`)
    return summary || undefined
  }

  async importRemoteSessionTransfer(workspaceId: string, payload: unknown): Promise<{ sessionId: string }> {
    const { data } = transferSchema.safeParse(payload)
    // safeParse doesn't throw; data is undefined when the payload failed.
    if (!data) throw new Error('Invalid remote session transfer payload')
    const { summary: transferredSessionSummary, ...options } = data
    const { id: sessionId } = await this.creation.createSession(workspaceId, options)
    const session = this.registry.get(sessionId)
    if (!session) throw new Error(`Transferred session ${sessionId} was not created`)
    // This needs the session to exist, so the summary can't travel with the creation options and
    // is split off from them above.
    await this.persistence.saveHeader(session, {
      transferredSessionSummary,
      transferredSessionSummaryApplied: false,
    })
    return { sessionId }
  }
}

/** A session that nothing is being added to. */
export function findExportableSession(
  registry: SessionRegistry,
  sessionId: string,
  workspaceId: string,
): ManagedSession | undefined {
  const session = registry.load(sessionId)
  if (session?.workspace.id === workspaceId && session.turnPhase === 'idle') return session
  sessionLog.warn(`Cannot export session ${sessionId}: it is busy or not in workspace ${workspaceId}`)
  return undefined
}
