/** How a message leaves the page, told to whoever shows it. */
export interface Departure {
  /** The session manager repeats the message under this id. */
  messageId: string
  /** Aborted when the user calls the message back. It then never leaves, and a conversation made for it goes. */
  signal: AbortSignal
  /** A new conversation has been made for it. */
  onConversation: (sessionId: string) => void
  onFileCopied: () => void
}
