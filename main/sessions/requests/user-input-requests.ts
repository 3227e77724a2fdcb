import type { UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

const USER_INPUT_REQUEST_TIMEOUT_MS = 10 * 60_000

interface PendingRequest {
  session: ManagedSession
  request: UserInputRequest
  timer: NodeJS.Timeout
  /** Lets the agent's tool go on. */
  resolve(response: UserInputResponse): void
}

/** Questions of running agents. Each one ends with an answer, or as cancelled after ten minutes at the latest. */
export class UserInputRequests {
  private readonly pending = new Map<string, PendingRequest>()

  constructor(
    private readonly registry: SessionRegistry,
    private readonly publisher: SessionEventPublisher,
  ) {}

  requestUserInput(sessionId: string, given: UserInputRequest): Promise<UserInputResponse> {
    const session = this.registry.get(sessionId)
    const { requestId } = given
    if (!session) return Promise.resolve({ requestId, cancelled: true, answers: [] })
    const request = { ...given, sessionId }
    this.settle(requestId, { cancelled: true })
    return new Promise(resolve => {
      const timer = setTimeout(() => this.settleAndTell(requestId, { cancelled: true }), USER_INPUT_REQUEST_TIMEOUT_MS)
      this.pending.set(requestId, { session, request, timer, resolve })
      this.publisher.send(session, { type: 'user_input_request', request })
    })
  }

  getPendingUserInputRequest(sessionId: string): UserInputRequest | null {
    const [newest] = this.pendingOf(sessionId)
      .map(({ request }) => request)
      .sort((a, b) => b.createdAt.localeCompare(a.createdAt))
    return newest ?? null
  }

  respondToUserInput(sessionId: string, requestId: string, response: UserInputResponse): boolean {
    if (this.pending.get(requestId)?.session.id !== sessionId) {
      sessionLog.warn(`Cannot respond to user input - no pending request ${requestId}`)
      return false
    }
    this.settleAndTell(requestId, response)
    return true
  }

  clearPendingUserInputRequestsForSession(sessionId: string, cancelled = true): void {
    for (const { request } of this.pendingOf(sessionId)) this.settleAndTell(request.requestId, { cancelled })
  }

  /** Answers every request as cancelled, without an event. */
  cancelAll(): void {
    for (const requestId of [...this.pending.keys()]) this.settle(requestId, { cancelled: true })
  }

  private pendingOf(sessionId: string): PendingRequest[] {
    return [...this.pending.values()].filter(({ session }) => session.id === sessionId)
  }

  private settleAndTell(requestId: string, response: Partial<UserInputResponse>): void {
    const session = this.settle(requestId, response)
    const { cancelled } = response
    if (session) this.publisher.send(session, { type: 'user_input_resolved', requestId, cancelled })
  }

  private settle(requestId: string, response: Partial<UserInputResponse>): ManagedSession | undefined {
    const entry = this.pending.get(requestId)
    if (!entry) return undefined
    clearTimeout(entry.timer)
    this.pending.delete(requestId)
    const answers = (!response.cancelled && response.answers) || []
    entry.resolve({ ...response, requestId, answers })
    return entry.session
  }
}
