import type {
  ApiMessage,
  ImageBlock,
  RequestBlock,
  ResponseBlock,
  TextBlock,
  ToolResultBlock,
  ToolUseBlock,
} from '../agent-sdk/messages-api'
import { legalToolName } from './tool-name'

export interface UserEntry {
  type: 'user'
  uuid: string
  content: RequestBlock[]
  /** What the application calls the user's messages that stand in it. */
  promptIds?: string[]
  /** Follows the results of tools, and is no message of its own. */
  isNote?: true
}

/** A model response, as received. */
interface AssistantEntry {
  type: 'assistant'
  id: string
  model: string
  content: ResponseBlock[]
  contextTokens: number
}

/** Text of a response that is still coming. The whole response takes the place of its pieces. */
export interface ResponsePiece {
  type: 'piece'
  id: string
  model: string
  text: string
  contextTokens: number
  /** Of a new attempt: what came before counts no more. */
  isFirst: boolean
}

/** The endpoint refuses something of an earlier entry, and would refuse every request that holds it. */
export interface Withdrawal {
  type: 'withdrawn'
  uuid: string
  /** The number of the block; without it the whole entry goes. */
  block?: number
  /** Of a tool's result the texts stay. */
  picturesOnly?: true
}

/** Stands for everything before it. */
interface SummaryEntry {
  type: 'summary'
  text: string
}

/** The endpoint has refused the conversation so far, and nobody knows for what. */
interface Refusal {
  type: 'refused'
}

/** A file as a tool has last read or written it. */
interface SeenFile {
  type: 'file'
  path: string
  state: string
  isWritten?: boolean
}

/** What a conversation is made of. */
type StandingEntry = UserEntry | AssistantEntry | SummaryEntry

/** One line of a stored conversation. */
export type SessionEntry = StandingEntry | ResponsePiece | Withdrawal | Refusal | SeenFile

interface Message extends ApiMessage {
  content: RequestBlock[]
}

const INTERRUPTED = 'The call was interrupted before it gave a result.'
const RESULT_LEFT_OUT =
  "The call was carried out, but its result is left out, because the model's endpoint does not take it."
const PICTURE_LEFT_OUT: TextBlock = { type: 'text', text: '[A picture is left out here.]' }
const SILENT_FAILURE = 'The call failed without a reason.'

export const entryId = (entry: UserEntry | AssistantEntry): string => (entry.type === 'user' ? entry.uuid : entry.id)

/** What counts of a conversation: its last summary and all after it, without what was withdrawn. Blocks keep their numbers. */
export function standingEntries(entries: readonly SessionEntry[]): StandingEntry[] {
  const summary = entries.findLastIndex(entry => entry.type === 'summary')
  const standing = new Map<string, StandingEntry>()
  for (const entry of entries.slice(Math.max(summary, 0))) {
    if (entry.type === 'refused' || entry.type === 'file') continue
    if (entry.type === 'piece') {
      const { id, model, text, contextTokens, isFirst } = entry
      const begun = isFirst ? undefined : standing.get(id)
      const content = [...(begun?.type === 'assistant' ? begun.content : []), { type: 'text' as const, text }]
      standing.set(id, { type: 'assistant', id, model, content: [joined(content)], contextTokens })
      continue
    }
    if (entry.type !== 'withdrawn') {
      standing.set(entry.type === 'summary' ? '' : entryId(entry), entry)
      continue
    }
    const { uuid, block: number, picturesOnly } = entry
    const target = standing.get(uuid)
    if (number === undefined) standing.delete(uuid)
    else if (target?.type === 'user') {
      const content = target.content.map((block, index) => (index === number ? leftOver(block, picturesOnly) : block))
      standing.set(uuid, { ...target, content })
    } else if (target?.type === 'assistant') {
      const content = target.content.map((block, index) => (index === number ? NOTHING : block))
      standing.set(uuid, { ...target, content })
    }
  }
  return [...standing.values()]
}

const joined = (content: readonly ResponseBlock[]): TextBlock => ({
  type: 'text',
  text: content.map(block => (block.type === 'text' ? block.text : '')).join(''),
})

const NOTHING: TextBlock = { type: 'text', text: '' }

/** A model that reads nothing of a call takes it for undone, and makes it again. */
function leftOver(block: RequestBlock, picturesOnly = false): RequestBlock {
  if (block.type === 'image') return PICTURE_LEFT_OUT
  if (block.type !== 'tool_result') return NOTHING
  if (!picturesOnly || typeof block.content === 'string') return { ...block, content: RESULT_LEFT_OUT }
  return { ...block, content: block.content.map(part => (part.type === 'image' ? PICTURE_LEFT_OUT : part)) }
}

/**
 * The conversation as the API accepts it: user and model take turns, every tool call is answered, no text is empty, and
 * reasoning is signed and leads to something. Where the model has the last word, it goes on from there.
 */
export function apiMessages(entries: readonly SessionEntry[], model: string): ApiMessage[] {
  const messages: Message[] = []
  for (const entry of standingEntries(entries)) {
    if (entry.type === 'summary') add(messages, 'user', [{ type: 'text', text: entry.text }])
    else if (entry.type === 'user') add(messages, 'user', entry.content.filter(isFilled).map(withFilledResult))
    else {
      // Reasoning is signed for the model that did it, and only its endpoint knows what it has sent besides.
      const isOwn = entry.model === model
      const blocks = entry.content.filter(block => (isCommon(block) ? isFilled(block) : isOwn && isSigned(block)))
      add(messages, 'assistant', blocks.map(withLegalName))
    }
  }
  return answerOpenCalls(withWholeResponses(messages))
}

/** What an endpoint has said before a pause, so that it goes on from there. */
export const pausedResponse = (content: ResponseBlock[], model: string): ApiMessage[] =>
  apiMessages([{ type: 'assistant', id: '', model, content, contextTokens: 0 }], model)

/** Endpoints call tools of their own, such as a search. Such a call without a result may only be the last word. */
function withWholeResponses(messages: readonly Message[]): Message[] {
  const whole: Message[] = []
  for (const [index, { role, content }] of messages.entries()) {
    const isLast = index === messages.length - 1
    const blocks = role === 'user' ? content : content.filter(block => isLast || !isOpenOwnCall(block, content))
    const end = role === 'user' ? blocks.length : blocks.findLastIndex(block => !isReasoning(block)) + 1
    add(whole, role, blocks.slice(0, end))
  }
  const last = whole.at(-1)
  const lastBlock = last?.role === 'assistant' && last.content.at(-1)
  if (lastBlock && lastBlock.type === 'text') {
    last.content = [...last.content.slice(0, -1), { ...lastBlock, text: lastBlock.text.trimEnd() }]
  }
  return whole
}

const isOpenOwnCall = (block: RequestBlock, response: readonly RequestBlock[]): boolean =>
  /._tool_use$/.test(block.type) &&
  'id' in block &&
  !response.some(other => 'tool_use_id' in other && other.tool_use_id === block.id)

export const isToolUse = (block: RequestBlock): block is ToolUseBlock => block.type === 'tool_use'
export const isToolResult = (block: RequestBlock): block is ToolResultBlock => block.type === 'tool_result'
const isCommon = ({ type }: RequestBlock): boolean => type === 'text' || type === 'tool_use'
const isReasoning = (block: RequestBlock): boolean => block.type === 'thinking' || block.type === 'redacted_thinking'
const isSigned = (block: RequestBlock): boolean => block.type !== 'thinking' || Boolean(block.signature)
const isFilled = (block: RequestBlock): boolean => block.type !== 'text' || Boolean(block.text?.trim())
const isPicture = (block: RequestBlock): block is ImageBlock => block.type === 'image'

export const holdsPicture = (block: RequestBlock): boolean =>
  isPicture(block) || (isToolResult(block) && Array.isArray(block.content) && block.content.some(isPicture))

/** Models make up names of tools. */
const withLegalName = (block: RequestBlock): RequestBlock =>
  isToolUse(block) ? { ...block, name: legalToolName(block.name) } : block

function withFilledResult(block: RequestBlock): RequestBlock {
  if (!isToolResult(block)) return block
  const content = typeof block.content === 'string' ? block.content : block.content.filter(isFilled)
  const isEmpty = (typeof content === 'string' ? content.trim() : content).length === 0
  return { ...block, content: isEmpty ? (block.is_error ? SILENT_FAILURE : '') : content }
}

function add(messages: Message[], role: ApiMessage['role'], blocks: RequestBlock[]): void {
  if (blocks.length === 0) return
  const last = messages.at(-1)
  if (last?.role === role) last.content.push(...blocks)
  else messages.push({ role, content: blocks })
}

/** Results are stored as they come. Here they get the order of their calls, and one without a call is dropped. */
function answerOpenCalls(messages: Message[]): Message[] {
  const last = messages.at(-1)
  const all = last?.content.some(isToolUse) ? [...messages, { role: 'user' as const, content: [] }] : messages
  return all.flatMap((message, index) => {
    if (message.role === 'assistant') return message
    const results = message.content.filter(isToolResult)
    const answers = (all[index - 1]?.content.filter(isToolUse) ?? []).map(
      ({ id }): ToolResultBlock =>
        results.find(result => result.tool_use_id === id) ?? {
          type: 'tool_result',
          tool_use_id: id,
          content: INTERRUPTED,
          is_error: true,
        },
    )
    const content = [...answers, ...message.content.filter(block => !isToolResult(block))]
    return content.length > 0 ? { ...message, content } : []
  })
}
