import { NOTICES } from '../../../common/sessions/notices'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { MessageClock } from '../registry/message-clock'
import { sessionLog } from '../session-platform'
import type { TurnState } from './turn-state'

/** Sends a turn's message once more, when something was missing that is there now. */
export class TurnRetries {
  constructor(
    private readonly turnState: TurnState,
    private readonly publisher: SessionEventPublisher,
    private readonly clock: MessageClock,
  ) {}

  /** True when the turn's message will be sent again with a fresh sign-in. */
  attemptAuthRetry(session: ManagedSession, errorCode?: string): boolean {
    const { turnState, publisher, clock } = this
    if (!session.lastSent || session.lastSent.authRetry || session.stopRequested) return false
    sessionLog.info(`Auth error detected, attempting token refresh and retry for session ${session.id}`)
    turnState.retry(session, { authRetry: { errorCode } })
    publisher.send(session, { type: 'info', message: NOTICES.refreshingSignIn, timestamp: clock.monotonic() })
    return true
  }

  /** Sends the turn's message again, now that the source's tools are there. Once for each message. */
  retryAfterActivation(session: ManagedSession): void {
    const { lastSent, stopRequested } = session
    if (lastSent && !lastSent.activationRetry && !stopRequested) {
      this.turnState.retry(session, { activationRetry: true })
    }
  }
}
