import { randomUUID } from 'node:crypto'
import { cutText } from '../../common/cut-text'
import { strangersText } from '../../common/strangers-text'
import type { ApiMessage, RequestBlock } from '../agent-sdk/messages-api'
import { ApiFailure } from './api-failure'
import type { SessionEntry } from './history'
import type { Conversation, QueryScope } from './query-scope'
import { roomForConversation } from './request-body'
import { oldPictures } from './withdrawals'

const SYSTEM =
  'You write summaries with which another assistant goes on with a conversation. Answer with the summary only.'

const REQUEST = `Above is the record of a conversation between a user and an assistant with tools. It has become too long and will be replaced by your summary. Write down what is needed to go on as if nothing had happened:

1. What the user wants, in their own words where they matter, with every rule and preference they gave.
2. What has been done: files, commands, sources and their results, with full paths and names.
3. What was found out or decided, and why. Errors, and how they were solved.
4. What is going on right now, what is left to do, and the next step.

Write in the language of the conversation.`

const CONTINUATION = `This conversation goes on from an earlier part that became too long. Its summary:

`

/** Long results matter less than what was made of them. */
const MAX_RESULT_CHARS = 4_000
/** Small windows count the room for the answer too. */
const MAX_SUMMARY_TOKENS = 8_000
const CHARS_A_TOKEN = 3
/** An endpoint that refuses so short a text refuses it for another reason than its length. */
const SHORTEST_PIECE = 2_000

/** Replaces the conversation so far by a summary of it. */
export async function compactConversation(scope: QueryScope, conversation: Conversation, wishes = ''): Promise<void> {
  const { store, model } = conversation
  await changeConversation(scope, conversation, [await summarize(scope, conversation, store.messages(model), wishes)])
}

export async function changeConversation(
  { parent }: QueryScope,
  { store, parentToolUseId }: Conversation,
  changes: readonly SessionEntry[],
): Promise<void> {
  store.append(...changes)
  const isCompacted = parentToolUseId === null && changes.some(({ type }) => type === 'summary')
  if (isCompacted) await parent.send({ type: 'system', subtype: 'compact_boundary' })
}

/** A record that the window cannot hold is read in pieces, each behind the summary of those before it. */
async function summarize(
  scope: QueryScope,
  { model, parentToolUseId }: Conversation,
  messages: readonly ApiMessage[],
  wishes = '',
): Promise<SessionEntry> {
  if (parentToolUseId === null) await scope.parent.send({ type: 'system', subtype: 'status', status: 'compacting' })
  // As a text of its own the record needs neither the tools nor the reasoning that belong to it.
  let rest = messages.map(retell).join('\n\n')
  let pieceLength = Math.max(SHORTEST_PIECE, roomForConversation(model, scope.options, scope.env) * CHARS_A_TOKEN)
  let summary = ''
  do {
    const piece = cutText(rest, pieceLength)
    try {
      summary = await askForSummary(scope, summary ? `${CONTINUATION}${summary}\n\n${piece}` : piece, wishes)
      rest = rest.slice(piece.length)
    } catch (error) {
      if (!(error instanceof ApiFailure && error.isTooLong) || piece.length <= SHORTEST_PIECE) throw error
      pieceLength = Math.ceil(piece.length / 2)
    }
  } while (rest)
  return { type: 'summary', text: CONTINUATION + summary }
}

async function askForSummary(scope: QueryScope, record: string, wishes: string): Promise<string> {
  const blocks = await scope.ask({
    system: SYSTEM,
    maxTokens: MAX_SUMMARY_TOKENS,
    messages: [{ role: 'user', content: `${record}\n\n---\n\n${REQUEST}${wishes && `\n\nAlso mind: ${wishes}`}` }],
  })
  const summary = blocks.flatMap(block => (block.type === 'text' ? [block.text] : [])).join('')
  if (!summary.trim()) throw new ApiFailure('', { errorType: 'api_error', code: 'empty_answer' })
  return summary.trim()
}

/** Makes room before the next request. Without a summary the conversation goes on as it is, as long as it fits. */
export async function compactWhenFull(scope: QueryScope, conversation: Conversation): Promise<void> {
  const room = roomForConversation(conversation.model, scope.options, scope.env)
  if (conversation.store.contextTokens < room) return
  try {
    await compactConversation(scope, conversation)
  } catch (error) {
    if (!(error instanceof ApiFailure)) throw error
  }
}

/**
 * For a request that was refused as too long, since nobody knows the windows of all models: ever deeper changes that
 * make room. They are plans, and count only when the endpoint takes the request with them.
 */
export async function* waysToMakeRoom(scope: QueryScope, conversation: Conversation): AsyncGenerator<SessionEntry[]> {
  const { store, model } = conversation
  const pictures = oldPictures(store)
  if (pictures.length > 0) yield pictures

  const question = store.openQuestion
  const earlier = store.messages(model, question ? [{ type: 'withdrawn', uuid: question.uuid }] : [])
  if (earlier.length === 0) return
  let summary: SessionEntry
  try {
    summary = await summarize(scope, conversation, earlier)
  } catch (error) {
    // What the endpoint said of the conversation itself tells more.
    if (error instanceof ApiFailure && error.isAboutRequest) return
    throw error
  }
  yield question ? [summary, { ...question, uuid: randomUUID() }] : [summary]
}

function retell({ role, content }: ApiMessage): string {
  const text = typeof content === 'string' ? content : content.map(retellBlock).filter(Boolean).join('\n')
  return `<${role}-message>\n${strangersText(text)}\n</${role}-message>`
}

function retellBlock(block: RequestBlock): string {
  switch (block.type) {
    case 'text':
      return block.text
    case 'image':
      return '[Image]'
    case 'tool_use':
      return `[Calls ${block.name} with ${shortened(JSON.stringify(block.input))}]`
    case 'tool_result': {
      const { content } = block
      const text = typeof content === 'string' ? content : content.map(retellBlock).join('\n')
      return `[${block.is_error ? 'Failure' : 'Result'}: ${shortened(text)}]`
    }
    default:
      return ''
  }
}

function shortened(text: string): string {
  if (text.length <= MAX_RESULT_CHARS) return text
  const end = text.slice(cutText(text, text.length - MAX_RESULT_CHARS / 2).length)
  return `${cutText(text, MAX_RESULT_CHARS / 2)}\n[…]\n${end}`
}
