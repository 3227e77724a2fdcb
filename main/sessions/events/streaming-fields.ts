/** Written by `EventProcessor` alone. */
export interface StreamingFields {
  /** The text block that is being streamed, so far. */
  streamingText: string
  streamingTurnId?: string
}
