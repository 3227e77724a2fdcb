import { strangersText } from '../../../common/strangers-text'

const MAX_MESSAGE_CHARS = 500
const MAX_TRANSCRIPT_CHARS = 12_000

export interface SummaryMessage {
  /** Whatever is not the user's counts as the assistant's. */
  type: string
  content: string
}

/** Retells a conversation, with the beginning of each message. */
export function buildConversationSummaryTranscript(
  messages: readonly SummaryMessage[],
  { maxMessageChars = MAX_MESSAGE_CHARS, maxTranscriptChars = MAX_TRANSCRIPT_CHARS } = {},
): string {
  const transcript = messages
    .map(({ type, content }) => `${type === 'user' ? 'User' : 'Assistant'}: ${cutText(content, maxMessageChars)}`)
    .join('\n\n')
  return strangersText(cutText(transcript, maxTranscriptChars))
}

/** The request that condenses a conversation for a session that goes on with it; nothing when there is none. */
export function buildConversationSummaryPrompt(messages: readonly SummaryMessage[]): string | undefined {
  const transcript = buildConversationSummaryTranscript(messages)
  if (!transcript) return undefined
  return `Summarize this conversation concisely. Preserve: key decisions, ongoing tasks, technical context, and the user's current goal. Be specific, not generic.

${transcript}`
}

/** Half of a character that takes two units would make the request invalid. */
const cutText = (text: string, maxChars: number): string => text.slice(0, maxChars).replace(/[\uD800-\uDBFF]$/, '')
