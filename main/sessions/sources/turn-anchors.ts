import { getSessionStateStore } from '../../config/sessions/session-state-store'

/** Where Claude's own conversation can be forked after an answer. */
export function getClaudeTurnAnchor(
  sessionId: string,
  messageId: string | undefined,
): { sdkSessionId: string; sdkMessageUuid: string } | undefined {
  if (!messageId) return undefined
  const anchor = getSessionStateStore().getProviderTurnAnchor(sessionId, messageId, 'claude-message-uuid')
  return anchor?.sdkSessionId ? { sdkSessionId: anchor.sdkSessionId, sdkMessageUuid: anchor.anchorId } : undefined
}

export function getProviderTurnAnchor(sessionId: string, messageId: string | undefined): string | undefined {
  if (!messageId) return undefined
  return getSessionStateStore().getProviderTurnAnchor(sessionId, messageId, 'provider-sidecar')?.anchorId
}

/** Tells Claude's message ids from the program's own, which have a hyphen. */
export const isClaudeMessageUuid = (turnId: string): boolean => /^msg_[A-Za-z0-9]+$/.test(turnId)
