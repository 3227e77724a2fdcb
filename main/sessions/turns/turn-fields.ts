import type { SendMessageOptions, StoredAttachment } from '../../../common/sessions/session-types'

/** A message that waits for the running turn to end. */
export interface QueuedMessage {
  message: string
  storedAttachments?: StoredAttachment[]
  options?: SendMessageOptions
  /** The user message in the transcript; internal messages have none. */
  messageId?: string
  optimisticMessageId?: string
}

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
  stopRequested?: boolean
  /** The next turn tells the model that its last answer was cut off. */
  wasInterrupted?: boolean
  messageQueue: QueuedMessage[]
  /** Given to the running turn; what the model never saw is queued again from here. */
  steeredMessages: QueuedMessage[]
  /** The id of the turn's first user message, kept when the turn goes on by itself. */
  currentClientTurnId?: string
  turnStartFinalMessageId?: string
  currentAllowSessionMetadataMutators?: boolean
  currentContentExecutionRunId?: string
  /** What the last started turn sent. */
  lastSentMessage?: string
  lastSentStoredAttachments?: StoredAttachment[]
  lastSentOptions?: SendMessageOptions
  authRetryAttempted?: boolean
  authRetryInProgress?: boolean
}
