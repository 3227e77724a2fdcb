import type {
  ApiResponse,
  ApiStreamEvent,
  ApiUsage,
  BlockDelta,
  ResponseBlock,
  StopReason,
  ToolUseBlock,
} from '../../agent-sdk/messages-api'
import type { ScriptedRequest } from './scripted-request'

/** A text in the pieces it is streamed in. A promise between them holds the stream until it resolves. */
export type ScriptedText = string | (string | Promise<unknown>)[]

interface Timing {
  /** Takes this reply only for requests that pass; others get the next one that does. */
  when?: (request: ScriptedRequest) => boolean
  /** The reply waits for this promise. */
  after?: Promise<unknown>
  /** Milliseconds before the reply. */
  delay?: number
}

/** A model response, made of the given parts in this order. */
export interface ScriptedAnswer extends Timing {
  thinking?: ScriptedText
  /** Content blocks as they are, such as redacted thinking or results of the endpoint's own tools. */
  blocks?: { type: string; [field: string]: unknown }[]
  text?: ScriptedText
  /** The value that a request with a forced tool asks for; without such a tool it is the text. */
  json?: Record<string, unknown>
  tools?: (Pick<ToolUseBlock, 'name' | 'input'> & { id?: string })[]
  /** "tool_use" with tools, else "end_turn". */
  stopReason?: StopReason
  usage?: Partial<ApiUsage>
  /** Replaces the generated id. */
  id?: string
  /** Milliseconds between two pieces. */
  pace?: number
  /** The connection breaks after the last piece; with no parts at all, before the reply. */
  cut?: true
  /** The stream ends with this error after the last piece. */
  breakWith?: { type: string; message: string }
  /** The reply byte for byte, in place of all other parts: for endpoints that keep to no rule. */
  raw?: { body: string; type?: string; staysOpen?: true }
}

/** A reply that is no model response. */
export interface ScriptedFailure extends Timing {
  status: number
  /** The message of the error body; its type follows from the status. */
  error?: string
  errorType?: string
  /** Replaces the error body, such as a proxy's page. */
  html?: string
  headers?: Record<string, string>
}

/** A plain text is an answer with that text. */
export type ScriptedReply = string | ScriptedAnswer | ScriptedFailure

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
}

export const errorBody = ({ status, error, errorType }: ScriptedFailure) => ({
  type: 'error',
  error: { type: errorType ?? ERROR_TYPES[status] ?? 'api_error', message: error ?? `Scripted failure ${status}` },
})

/** One content block with the pieces it is streamed in. */
interface StreamedBlock {
  empty: ResponseBlock
  pieces: (BlockDelta | Promise<unknown>)[]
  whole(): ResponseBlock
}

const piecesOf = (text: ScriptedText): (string | Promise<unknown>)[] =>
  typeof text === 'string' ? (text.match(/\s*\S+\s*$|\s*\S+/g) ?? [text]) : text

const joined = (text: ScriptedText): string =>
  typeof text === 'string' ? text : text.filter(piece => typeof piece === 'string').join('')

const deltas = (text: ScriptedText, delta: (piece: string) => BlockDelta): (BlockDelta | Promise<unknown>)[] =>
  piecesOf(text).map(piece => (typeof piece === 'string' ? delta(piece) : piece))

let lastId = 0
const newId = (prefix: string): string =>
  `${prefix}${Date.now().toString(36)}${(++lastId).toString(36).padStart(6, '0')}`

function blocksOf(answer: ScriptedAnswer, request: ScriptedRequest): StreamedBlock[] {
  const blocks: StreamedBlock[] = []
  const { thinking, tools = [] } = answer
  let { text } = answer
  const calls = [...tools]
  if (answer.json) {
    const forced = request.forcedTool
    if (forced) calls.push({ name: forced, input: answer.json })
    else text = JSON.stringify(answer.json)
  }
  if (thinking !== undefined) {
    const signature = 'scripted'
    blocks.push({
      empty: { type: 'thinking', thinking: '', signature: '' },
      pieces: [
        ...deltas(thinking, piece => ({ type: 'thinking_delta', thinking: piece })),
        { type: 'signature_delta', signature },
      ],
      whole: () => ({ type: 'thinking', thinking: joined(thinking), signature }),
    })
  }
  for (const block of answer.blocks ?? []) {
    // Scripts may send blocks that the program has no type for.
    const whole = block as unknown as ResponseBlock
    blocks.push({ empty: whole, pieces: [], whole: () => whole })
  }
  if (text !== undefined) {
    const given = text
    blocks.push({
      empty: { type: 'text', text: '' },
      pieces: deltas(given, piece => ({ type: 'text_delta', text: piece })),
      whole: () => ({ type: 'text', text: joined(given) }),
    })
  }
  for (const { name, input, id = newId('toolu_') } of calls) {
    const json = JSON.stringify(input)
    const middle = Math.ceil(json.length / 2)
    blocks.push({
      empty: { type: 'tool_use', id, name, input: {} },
      pieces: [json.slice(0, middle), json.slice(middle)].map(part => ({
        type: 'input_json_delta',
        partial_json: part,
      })),
      whole: () => ({ type: 'tool_use', id, name, input }),
    })
  }
  return blocks
}

export interface ComposedAnswer {
  response: ApiResponse
  /** The events of the stream; promises hold it. */
  events: (ApiStreamEvent | Promise<unknown>)[]
}

export function composeAnswer(answer: ScriptedAnswer, request: ScriptedRequest): ComposedAnswer {
  const blocks = blocksOf(answer, request)
  const content = blocks.map(block => block.whole())
  const stopReason = answer.stopReason ?? (content.some(block => block.type === 'tool_use') ? 'tool_use' : 'end_turn')
  const usage: ApiUsage = {
    input_tokens: 10,
    output_tokens: 5,
    cache_read_input_tokens: 0,
    cache_creation_input_tokens: 0,
    ...answer.usage,
  }
  const response: ApiResponse = {
    id: answer.id ?? newId('msg_'),
    type: 'message',
    role: 'assistant',
    model: request.body.model,
    content,
    stop_reason: stopReason,
    stop_sequence: null,
    usage,
  }
  const events: ComposedAnswer['events'] = [
    {
      type: 'message_start',
      message: { ...response, content: [], stop_reason: null, usage: { ...usage, output_tokens: 1 } },
    },
  ]
  for (const [index, block] of blocks.entries()) {
    events.push({ type: 'content_block_start', index, content_block: block.empty })
    for (const piece of block.pieces) {
      events.push(piece instanceof Promise ? piece : { type: 'content_block_delta', index, delta: piece })
    }
    // A broken stream breaks inside its last block.
    if ((answer.cut || answer.breakWith) && index === blocks.length - 1) break
    events.push({ type: 'content_block_stop', index })
  }
  if (answer.breakWith) events.push({ type: 'error', error: answer.breakWith })
  if (!answer.cut && !answer.breakWith) {
    events.push(
      {
        type: 'message_delta',
        delta: { stop_reason: stopReason, stop_sequence: null },
        usage: { output_tokens: usage.output_tokens },
      },
      { type: 'message_stop' },
    )
  }
  return { response, events }
}
