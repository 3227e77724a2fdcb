import type { SessionHeader } from '../../common/sessions/session-types'
import { getSessionStateStore } from '../config/sessions/session-state-store'
import { partnerCodeOf } from '../sessions/records/managed-session'

type Owned = Pick<SessionHeader, 'businessWorkspaceCode' | 'agentId'>

/**
 * Conversations stay on the machine when their account signs out. Pages reach only those whose partner stands in the
 * last list of the account that is signed in.
 */
export class AccountSessions {
  constructor(private readonly hasPartner: (wkpCode: string) => boolean) {}

  /** Fails for the conversation of another account, as for one that doesn't exist. */
  check(sessionId: string): void {
    const header = getSessionStateStore().loadSessionConfigById(sessionId)
    if (header && this.ownOf([header]).length === 0) throw new Error(`Session ${sessionId} not found`)
  }

  ownOf<Listed extends Owned>(sessions: Listed[]): Listed[] {
    // Thousands of sessions have a few partners.
    const answers = new Map<string, boolean>()
    const isListed = (code: string) => answers.get(code) ?? answers.set(code, this.hasPartner(code)).get(code) === true
    return sessions.filter(session => {
      const wkpCode = partnerCodeOf(session)
      return !wkpCode || isListed(wkpCode)
    })
  }
}
