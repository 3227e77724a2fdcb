import { setTimeout as delay } from 'node:timers/promises'
import type { SessionMessage } from '../../../common/sessions/session-types'
import { NATIVE_NAMES } from '../../../locales/native-names'
import type { AgentBackend } from '../../agent/backend/backend-types'
import { selectSpreadMessages } from '../../agent/prompt/titles'
import { withHeadlessAgent } from '../agents/headless-agent'
import type { SessionAgents } from '../agents/session-agents'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { Outcome } from '../records/outcome'
import type { Conversations } from '../registry/conversations'
import type { SessionEdits } from '../registry/session-edits'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import { sanitizeForTitle } from './title-text'

const FIRST_TITLE_LENGTH = 50
const AGENT_CHECKS = 10
const AGENT_CHECK_INTERVAL_MS = 100
/** The main process has no interface language of its own. */
const TITLE_LANGUAGE = { language: NATIVE_NAMES.en }

/** The names of sessions, and other short completions with a session's model. */
export class SessionTitles {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly edits: SessionEdits,
    private readonly agents: SessionAgents,
  ) {}

  /** Names a new session after its first message, and asks the model for something better. */
  async nameAfterFirstMessage(session: ManagedSession, message: SessionMessage): Promise<void> {
    const isOnlyMessage = session.messages.every(({ role, id }) => role !== 'user' || id === message.id)
    if (!isOnlyMessage || session.name || session.triggeredBy) return
    const title = titleOf(message)
    if (title) await this.setTitle(session, title)
    this.generateTitle(session, message.content).catch(error => {
      sessionLog.error(`Failed to generate a title for session ${session.id}:`, error)
    })
  }

  private async generateTitle(session: ManagedSession, userMessage: string): Promise<void> {
    // The turn that has just begun creates an agent, which saves one here.
    for (let check = 0; check < AGENT_CHECKS && !session.agent; check += 1) await delay(AGENT_CHECK_INTERVAL_MS)
    const title = await this.withAgent(session, agent => agent.generateTitle(userMessage, TITLE_LANGUAGE))
    if (title) await this.setTitle(session, title)
    else sessionLog.warn(`No title was generated for session ${session.id}`)
  }

  async refreshTitle(sessionId: string): Promise<Outcome<{ title: string }>> {
    const { registry, conversations, edits, publisher } = this
    const session = registry.load(sessionId)
    if (!session) return { success: false, error: 'Session not found' }
    await conversations.ensureMessagesLoaded(session)
    const textsOf = (role: SessionMessage['role']) =>
      session.messages.filter(message => message.role === role && !message.isIntermediate).map(({ content }) => content)
    const userMessages = selectSpreadMessages(textsOf('user'))
    if (userMessages.length === 0) return { success: false, error: 'No user messages to generate title from' }
    const lastReply = textsOf('assistant').at(-1) ?? ''

    return edits.whileOngoing(session, async () => {
      publisher.send(session, { type: 'title_regenerating', isRegenerating: true })
      try {
        const title = await this.withAgent(session, agent =>
          agent.regenerateTitle(userMessages, lastReply, TITLE_LANGUAGE),
        )
        if (!title) throw new Error('Failed to generate title')
        await this.setTitle(session, title)
        return { success: true, title }
      } catch (error) {
        publisher.send(session, { type: 'title_regenerating', isRegenerating: false })
        return { success: false, error: error instanceof Error ? error.message : 'Unknown error' }
      }
    })
  }

  async runUtilityCompletion(sessionId: string, prompt: string): Promise<string> {
    const session = this.registry.load(sessionId)
    if (!session) throw new Error(`Session ${sessionId} not found`)
    const agent = await this.agents.getOrCreateAgent(session)
    const answer = (await agent.runMiniCompletion(prompt))?.trim()
    if (!answer) throw new Error('Utility completion returned empty response')
    return answer
  }

  private async withAgent<Result>(
    session: ManagedSession,
    work: (agent: AgentBackend) => Promise<Result>,
  ): Promise<Result> {
    const { id, agent, llmConnection } = session
    if (agent) return work(agent)
    if (!llmConnection) throw new Error('No agent available')
    try {
      return await withHeadlessAgent(session, llmConnection, `title-${id}`, work)
    } catch (error) {
      // Asking for a title never fails by itself.
      throw new Error('Failed to create agent for title generation', { cause: error })
    }
  }

  private async setTitle(session: ManagedSession, name: string): Promise<void> {
    const { persistence } = this
    if (persistence.isAbandoned(session)) return
    await persistence.saveHeader(session, { name })
    this.publisher.send(session, { type: 'title_generated', title: name })
  }
}

/** The message as the user sees it, with the names of badges in place of their tokens. */
function titleOf({ content, badges = [] }: SessionMessage): string {
  const text = badges.reduce(
    (shown, { rawText, label }) => (rawText && label ? shown.replace(rawText, () => label) : shown),
    content,
  )
  const title = sanitizeForTitle(text)
  return title.length > FIRST_TITLE_LENGTH ? `${title.slice(0, FIRST_TITLE_LENGTH)}…` : title
}
