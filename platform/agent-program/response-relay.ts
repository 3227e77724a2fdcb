import type { ApiStreamEvent, ResponseBlock } from '../agent-sdk/messages-api'
import type { AssistantErrorCode } from '../agent-sdk/types'
import { isToolUse } from './history'
import { installProviderRecorder } from './provider-recorder'
import type { Conversation, QueryScope } from './query-scope'
import { type ReceivedResponse, ResponseAssembly } from './response-assembly'

/** The tool through which a model gives an answer of a wanted form. Nobody outside sees it. */
export const ANSWER_TOOL = 'structured_answer'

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

  constructor(
    private readonly scope: QueryScope,
    private readonly conversation: Conversation,
  ) {
    const { includePartialMessages, outputFormat } = scope.options
    this.showsStream = Boolean(includePartialMessages) && !outputFormat && conversation.parentToolUseId === null
  }

  take(event: ApiStreamEvent): void {
    const { store } = this.conversation
    if (event.type === 'message_start') {
      // After a broken connection the response starts again, still as the same one.
      this.dropCalls()
      this.id ??= store.acceptId(event.message.id, 'msg_')
      this.ending = []
      this.received = new ResponseAssembly()
      this.show({ ...event, message: { ...event.message, id: this.id } })
    } else if (event.type === 'content_block_start' && event.content_block.type === 'tool_use') {
      const id = store.acceptId(event.content_block.id, 'toolu_')
      this.toolIds.set(event.index, id)
      this.show({ ...event, content_block: { ...event.content_block, id } })
    } else if (event.type === 'message_delta' || event.type === 'message_stop') this.ending.push(event)
    else this.show(event)
    this.received.take(event)
  }

  /** The response was stopped or broke off. What the user has read of it belongs to the conversation. */
  keepPart(): void {
    const response = this.received.response()
    const content = response.content.filter(block => block.type === 'text' && block.text.trim() !== '')
    this.received = new ResponseAssembly()
    if (this.id && content.length > 0) {
      this.conversation.store.addResponse({ ...response, id: this.id, content }, this.conversation.model)
    }
  }

  /** Answers the response as the conversation keeps it. */
  async finish(received: ReceivedResponse): Promise<ReceivedResponse> {
    const { store, model, parentToolUseId } = this.conversation
    const toolIds = [...this.toolIds].sort(([one], [other]) => one - other).map(([, id]) => id)
    const response: ReceivedResponse = {
      ...received,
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

  /** Tells that the response will not come. */
  async fail(error: AssistantErrorCode, text: string): Promise<void> {
    this.dropCalls()
    await sendError(this.scope, this.conversation, error, text)
  }

  /** Calls that were shown and will never run need an end too. */
  private dropCalls(): void {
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

  private show(event: ApiStreamEvent): void {
    if (this.showsStream) this.scope.parent.send({ type: 'stream_event', event, parent_tool_use_id: null })
  }
}

/** Endpoints may send blocks for themselves. */
const isShown = ({ type }: ResponseBlock): boolean => ['text', 'thinking', 'redacted_thinking'].includes(type)

/** An `assistant` message without content, for a response that failed or was cut. */
export const sendError = (
  { parent }: QueryScope,
  { store }: Conversation,
  error: AssistantErrorCode,
  text: string,
): Promise<void> =>
  parent.send({
    type: 'assistant',
    message: { id: store.acceptId(undefined, 'msg_'), content: [] },
    parent_tool_use_id: null,
    error,
    error_text: text,
  })
