import { deriveLegacyLane } from '../../../common/sessions/message-lane'
import type { SessionMessage, TokenUsage } from '../../../common/sessions/session-types'
import { readKeptAnswer } from '../../../platform/agent-program/kept-answer'
import { getDrellisClaudeConfigDir } from '../../config/agent-program/program-config-file'
import { loadSession } from '../../config/sessions/session-storage'
import { INTERRUPTION, isCutOff } from '../records/interruption'
import type { ManagedSession } from '../records/managed-session'
import { generateMessageId, getLastFinalAssistantMessageId, storedToMessage } from '../records/message-records'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'
import type { NewMessage } from './registry-services'
import type { TranscriptFields } from './transcript-fields'

const PREVIEW_LENGTH = 160

type Services = Pick<SessionServices, 'clock' | 'registry' | 'persistence' | 'publisher' | 'turnState' | 'messageQueue'>

/** What was said in each session. Whoever changes a message does it here, so that the change is also written. */
export class Transcript implements Service<'transcript'> {
  private readonly loads = new Map<string, Promise<void>>()

  constructor(private readonly services: Services) {}

  async ensureMessagesLoaded(session: ManagedSession): Promise<void> {
    if (session.messagesLoaded) return
    const running = this.loads.get(session.id)
    if (running) return running
    // The read itself holds the event loop, so it starts after the caller has gone on.
    const load = Promise.resolve().then(() => this.load(session))
    this.loads.set(session.id, load)
    try {
      await load
    } finally {
      this.loads.delete(session.id)
    }
  }

  private async load(session: ManagedSession): Promise<void> {
    const transcript: TranscriptFields = session
    const stored = loadSession(session.workspace.rootPath, session.id)
    const messages = stored?.messages.map(storedToMessage) ?? []
    const lastWords = isCutOff(messages) ? await findLastWords(session, messages) : undefined
    if (stored) {
      transcript.messages = messages
      transcript.tokenUsage = stored.tokenUsage
      sessionLog.debug(`Lazy-loaded ${stored.messages.length} messages for session ${session.id}`)
    }
    transcript.messagesLoaded = true
    updateCounts(transcript)
    // Dated like the message before it, so that opening the session doesn't move it in the lists.
    if (isCutOff(session.messages)) {
      const timestamp = session.messages.at(-1)?.timestamp
      if (lastWords) this.append(session, { ...lastWords, timestamp })
      this.append(session, { ...INTERRUPTION, timestamp })
      this.services.persistence.changeHeader(session, {})
    }
    this.recoverQueue(session)
  }

  /** Messages that waited when the program ended are sent now. */
  private recoverQueue(session: ManagedSession): void {
    const waiting = session.messages.filter(({ role, isQueued }) => role === 'user' && isQueued)
    if (waiting.length === 0) return
    // One that had joined a turn stands in the middle of that.
    this.remove(
      session,
      waiting.map(({ id }) => id),
    )
    for (const message of waiting) this.append(session, message)
    sessionLog.info(`Recovering ${waiting.length} queued message(s) for session ${session.id}`)
    for (const { id: messageId, content: message, attachments: storedAttachments, sendOptions: options } of waiting) {
      this.services.turnState.enqueue(session, { message, messageId, storedAttachments, options })
    }
    setImmediate(() => {
      if (session.turnPhase === 'idle') this.services.messageQueue.processNextQueuedMessage(session.id)
    })
  }

  append(session: ManagedSession, { id, timestamp, ...fields }: NewMessage, beforeId?: string): SessionMessage {
    const transcript: TranscriptFields = session
    const { role, isIntermediate } = fields
    const message: SessionMessage = {
      id: id ?? generateMessageId(),
      ...fields,
      timestamp: timestamp ?? this.services.clock.monotonic(),
      lane: fields.lane ?? deriveLegacyLane({ type: role, isIntermediate }),
    }
    transcript.messages = insertMessage(transcript.messages, message, beforeId)
    if (timestamp === undefined) transcript.lastMessageAt = message.timestamp
    transcript.messageCount = transcript.messages.length
    const isAnswer = role === 'assistant' && !isIntermediate
    if (isAnswer || role === 'user' || role === 'plan') transcript.lastMessageRole = role
    if (isAnswer) transcript.lastFinalMessageId = message.id
    if (role === 'user') transcript.preview ||= previewOf(message)
    return message
  }

  change(session: ManagedSession, messageId: string, fields: Partial<SessionMessage>): SessionMessage | undefined {
    const transcript: TranscriptFields = session
    // What is changed is mostly what came last.
    const position = transcript.messages.findLastIndex(({ id }) => id === messageId)
    const message = transcript.messages[position]
    if (!message) return undefined
    const changed = { ...message, ...fields }
    transcript.messages = transcript.messages.with(position, changed)
    transcript.changedMessageIds.add(messageId)
    return changed
  }

  remove(session: ManagedSession, messageIds: readonly string[]): void {
    const transcript: TranscriptFields = session
    const isRemoved = ({ id }: Readonly<SessionMessage>) => messageIds.includes(id)
    for (const { id } of transcript.messages.filter(isRemoved)) transcript.changedMessageIds.add(id)
    transcript.messages = transcript.messages.filter(message => !isRemoved(message))
    updateCounts(transcript)
  }

  setTokenUsage(session: ManagedSession, usage: TokenUsage): void {
    const transcript: TranscriptFields = session
    transcript.tokenUsage = usage
  }

  takeChangedIds({ changedMessageIds }: ManagedSession): string[] {
    const ids = [...changedMessageIds]
    changedMessageIds.clear()
    return ids
  }

  async appendLocalMessage(
    sessionId: string,
    fields: Pick<SessionMessage, 'role' | 'content' | 'badges'>,
  ): Promise<SessionMessage> {
    const session = this.services.registry.load(sessionId)
    if (!session) throw new Error(`Session ${sessionId} not found`)
    await this.ensureMessagesLoaded(session)
    const message = this.append(session, fields)
    this.services.persistence.persistSession(session)
    if (message.role === 'user') {
      this.services.publisher.send(session, { type: 'user_message', message, status: 'accepted' })
    }
    return message
  }
}

/** After a kill, the agent program still has what the user had read of the answer, and the model remembers it. */
async function findLastWords(
  { id, sdkSessionId }: ManagedSession,
  messages: readonly SessionMessage[],
): Promise<NewMessage | undefined> {
  if (!sdkSessionId) return undefined
  try {
    const kept = await readKeptAnswer(getDrellisClaudeConfigDir(), sdkSessionId)
    if (!kept || messages.some(({ turnId }) => turnId === kept.id)) return undefined
    return { role: 'assistant', content: kept.text, turnId: kept.id, isIntermediate: false, lane: 'response' }
  } catch (error) {
    sessionLog.warn(`The last words of session ${id} could not be read:`, error)
    return undefined
  }
}

/** Messages that wait for their turn stay at the end, so that each answer follows its question. */
function insertMessage(
  messages: readonly Readonly<SessionMessage>[],
  message: SessionMessage,
  beforeId?: string,
): SessionMessage[] {
  const before = beforeId === undefined ? -1 : messages.findLastIndex(({ id }) => id === beforeId)
  const end = message.isQueued ? messages.length : messages.findLastIndex(({ isQueued }) => !isQueued) + 1
  return messages.toSpliced(before < 0 ? end : before, 0, message)
}

/** What follows from the transcript as a whole. */
function updateCounts(transcript: TranscriptFields): void {
  const { messages } = transcript
  const firstUserMessage = messages.find(({ role }) => role === 'user')
  transcript.messageCount = messages.length
  transcript.lastFinalMessageId = getLastFinalAssistantMessageId(messages)
  transcript.preview = firstUserMessage && previewOf(firstUserMessage)
}

const previewOf = ({ content }: Pick<SessionMessage, 'content'>): string =>
  content.replace(/\s+/g, ' ').trim().slice(0, PREVIEW_LENGTH)
