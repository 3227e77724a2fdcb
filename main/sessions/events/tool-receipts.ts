import type { ToolReceipt } from '../../../common/sessions/session-events'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { Service, SessionServices } from '../session-services'
import { findToolCall } from './tool-calls'

const TOOL_STATUS: Record<ToolReceipt['status'], SessionMessage['toolStatus']> = {
  running: 'executing',
  failed: 'error',
  completed: 'completed',
  cancelled: 'completed',
}

type Services = Pick<SessionServices, 'registry' | 'transcript' | 'persistence' | 'publisher' | 'clock'>

/** How work goes on that a tool call started and didn't wait for. */
export class ToolReceipts implements Service<'receipts'> {
  constructor(private readonly services: Services) {}

  publishToolReceipt(sessionId: string, receipt: ToolReceipt): void {
    const { registry, transcript, persistence, publisher, clock } = this.services
    const session = registry.get(sessionId)
    if (!session) return
    const { taskId, toolUseId, status, appCode, appName, summary } = receipt
    const call = toolUseId && findToolCall(session, toolUseId)
    if (call) {
      transcript.change(session, call.id, { toolStatus: TOOL_STATUS[status], ...(summary && { toolResult: summary }) })
      persistence.persistSession(session)
    }
    const timestamp = clock.monotonic()
    publisher.send(session, { type: 'tool_receipt', taskId, toolUseId, status, appCode, appName, summary, timestamp })
  }

  async reportUntoldResult(sessionId: string, content: string): Promise<void> {
    const { registry, transcript, persistence, publisher } = this.services
    if (persistence.isClosed()) throw new Error('The application is quitting')
    const session = registry.load(sessionId)
    if (!session) return
    await transcript.ensureMessagesLoaded(session)
    const { timestamp } = transcript.append(session, { role: 'error', content })
    // The pages would take it for the end of the running turn.
    if (!session.isProcessing) publisher.send(session, { type: 'error', error: content, timestamp })
    persistence.persistSession(session)
    await persistence.flushSession(sessionId)
  }
}
