import type { SendMessageOptions, StoredAttachment } from '../../../common/sessions/session-types'

/** A message that waits for the running turn to end. */
export interface QueuedMessage {
  message: string
  storedAttachments?: StoredAttachment[]
  options?: SendMessageOptions
  /** The user message in the transcript; internal messages have none. */
  messageId?: string
  /** Goes out again with a fresh sign-in, after a failure with this code. */
  authRetry?: { errorCode?: string }
  /** Goes out again because a source was switched on for it. */
  activationRetry?: true
  /** For a sender who waits for the answer. */
  onTurnEnd?: () => void
}

/**
 * From "idle" over "preparing" (until the agent has the message), "running" and "ending" back to "idle", or from
 * "ending" straight to "preparing" with the next message.
 */
export type TurnPhase = 'idle' | 'preparing' | 'running' | 'ending'

/** Names one turn. Whoever ends a turn gives it, so that a late ending can't hit the next one. */
export interface Turn {
  readonly sessionId: string
  readonly generation: number
}

/** Written by `TurnState` alone. */
export interface TurnFields {
  turnPhase: TurnPhase
  /** The pages show the session as working. Set later than the turn's claim, and cleared by a hand-off. */
  isProcessing: boolean
  /** Counts the turns. */
  processingGeneration: number
  /** The user doesn't want this turn any more. */
  stopRequested?: boolean
  /** The agent was told to drop this turn's answer, by the user's stop or for a new message. */
  isCutOff?: boolean
  /** The next turn tells the model that its last answer was cut off. */
  wasInterrupted?: boolean
  messageQueue: QueuedMessage[]
  /** The turn's own message, until the model's conversation holds it. */
  undeliveredMessage?: QueuedMessage
  /** Given to the running turn, and not yet in the model's conversation. What is left at its end is queued again. */
  steeredMessages: QueuedMessage[]
  /** The partner's role says before each turn which sources the session has. */
  hasSourcesOfRole?: boolean
  /** The id of the turn's first user message, kept when the turn goes on by itself. */
  currentClientTurnId?: string
  turnStartFinalMessageId?: string
  currentAllowSessionMetadataMutators?: boolean
  currentContentExecutionRunId?: string
  /** What the last started turn sent. */
  lastSent?: QueuedMessage
  /** The rest of the stream belongs to a failed sign-in. */
  authRetryInProgress?: boolean
}
