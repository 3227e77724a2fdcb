export type MessageLane = 'thinking' | 'narration' | 'response' | 'tool' | 'interaction' | 'system'

/** The lane in which a stored message is shown that was saved without one; the user's own have none. */
export function deriveLegacyLane(message: { type: string; isIntermediate?: boolean }): MessageLane | undefined {
  switch (message.type) {
    case 'assistant':
      return message.isIntermediate ? 'narration' : 'response'
    case 'tool':
      return 'tool'
    case 'plan':
    case 'auth-request':
      return 'interaction'
    case 'error':
    case 'info':
    case 'warning':
    case 'status':
      return 'system'
    default:
      return undefined
  }
}
