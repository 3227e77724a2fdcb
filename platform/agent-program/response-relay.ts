import type { ApiStreamEvent, ResponseBlock } from '../agent-sdk/messages-api'
import { isToolUse } from './history'
import { installProviderRecorder } from './provider-recorder'
import type { Conversation, QueryScope } from './query-scope'
import { type ReceivedResponse, ResponseAssembly } from './response-assembly'

/** The tool through which a model gives an answer of a wanted form. Nobody outside sees it. */
export const ANSWER_TOOL = 'structured_answer'

/** So much of what a user has read can be lost with the computer's power. */
const PIECE_MS = 300

/**
 * Passes one response on while it comes. The application learns the whole response before its stop reason,
 * because the reason decides where it shows the text.
 */
export class ResponseRelay {
  private readonly showsStream: boolean
  private id: string | undefined
  /** The tool calls of the running attempt, by the number of their block. */
  private toolIds = new Map<number, string>()
  private ending: ApiStreamEvent[] = []
  private received = new ResponseAssembly()
  private unkept = ''
  private isFirstPiece = true
  private nextPiece: NodeJS.Timeout | undefined

  constructor(
    private readonly scope: QueryScope,
    private readonly conversation: Conversation,
    /** Otherwise a pause counts as the end. */
    private readonly mayPause = true,
  ) {
    const { includePartialMessages, outputFormat } = scope.options
    this.showsStream = Boolean(includePartialMessages) && !outputFormat && conversation.parentToolUseId === null
  }

  take(event: ApiStreamEvent): void {
    const { store, model } = this.conversation
    if (event.type === 'message_start') {
      // The response starts again, still as the same one.
      this.dropCalls()
      this.id ??= store.acceptId(event.message.id, 'msg_')
      this.ending = []
      this.received = new ResponseAssembly()
      this.dropPiece()
      // An empty first piece takes the earlier ones back.
      if (event.wasReasoning && !this.isFirstPiece) store.addPiece({ ...event.message, id: this.id }, model, '', true)
      this.isFirstPiece = true
      this.show({ ...event, message: { ...event.message, id: this.id } })
    } else if (event.type === 'content_block_start' && event.content_block.type === 'tool_use') {
      const id = store.acceptId(event.content_block.id, 'toolu_')
      this.toolIds.set(event.index, id)
      this.show({ ...event, content_block: { ...event.content_block, id } })
    } else if (event.type === 'message_delta') {
      this.ending.push({ ...event, delta: { ...event.delta, stop_reason: this.stopReasonOf(event.delta) } })
    } else if (event.type === 'message_stop') this.ending.push(event)
    else this.show(event)
    this.received.take(event)
    if (!this.showsStream || event.type !== 'content_block_delta' || event.delta.type !== 'text_delta') return
    this.unkept += event.delta.text
    this.nextPiece ??= setTimeout(() => this.keepPiece(), PIECE_MS)
  }

  private keepPiece(): void {
    const { store, model } = this.conversation
    const { unkept, isFirstPiece, id } = this
    this.dropPiece()
    if (!id) return
    store.addPiece({ ...this.received.response(), id }, model, unkept, isFirstPiece)
    this.isFirstPiece = false
  }

  private dropPiece(): void {
    clearTimeout(this.nextPiece)
    this.nextPiece = undefined
    this.unkept = ''
  }

  /** The response was stopped or broke off. What the user has read of it belongs to the conversation. */
  keepPart(): void {
    this.dropPiece()
    const response = this.received.response()
    const content = response.content.filter(block => block.type === 'text' && block.text.trim() !== '')
    this.received = new ResponseAssembly()
    if (this.id && content.length > 0) {
      this.conversation.store.addResponse({ ...response, id: this.id, content }, this.conversation.model)
    }
  }

  /** Answers the response as the conversation keeps it. */
  async finish(received: ReceivedResponse): Promise<ReceivedResponse> {
    this.dropPiece()
    const { store, model, parentToolUseId } = this.conversation
    const toolIds = [...this.toolIds].sort(([one], [other]) => one - other).map(([, id]) => id)
    const response: ReceivedResponse = {
      ...received,
      stop_reason: this.stopReasonOf(received),
      id: this.id ?? store.acceptId(received.id, 'msg_'),
      content: received.content.map(block =>
        isToolUse(block) ? { ...block, id: toolIds.shift() ?? block.id } : block,
      ),
    }
    store.addResponse(response, model)
    this.received = new ResponseAssembly()
    installProviderRecorder().recordToolNames(response.content)

    const isSubagent = parentToolUseId !== null
    const content = response.content.filter(block =>
      isToolUse(block) ? block.name !== ANSWER_TOOL : !isSubagent && isShown(block),
    )
    if (!isSubagent || content.length > 0) {
      await this.scope.parent.send({
        type: 'assistant',
        message: { id: response.id, content, usage: response.usage },
        parent_tool_use_id: parentToolUseId,
      })
    }
    for (const event of this.ending) this.show(event)
    return response
  }

  /** Calls that were shown and will never run need an end too. */
  dropCalls(): void {
    const content = [...this.toolIds.values()].map(id => ({
      type: 'tool_result' as const,
      tool_use_id: id,
      content: 'The connection to the model broke before this call was complete.',
      is_error: true,
    }))
    this.toolIds = new Map()
    if (!this.showsStream || content.length === 0) return
    this.scope.parent.send({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: null })
  }

  private stopReasonOf({ stop_reason }: Pick<ReceivedResponse, 'stop_reason'>): ReceivedResponse['stop_reason'] {
    return stop_reason === 'pause_turn' && !this.mayPause ? 'end_turn' : stop_reason
  }

  private show(event: ApiStreamEvent): void {
    if (this.showsStream) this.scope.parent.send({ type: 'stream_event', event, parent_tool_use_id: null })
  }
}

/** Endpoints may send blocks for themselves. */
const isShown = ({ type }: ResponseBlock): boolean => ['text', 'thinking', 'redacted_thinking'].includes(type)
