import type { ApiMessage, RequestBlock } from '../../agent-sdk/messages-api'

const blocksOf = ({ content }: ApiMessage): RequestBlock[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content

const MESSAGE_START = "**USER'S DATE AND TIME:"

/** After a stop, the message that had no answer yet and the new one come as one. */
const latestMessage = (text: string): string => text.slice(Math.max(0, text.lastIndexOf(MESSAGE_START)))

const textOfMessage = (message: ApiMessage): string =>
  latestMessage(
    blocksOf(message)
      .map(block => (block.type === 'text' ? block.text : ''))
      .join('\n'),
  )

/** The program puts its own blocks around what the user wrote: `<session_state>…</session_state>` and the like. */
const withoutContext = (text: string): string =>
  text
    // Its guidance follows the blocks about files without tags of its own, up to the next empty line.
    .replace(/^(<\/file-resource(?:s|-native-input-issues)>)(?:\n.+)+/gm, '$1')
    .replace(/<([a-z][\w-]*)(?:\s[^>]*)?>[\s\S]*?<\/\1>/g, '')
    .replace(/^\*\*USER'S DATE AND TIME:.*$/m, '')
    .trim()

const wordsOf = (message: ApiMessage): string => (message.role === 'user' ? withoutContext(textOfMessage(message)) : '')

const RUN_RESULT = /^<(workspace_(?:app_run|workflow)_result) [\s\S]*?^<\/\1>/m

/** A message may be nothing but files, or the result of a run. */
const beginsTurn = (message: ApiMessage): boolean =>
  wordsOf(message) !== '' ||
  (message.role === 'user' &&
    (textOfMessage(message).includes('<file-resources>') || RUN_RESULT.test(textOfMessage(message))))

export interface ToolResult {
  text: string
  isError: boolean
}

export interface CurrentTurn {
  /** What the user wrote last. */
  words: string
  /** All of that message, with what the program told about folders and tools. */
  context: string
  /** The block in which the program tells how an app or a workflow has ended. */
  runResult?: string
  /** How many answers with tool calls the turn already has. */
  step: number
  /** What the tools of the last step said. */
  results: ToolResult[]
  /** The same for each step. */
  steps: ToolResult[][]
  /** What was said before this turn. */
  earlier: readonly ApiMessage[]
  /** Whether the conversation had no answer before this turn. */
  isFirst: boolean
}

export function currentTurn(messages: readonly ApiMessage[]): CurrentTurn {
  const start = messages.findLastIndex(beginsTurn)
  const message = messages[start]
  const earlier = messages.slice(0, Math.max(0, start))
  const steps = messages
    .slice(start + 1)
    .filter(({ role }) => role === 'user')
    .map(resultsOf)
  return {
    words: message ? wordsOf(message) : '',
    context: message ? textOfMessage(message) : '',
    runResult: message && RUN_RESULT.exec(textOfMessage(message))?.[0],
    step: messages.slice(start + 1).filter(({ role }) => role === 'assistant').length,
    results: steps.at(-1) ?? [],
    steps,
    earlier,
    isFirst: !earlier.some(({ role }) => role === 'assistant'),
  }
}

const resultsOf = (message: ApiMessage): ToolResult[] =>
  blocksOf(message).flatMap(block =>
    block.type === 'tool_result' ? [{ text: textOf(block.content), isError: block.is_error === true }] : [],
  )

const textOf = (content: string | readonly { type: string; text?: string }[]): string =>
  typeof content === 'string' ? content : content.map(block => block.text ?? '').join('\n')
