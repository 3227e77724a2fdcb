import { cutText } from '../../../common/cut-text'
import type { TitleOptions } from '../backend/backend-types'

const SNIPPET_LENGTH = 500
const MAX_TITLE_LENGTH = 99
const MAX_TITLE_WORDS = 10

const STYLE = 'Use a short descriptive label. Use plain text only - no markdown.'
const EXAMPLES =
  'Examples: "Auto Title Generation", "Dark Mode Support", "Fix API Authentication", "Database Schema Design"'

/** Asks for the title of a conversation that begins with this message. */
export const buildTitlePrompt = (message: string, options: TitleOptions = {}): string =>
  [
    'What topic or area is the user exploring? Reply with ONLY a short descriptive title (2-5 words).',
    STYLE,
    languageInstruction(options.language),
    `${EXAMPLES}, "React Performance"`,
    '',
    `User: ${sliceAtWord(message, SNIPPET_LENGTH)}`,
    '',
    'Topic:',
  ].join('\n')

/** Asks for a new title of a conversation that has gone on. */
export const buildRegenerateTitlePrompt = (
  userMessages: readonly string[],
  lastReply: string,
  options: TitleOptions = {},
): string =>
  [
    'Based on these messages, what is this conversation about?',
    'Reply with ONLY a short descriptive title (2-5 words).',
    STYLE,
    'Ignore short acknowledgement messages (like "ok", "thanks", "do it") that don\'t carry topic information.',
    languageInstruction(options.language),
    EXAMPLES,
    '',
    ['', 'User message:', 'User messages (first, last):'][userMessages.length] || 'Selected user messages:',
    userMessages.map(message => sliceAtWord(message, SNIPPET_LENGTH)).join('\n\n'),
    '',
    'Latest assistant response:',
    sliceAtWord(lastReply, SNIPPET_LENGTH),
    '',
    'Topic:',
  ].join('\n')

/** Up to three messages from the whole course of a conversation. */
export function selectSpreadMessages(userMessages: readonly string[]): string[] {
  const lastWithContent = userMessages.findLastIndex(message => !isLowSignal(message))
  const messages = lastWithContent < 0 ? userMessages : userMessages.slice(0, lastWithContent + 1)
  if (messages.length <= 3) return [...messages]
  const chosen = [0, Math.floor((2 * messages.length) / 3), messages.length - 1]
  return messages.filter((_message, index) => chosen.includes(index))
}

/** The title in a model's answer, or null when the answer is no title. */
export function validateTitle(answer: string | null | undefined): string | null {
  let title = withoutPreambles((answer ?? '').trim())
  if (title.length > 1 && /^(["']).*\1$/s.test(title)) title = title.slice(1, -1)
  if (title.length > 3 && title.startsWith('**') && title.endsWith('**')) title = title.slice(2, -2)
  title = title.replace(/^[#*-]+\s+/, '').trim()
  const isTitle = title && title.length <= MAX_TITLE_LENGTH && title.split(/\s+/).length <= MAX_TITLE_WORDS
  return isTitle ? title : null
}

const PREAMBLE = /^(?:(?:title|topic)$|(?:sure|okay|ok|here's|here is)\b|the\s+(?:title|topic)\b)/i

/** Removes beginnings like "Sure! Here's a title:", however many there are. */
function withoutPreambles(text: string): string {
  const colon = text.indexOf(':')
  const isPreamble = colon > 0 && colon < 40 && PREAMBLE.test(text.slice(0, colon).trim())
  return isPreamble ? withoutPreambles(text.slice(colon + 1).trim()) : text
}

/** An acknowledgement like "ok, thanks" says nothing about the topic. */
function isLowSignal(message: string): boolean {
  const text = message.trim()
  return text.length <= 12 && text.split(/\s+/).length <= 2 && !text.includes('?')
}

function languageInstruction(language = ''): string {
  const name = language.trim().replace(/\s+/g, ' ')
  return /^[\p{L}\p{M}\s-]{1,40}$/u.test(name)
    ? `Reply in ${name}.`
    : "Reply in the same language as the user's messages."
}

function sliceAtWord(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  const lastBlank = text.lastIndexOf(' ', maxLength)
  return cutText(text, lastBlank > 0 ? lastBlank : maxLength)
}
