/*
 * Collects stream events into one response. `take` must get them in stream order: it stores blocks
 * by their index and appends each delta to its block, while the arguments of calls gather as raw
 * text beside them. `response` parses that text at the end and records what can't be read instead
 * of throwing.
 */
import { errorText } from '../../common/error-text'
import { isRecord } from '../../common/is-record'
import type { ApiResponse, ApiStreamEvent, ApiUsage, ResponseBlock } from '../agent-sdk/messages-api'

export interface ReceivedResponse extends ApiResponse {
  /** By the number of the block: why the arguments of a call could not be read. Such a call must not run. */
  inputFaults: ReadonlyMap<number, string>
}

/** Puts a whole response together from the normalized events of its stream. */
export class ResponseAssembly {
  /**
   * Until `message_start` arrives this is undefined, and `response` gives an empty id and model.
   */
  private start: ApiResponse | undefined
  private stopReason: ApiResponse['stop_reason'] = null
  private stopSequence: string | null = null
  private usage: ApiUsage = { input_tokens: 0, output_tokens: 0 }
  private blocks: ResponseBlock[] = []
  /**
   * Under the same index as the block they belong to; blocks without such deltas leave gaps.
   */
  private inputs: string[] = []

  take(event: ApiStreamEvent): void {
    switch (event.type) {
      case 'message_start':
        this.start = event.message
        this.blocks = []
        this.inputs = []
        // Merged, not replaced, so that counts which only one of the events reports are kept.
        this.usage = { ...this.usage, ...event.message.usage }
        break
      case 'content_block_start':
        // A copy, because the deltas below change the block in place and the event's own object
        // should stay as it was.
        this.blocks[event.index] = { ...event.content_block }
        break
      case 'content_block_delta': {
        const block = this.blocks[event.index]
        const { delta } = event
        if (delta.type === 'text_delta' && block?.type === 'text') block.text += delta.text
        if (delta.type === 'thinking_delta' && block?.type === 'thinking') block.thinking += delta.thinking
        if (delta.type === 'signature_delta' && block?.type === 'thinking')
          block.signature = (block.signature ?? '') + delta.signature
        if (delta.type === 'input_json_delta') {
          // A piece such as `{"ci` is no valid JSON by itself, so parsing waits until `response`.
          this.inputs[event.index] = (this.inputs[event.index] ?? '') + delta.partial_json
        }
        break
      }
      case 'message_delta':
        this.stopReason = event.delta.stop_reason
        this.stopSequence = event.delta.stop_sequence ?? null
        this.usage = { ...this.usage, ...event.usage }
    }
  }

  response(): ReceivedResponse {
    const inputFaults = new Map<number, string>()
    const content = this.blocks.map((block, index) => {
      const json = this.inputs[index]?.trim()
      // A call without argument text keeps the input that its block started with.
      if (!json) return block
      try {
        return { ...block, input: parseInput(json) }
      } catch (error) {
        // The block stays in the content with its initial input; only this entry tells that its
        // arguments are unusable.
        inputFaults.set(index, errorText(error))
        return block
      }
    })
    return {
      id: this.start?.id ?? '',
      type: 'message',
      role: 'assistant',
      model: this.start?.model ?? '',
      content,
      inputFaults,
      stop_reason: this.stopReason,
      stop_sequence: this.stopSequence,
      usage: this.usage,
    }
  }
}

function parseInput(json: string): Record<string, unknown> {
  // The text `null` counts as no arguments and becomes an empty object. Text that breaks off, such
  // as `{"city":`, makes `JSON.parse` throw, which the caller turns into a fault.
  const input: unknown = JSON.parse(json) ?? {}
  if (!isRecord(input)) throw new Error('they are not an object')
  return input
}
