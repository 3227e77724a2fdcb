import type { AuthRequest } from '../../../common/sessions/session-requests'

/** Written by `AuthRequests` alone. */
export interface AuthFields {
  /** The sign-in that the conversation waits for. */
  pendingAuthRequest?: AuthRequest
  pendingAuthRequestId?: string
}
