/** Written by `EventProcessor` and its functions alone. */
export interface StreamingFields {
  /** The text block that is being streamed, so far. */
  streamingText: string
  streamingTurnId?: string
  /** The reasoning that is being streamed, so far. */
  streamingThinking?: { text: string; turnId?: string }
  /** The last message when the text began. */
  streamedAfterId?: string
  /** The message that holds what a stop left of an answer. The whole answer takes its place if it still comes. */
  keptMessageId?: string
}
