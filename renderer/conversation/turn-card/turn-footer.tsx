/*
 * Passes the answer of a turn and the handlers of the card on to `ResponseActions`. The handlers
 * for popping out and branching are bound to the text and the message id here, so the actions need
 * neither to call them.
 */
import { formatConversationTimestamp } from '../model/timestamp'
import { ResponseActions } from './response-actions'
import type { TurnCardProps } from './turn-card-props'
import type { TurnResponse } from './types'

type TurnResponseFooterProps = Pick<
  TurnCardProps,
  | 'onPopOut'
  | 'onAcceptPlan'
  | 'onAcceptPlanWithCompact'
  | 'isLastResponse'
  | 'onBranch'
  | 'hasActiveFollowUpAnnotations'
> & { response: TurnResponse }

/** Stands once under a whole turn. */
export function TurnResponseFooter({
  response,
  onPopOut,
  onAcceptPlan,
  onAcceptPlanWithCompact,
  isLastResponse = false,
  onBranch,
  hasActiveFollowUpAnnotations,
}: TurnResponseFooterProps) {
  // Branching is offered only with a message id, since there is no other id to start from. While
  // the answer streams, popping out hands over the text as of the latest render.
  const { text, isStreaming, isPlan, messageId, timestamp } = response
  return (
    <ResponseActions
      text={text}
      isStreaming={isStreaming}
      isPlan={isPlan}
      time={formatConversationTimestamp(timestamp)}
      onPopOut={onPopOut && (() => onPopOut(text))}
      onAccept={onAcceptPlan}
      onAcceptWithCompact={onAcceptPlanWithCompact}
      isLastResponse={isLastResponse}
      onBranch={onBranch && messageId ? options => onBranch(messageId, options) : undefined}
      hasActiveFollowUpAnnotations={hasActiveFollowUpAnnotations}
    />
  )
}
