/*
 * Gives out sessions with their full transcripts and loads these on first use. A load reads the
 * stored messages, restores them, repairs an end that was cut off, and queues again what was still
 * waiting. Callers that come during a load share it, so the repair isn't done twice at once.
 * Whatever reads or extends a transcript here first goes through `ensureMessagesLoaded`.
 */
import type { Session, SessionMessage, StoredAttachment } from '../../../common/sessions/session-types'
import { type KeptText, readKeptTexts } from '../../../platform/agent-program/kept-answer'
import { getDrellisClaudeConfigDir } from '../../config/agent-program/program-config-file'
import { loadSession } from '../../config/sessions/session-storage'
import type { EventProcessor } from '../events/event-processor'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { withheldMessage } from '../events/withheld-answer'
import { INTERRUPTION, isCutOff } from '../records/interruption'
import { type ManagedSession, managedToSession } from '../records/managed-session'
import { storedToMessage } from '../records/message-records'
import { sessionLog } from '../session-platform'
import type { MessageQueue } from '../turns/message-queue'
import type { TurnState } from '../turns/turn-state'
import type { SessionPersistence } from './session-persistence'
import type { SessionRegistry } from './session-registry'
import type { Transcript } from './transcript'

/**
 * Marks a restored text as a step on the way, so that it isn't taken for the final answer.
 */
const NARRATION = { isIntermediate: true, lane: 'narration' } as const
const ANSWER = { isIntermediate: false, lane: 'response' } as const

/** Sessions with all that was said in them. Transcripts are read from the store when somebody needs them. */
export class Conversations {
  /**
   * Loads that are running, by session id.
   */
  private readonly loads = new Map<string, Promise<void>>()

  constructor(
    private readonly registry: SessionRegistry,
    private readonly transcript: Transcript,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly events: EventProcessor,
    private readonly turnState: TurnState,
    private readonly messageQueue: MessageQueue,
  ) {}

  async getSession(sessionId: string): Promise<Session | null> {
    const session = this.registry.load(sessionId)
    if (!session) return null
    await this.ensureMessagesLoaded(session)
    // The text that is still streaming is added to a copy, so the transcript itself doesn't get it
    // here.
    const streamed = this.events.getStreamedMessage(session)
    return managedToSession(session, { messages: [...session.messages, ...(streamed ? [streamed] : [])] })
  }

  async findSessionAttachment(sessionId: string, attachmentId: string): Promise<StoredAttachment | undefined> {
    const session = this.registry.load(sessionId)
    if (!session) return undefined
    await this.ensureMessagesLoaded(session)
    const isWanted = ({ id }: StoredAttachment) => id === attachmentId
    return session.messages.find(({ attachments }) => attachments?.some(isWanted))?.attachments?.find(isWanted)
  }

  async ensureMessagesLoaded(session: ManagedSession): Promise<void> {
    if (session.messagesLoaded) return
    const running = this.loads.get(session.id)
    if (running) return running
    // The read itself holds the event loop, so it starts after the caller has gone on.
    const load = Promise.resolve().then(() => this.load(session))
    // There is no wait between the look into the map and this line, so two callers can't both
    // start a load.
    this.loads.set(session.id, load)
    try {
      await load
    } finally {
      // This also runs after a failure. Those who waited get the error, and the next caller starts
      // afresh.
      this.loads.delete(session.id)
    }
  }

  private async load(session: ManagedSession): Promise<void> {
    const stored = loadSession(session.workspace.rootPath, session.id)
    const messages = stored?.messages.map(storedToMessage) ?? []
    // This is the only wait in the method, and it comes before the transcript is touched. From
    // `restore` on all runs in one go, so nobody sees a half repaired conversation.
    const lastWords = isCutOff(messages) ? await findLastWords(session, messages) : []
    this.transcript.restore(session, stored ? { messages, tokenUsage: stored.tokenUsage } : undefined)
    if (stored) sessionLog.debug(`Lazy-loaded ${messages.length} messages for session ${session.id}`)
    // Dated like the message before it, so that opening the session doesn't move it in the lists.
    const { withheldAnswer } = session
    if (isCutOff(session.messages) || withheldAnswer) {
      const timestamp = session.messages.at(-1)?.timestamp
      for (const { id: turnId, text: content, isStep } of lastWords) {
        // With a withheld answer, no restored text may stand as the answer. Otherwise the last
        // words that are no step become one.
        const place = isStep || withheldAnswer ? NARRATION : ANSWER
        // A text belongs before the tool call of its own turn and takes that call's time. If the
        // stored messages have a call of turn `t1`, the kept text `t1` lands right before it;
        // without such a call it goes to the end.
        const call = session.messages.find(message => message.role === 'tool' && message.turnId === turnId)
        const fields = {
          role: 'assistant',
          content,
          turnId,
          ...place,
          timestamp: call?.timestamp ?? timestamp,
        } as const
        this.transcript.append(session, fields, call?.id)
      }
      const end = withheldAnswer ? withheldMessage(withheldAnswer) : INTERRUPTION
      this.transcript.append(session, { ...end, timestamp })
      // Without this, the next load would add the same ending for the withheld answer again.
      this.persistence.changeHeader(session, { withheldAnswer: undefined })
    }
    this.recoverQueue(session)
  }

  /** Messages that waited when the program ended are sent now. */
  private recoverQueue(session: ManagedSession): void {
    const waiting = session.messages.filter(({ role, isQueued }) => role === 'user' && isQueued)
    if (waiting.length === 0) return
    // One that had joined a turn stands in the middle of that.
    this.transcript.remove(
      session,
      waiting.map(({ id }) => id),
    )
    // The messages keep their ids and their order, and now stand behind everything else.
    for (const message of waiting) this.transcript.append(session, message)
    sessionLog.info(`Recovering ${waiting.length} queued message(s) for session ${session.id}`)
    for (const { id: messageId, content: message, attachments: storedAttachments, sendOptions: options } of waiting) {
      this.turnState.enqueue(session, { message, messageId, storedAttachments, options })
    }
    // The queue starts after the load has finished. The phase is looked at only then, since a turn
    // may have begun in the meantime.
    setImmediate(() => {
      if (session.turnPhase === 'idle') this.messageQueue.processNextQueuedMessage(session.id)
    })
  }

  /** A message that the user sees and the model doesn't get. */
  async appendLocalMessage(
    sessionId: string,
    fields: Pick<SessionMessage, 'role' | 'content' | 'badges'>,
  ): Promise<SessionMessage> {
    const session = this.registry.load(sessionId)
    if (!session) throw new Error(`Session ${sessionId} not found`)
    // Needed before the append, and also for the write: `persistSession` does nothing while the
    // transcript isn't loaded.
    await this.ensureMessagesLoaded(session)
    const message = this.transcript.append(session, fields)
    this.persistence.persistSession(session)
    // Messages of other roles are not announced; the caller just gets them back.
    if (message.role === 'user') {
      this.publisher.send(session, { type: 'user_message', message, status: 'accepted' })
    }
    return message
  }
}

/** After a kill, the agent program still has what the user had read, and the model remembers it. */
async function findLastWords(
  { id, sdkSessionId, withheldAnswer }: ManagedSession,
  messages: readonly SessionMessage[],
): Promise<KeptText[]> {
  if (!sdkSessionId) return []
  try {
    const kept = await readKeptTexts(getDrellisClaudeConfigDir(), sdkSessionId)
    // A thought doesn't count as text that was saved. If only a thought of turn `t1` is stored,
    // the kept text `t1` is still brought back.
    const texts = messages.filter(({ role, lane }) => role === 'assistant' && lane !== 'thinking')
    // The turn of the withheld answer is left out too, or its text would return through this door.
    return kept.filter(({ id }) => ![withheldAnswer, ...texts].some(text => text?.turnId === id))
  } catch (error) {
    // A failure here costs the last words and not the session: the load goes on without them.
    sessionLog.warn(`The last words of session ${id} could not be read:`, error)
    return []
  }
}
