import type { ApiResponse, ApiStreamEvent, ApiUsage, ResponseBlock } from '../agent-sdk/messages-api'

/** Puts a whole response together from the events of its stream. */
export class ResponseAssembly {
  /** False until the endpoint has said why the response ends. */
  isComplete = false
  private start: ApiResponse | undefined
  private stopReason: ApiResponse['stop_reason'] = null
  private stopSequence: string | null = null
  private usage: ApiUsage = { input_tokens: 0, output_tokens: 0 }
  private readonly blocks: ResponseBlock[] = []
  private readonly inputs: string[] = []

  take(event: ApiStreamEvent): void {
    switch (event.type) {
      case 'message_start':
        this.start = event.message
        this.usage = { ...this.usage, ...event.message.usage }
        break
      case 'content_block_start':
        this.blocks[event.index] = { ...event.content_block }
        break
      case 'content_block_delta': {
        const block = this.blocks[event.index]
        const { delta } = event
        if (delta.type === 'text_delta' && block?.type === 'text') block.text += delta.text
        if (delta.type === 'thinking_delta' && block?.type === 'thinking') block.thinking += delta.thinking
        if (delta.type === 'signature_delta' && block?.type === 'thinking') block.signature = delta.signature
        if (delta.type === 'input_json_delta') {
          this.inputs[event.index] = (this.inputs[event.index] ?? '') + delta.partial_json
        }
        break
      }
      case 'message_delta':
        this.stopReason = event.delta.stop_reason ?? this.stopReason
        this.stopSequence = event.delta.stop_sequence ?? null
        this.usage = { ...this.usage, ...definedOf(event.usage ?? {}) }
        this.isComplete ||= this.stopReason !== null
        break
      case 'message_stop':
        this.isComplete = true
    }
  }

  response(): ApiResponse {
    return {
      id: this.start?.id ?? '',
      type: 'message',
      role: 'assistant',
      model: this.start?.model ?? '',
      content: this.blocks
        .map((block, index) => ('input' in block ? { ...block, input: this.inputOf(block.input, index) } : block))
        // An endpoint may skip a number.
        .filter(block => block !== undefined),
      stop_reason: this.stopReason,
      stop_sequence: this.stopSequence,
      usage: this.usage,
    }
  }

  /** The arguments of a call that was cut off are no valid JSON; such a call is not run. */
  private inputOf(given: Record<string, unknown>, index: number): Record<string, unknown> {
    const json = this.inputs[index]
    if (!json) return given ?? {}
    try {
      const input: unknown = JSON.parse(json)
      return typeof input === 'object' && input !== null ? { ...input } : {}
    } catch {
      return {}
    }
  }
}

const definedOf = (usage: Partial<ApiUsage>): Partial<ApiUsage> =>
  Object.fromEntries(Object.entries(usage).filter(([, count]) => typeof count === 'number'))
