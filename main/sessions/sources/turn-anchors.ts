import { getSessionStateStore, type MessageProviderAnchor } from '../../config/sessions/session-state-store'
import type { ManagedSession } from '../records/managed-session'

/** The places in the agent's own conversation at which it can be forked after this answer. */
export function providerAnchors(
  { sdkSessionId }: ManagedSession,
  messageId: string,
  { turnId, sdkTurnAnchor }: { turnId?: string; sdkTurnAnchor?: string },
): MessageProviderAnchor[] {
  const anchors: MessageProviderAnchor[] = []
  if (turnId && sdkSessionId && isClaudeMessageUuid(turnId)) {
    anchors.push({ messageId, providerKind: 'claude-message-uuid', anchor: { anchorId: turnId, sdkSessionId } })
  }
  if (sdkTurnAnchor) {
    anchors.push({ messageId, providerKind: 'provider-sidecar', anchor: { anchorId: sdkTurnAnchor } })
  }
  return anchors
}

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
