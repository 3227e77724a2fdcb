/*
 * Carries news about work that outlives its tool call into the session and to the pages. A receipt
 * updates the message of the call that started the work, if there is one, and is then sent on. A
 * final report is instead appended as a message of its own, and its promise resolves only after
 * the session has been flushed. For an unknown session both do nothing.
 */
import type { ToolReceipt } from '../../../common/sessions/session-events'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { Conversations } from '../registry/conversations'
import type { MessageClock } from '../registry/message-clock'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import type { Transcript } from '../registry/transcript'
import type { SessionEventPublisher } from './session-event-publisher'
import { findToolCall } from './tool-calls'

/**
 * A cancelled task ends its call as "completed", not as an error. The Record type demands an entry
 * for each status a receipt can have.
 */
const TOOL_STATUS: Record<ToolReceipt['status'], SessionMessage['toolStatus']> = {
  running: 'executing',
  failed: 'error',
  completed: 'completed',
  cancelled: 'completed',
}

/** How work goes on that a tool call started and didn't wait for. */
export class ToolReceipts {
  constructor(
    private readonly clock: MessageClock,
    private readonly registry: SessionRegistry,
    private readonly transcript: Transcript,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  publishToolReceipt(sessionId: string, receipt: ToolReceipt): void {
    const { registry, transcript, persistence, publisher, clock } = this
    const session = registry.get(sessionId)
    if (!session) return
    const { taskId, toolUseId, status, appCode, appName, summary } = receipt
    // Without an id or a matching message the transcript stays as it is, but the receipt is still
    // sent below.
    const call = toolUseId && findToolCall(session, toolUseId)
    if (call) {
      // An empty or missing summary adds no toolResult, so an earlier result survives a mere
      // change of status.
      transcript.change(session, call.id, { toolStatus: TOOL_STATUS[status], ...(summary && { toolResult: summary }) })
      persistence.persistSession(session)
    }
    const timestamp = clock.monotonic()
    publisher.send(session, { type: 'tool_receipt', taskId, toolUseId, status, appCode, appName, summary, timestamp })
  }

  /** Says in the agent's place how such work has ended. Fails when that can't be stored. */
  async reportUntoldResult(sessionId: string, content: string): Promise<void> {
    const { registry, transcript, conversations, persistence, publisher } = this
    // Checked before anything is appended, so that the caller gets an error instead of a message
    // that may never be stored.
    if (persistence.isClosed()) throw new Error('The application is quitting')
    const session = registry.load(sessionId)
    if (!session) return
    // The stored messages have to be there before the new one is appended behind them.
    await conversations.ensureMessagesLoaded(session)
    const { timestamp } = transcript.append(session, { role: 'error', content })
    // The pages would take it for the end of the running turn.
    if (!session.isProcessing) publisher.send(session, { type: 'error', error: content, timestamp })
    persistence.persistSession(session)
    // Awaited so that a failed flush rejects the promise and reaches the caller.
    await persistence.flushSession(sessionId)
  }
}
