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
}
