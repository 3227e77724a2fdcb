/*
 * Turns an endpoint's events into a stream with block numbers of its own. Events come in through
 * `take`, which hands them to the private methods, and go out through the `emit` callback. Text
 * takes a detour through `ThinkTags`, which splits it into text and reasoning and gives the rest
 * at its end. An open text is therefore ended before another block starts and before the response
 * stops. Stop reason and counts are gathered on the way and sent by `stop`. The caller calls `end`
 * when its source has run dry.
 */
import { isRecord } from '../../common/is-record'
import type {
  ApiResponse,
  ApiStreamEvent,
  ApiUsage,
  BlockDelta,
  ResponseBlock,
  StopReason,
} from '../agent-sdk/messages-api'
import { type TextPart, ThinkTags } from './think-tags'

type Fields = Record<string, unknown>

interface OpenBlock {
  index: number
  block: ResponseBlock
}

/**
 * Anything but an object reads as having no fields, so the methods can take malformed events apart
 * without an error.
 */
const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/**
 * The kind of block that each delta needs. `passDelta` opens a new one if the endpoint's number
 * holds another kind.
 */
const BLOCK_OF_DELTA = {
  text_delta: 'text',
  thinking_delta: 'thinking',
  signature_delta: 'thinking',
  input_json_delta: 'tool_use',
} as const

/**
 * Makes of what a compatible endpoint sends the stream of the Messages API: blocks that are whole and numbered in order,
 * one stop reason that fits the content, one stop. Text holds no reasoning. A second start means that what came before
 * counts no more. Nothing after it has to doubt an event.
 */
export class StreamNormalizer {
  /**
   * Set by `stop`. From then on `take` ignores what comes, so a repeated `message_stop` has no
   * effect.
   */
  isStopped = false
  private message: ApiResponse | undefined
  /**
   * The number that the next block gets. It counts apart from the endpoint's numbers and goes back
   * to 0 in `startOver`.
   */
  private blockCount = 0
  private hasCalls = false
  /** By the endpoint's number, which it may use again or leave out. */
  private readonly blocks = new Map<unknown, OpenBlock>()
  /** The text that is being written, with the endpoint's number of its block. */
  private writing: { number: unknown; tags: ThinkTags } | undefined
  /**
   * Empty until the endpoint names a reason. `end` tells by this whether the response was
   * complete.
   */
  private stopReason = ''
  private stopSequence: string | null = null
  private usage: Partial<ApiUsage> = {}

  constructor(private readonly emit: (event: ApiStreamEvent) => void) {}

  take(event: Fields): void {
    if (this.isStopped) return
    switch (event.type) {
      case 'message':
        this.takeWhole(event)
        break
      case 'message_start':
        this.start(fieldsOf(event.message))
        break
      case 'content_block_start':
        this.startBlock(event.index, fieldsOf(event.content_block))
        break
      case 'content_block_delta':
        this.extendBlock(event.index, fieldsOf(event.delta))
        break
      case 'content_block_stop': {
        // What `ThinkTags` still holds must go out before the block's stop.
        if (this.writing?.number === event.index) this.endText()
        const open = this.blocks.get(event.index)
        if (open) this.emit({ type: 'content_block_stop', index: open.index })
        break
      }
      case 'message_delta':
        this.noteEnd(fieldsOf(event.delta), event.usage)
        break
      case 'message_stop':
        this.stop()
    }
  }

  /** Nothing more comes. A response without a stop and without a stop reason has broken off. */
  end(): void {
    if (this.stopReason && !this.isStopped) this.stop()
  }

  /**
   * Plays an answer that came in one piece as if it had been streamed, with the positions in
   * `content` as the endpoint's numbers. Content that is no list is taken as one text.
   */
  private takeWhole(message: Fields): void {
    this.start(message)
    const blocks = Array.isArray(message.content) ? message.content : [{ type: 'text', text: message.content }]
    for (const [index, block] of blocks.entries()) {
      this.startBlock(index, fieldsOf(block))
      this.take({ type: 'content_block_stop', index })
    }
    this.noteEnd(message, message.usage)
    this.stop()
  }

  private start({ id, model, usage }: Fields = {}): void {
    // The first start wins. Thus `openBlock` and `stop` can call this without knowing whether the
    // endpoint has sent a start.
    if (this.message) return
    this.message = {
      id: textOf(id),
      type: 'message',
      role: 'assistant',
      model: textOf(model),
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: { input_tokens: 0, output_tokens: 0, ...countsOf(usage) },
    }
    this.emit({ type: 'message_start', message: this.message })
  }

  /**
   * Called when `ThinkTags` reports that the text starts over. The same message is sent again,
   * marked with `wasReasoning`, and the next block is number 0 once more.
   */
  private startOver(): void {
    this.blocks.clear()
    this.blockCount = 0
    if (this.message) this.emit({ type: 'message_start', message: this.message, wasReasoning: true })
  }

  private startBlock(number: unknown, given: Fields): void {
    if (typeof given.type !== 'string') return
    // With an id, a start is a repetition if the id is the same; without one, if the name is
    // missing too. After a call with id `a`, a start with id `a` or with neither field is dropped,
    // while id `b`, or a name without an id, opens a new block under the same number.
    const known = this.blocks.get(number)?.block
    // Some endpoints repeat the start of a call before each piece of it.
    if (given.type === 'tool_use' && known?.type === 'tool_use' && (given.id ? given.id === known.id : !given.name))
      return
    this.endText()
    // A text begins with its first words.
    if (given.type === 'text') {
      // Forgetting the old block makes `passDelta` open a new one, even if this number held a text
      // before.
      this.blocks.delete(number)
      this.extendBlock(number, { type: 'text_delta', text: given.text })
    } else this.openBlock(number, given)
  }

  private openBlock(number: unknown, given: Fields): void {
    this.start()
    // Endpoint numbers 5 and 9 become 0 and 1 here.
    const open = { index: this.blockCount++, block: emptyBlock(given) }
    this.blocks.set(number, open)
    this.hasCalls ||= given.type === 'tool_use'
    this.emit({ type: 'content_block_start', index: open.index, content_block: open.block })
    // Arguments given as a string are lost in `emptyBlock`, which keeps objects only, so they
    // follow as a delta. A bare `{}` is left out: pieces that come later would be appended to it
    // and spoil the JSON.
    const { input } = given
    if (textOf(input) && input !== '{}') this.extendBlock(number, { type: 'input_json_delta', partial_json: input })
  }

  private extendBlock(number: unknown, given: Fields): void {
    const delta = deltaOf(given)
    if (delta?.type === 'text_delta') this.write(number, delta.text)
    else if (delta) this.passDelta(number, delta)
  }

  private write(number: unknown, text: string): void {
    if (this.writing?.number !== number) this.endText()
    // Counted after `endText`, because the rest of an earlier text may itself open a block.
    // `ThinkTags` learns whether this text is the first thing in the message.
    this.writing ??= { number, tags: new ThinkTags(this.blockCount === 0) }
    this.passText(number, this.writing.tags.take(text))
  }

  private endText(): void {
    const { writing } = this
    this.writing = undefined
    if (writing) this.passText(writing.number, writing.tags.end())
  }

  private passText(number: unknown, parts: readonly TextPart[]): void {
    for (const { type, text, startsOver } of parts) {
      if (startsOver) this.startOver()
      this.passDelta(
        number,
        type === 'text' ? { type: 'text_delta', text } : { type: 'thinking_delta', thinking: text },
      )
    }
  }

  /**
   * Opens the block if the endpoint has not done so or changes the kind under one number. A
   * `thinking_delta` and then a `text_delta`, both with number 0, land in blocks 0 and 1.
   */
  private passDelta(number: unknown, delta: BlockDelta): void {
    const type = BLOCK_OF_DELTA[delta.type]
    // Arguments cannot begin a call: they don't name its tool.
    if (type !== 'tool_use' && this.blocks.get(number)?.block.type !== type) this.openBlock(number, { type })
    // Arguments under an unknown number go to the last block in the map; if there is none, they
    // are dropped.
    const open = this.blocks.get(number) ?? [...this.blocks.values()].at(-1)
    if (open) this.emit({ type: 'content_block_delta', index: open.index, delta })
  }

  /**
   * Later values replace earlier ones, but an empty reason erases nothing. Counts from several
   * events add up to one record: `input_tokens` from one and `output_tokens` from the next are
   * both kept.
   */
  private noteEnd({ stop_reason, stop_sequence }: Fields, usage: unknown): void {
    this.stopReason = textOf(stop_reason) || this.stopReason
    this.stopSequence = textOf(stop_sequence) || this.stopSequence
    this.usage = { ...this.usage, ...countsOf(usage) }
  }

  /**
   * Even an empty response gets its `message_start` here, and the last held text goes out before
   * the closing events.
   */
  private stop(): void {
    this.start()
    this.endText()
    this.isStopped = true
    // What was cut short stays so, even with calls: `length` gives `max_tokens`. Otherwise the
    // content decides: `stop` with a call becomes `tool_use`, and `tool_use` without any call
    // becomes `end_turn`.
    const stop_reason = CUT_SHORT.get(this.stopReason) ?? (this.hasCalls ? 'tool_use' : this.plainEnd())
    this.emit({ type: 'message_delta', delta: { stop_reason, stop_sequence: this.stopSequence }, usage: this.usage })
    this.emit({ type: 'message_stop' })
  }

  private plainEnd(): StopReason {
    return this.stopReason === 'stop_sequence' ? 'stop_sequence' : 'end_turn'
  }
}

/** Gateways pass on the words of other APIs. */
const CUT_SHORT = new Map<string, StopReason>([
  ['max_tokens', 'max_tokens'],
  ['length', 'max_tokens'],
  ['refusal', 'refusal'],
  ['content_filter', 'refusal'],
  ['model_context_window_exceeded', 'model_context_window_exceeded'],
  ['pause_turn', 'pause_turn'],
])

function emptyBlock(given: Fields): ResponseBlock {
  switch (given.type) {
    case 'text':
      return { type: 'text', text: '' }
    case 'thinking':
      return { type: 'thinking', thinking: textOf(given.thinking), signature: textOf(given.signature) }
    case 'tool_use':
      return { type: 'tool_use', id: textOf(given.id), name: textOf(given.name), input: fieldsOf(given.input) }
    default:
      // Blocks of the endpoint's own, such as the results of its search, go back to it as they came.
      return given as unknown as ResponseBlock
  }
}

/**
 * Fields of a wrong type become an empty string, and arguments sent as an object become JSON text.
 * For an unknown kind there is no delta, and `extendBlock` drops it.
 */
function deltaOf({ type, text, thinking, signature, partial_json }: Fields): BlockDelta | undefined {
  switch (type) {
    case 'text_delta':
      return { type, text: textOf(text) }
    case 'thinking_delta':
      return { type, thinking: textOf(thinking) }
    case 'signature_delta':
      return { type, signature: textOf(signature) }
    case 'input_json_delta':
      return { type, partial_json: isRecord(partial_json) ? JSON.stringify(partial_json) : textOf(partial_json) }
    default:
      return undefined
  }
}

/**
 * A count of `null` is left out, so that it can't overwrite the 0 set in `start` or a number noted
 * before.
 */
const countsOf = (usage: unknown): Partial<ApiUsage> =>
  Object.fromEntries(Object.entries(fieldsOf(usage)).filter(([, count]) => typeof count === 'number'))
