/** The records of the Messages API, as far as the agent program and its tests use them. */

export interface TextBlock {
  type: 'text'
  text: string
}

export interface ThinkingBlock {
  type: 'thinking'
  thinking: string
  signature?: string
}

export interface RedactedThinkingBlock {
  type: 'redacted_thinking'
  data: string
}

export interface ToolUseBlock {
  type: 'tool_use'
  id: string
  name: string
  input: Record<string, unknown>
}

export interface ImageBlock {
  type: 'image'
  source: { type: 'base64'; media_type: string; data: string } | { type: 'url'; url: string }
}

export interface ToolResultBlock {
  type: 'tool_result'
  tool_use_id: string
  content: string | (TextBlock | ImageBlock)[]
  is_error?: boolean
}

/** What a model response is made of. */
export type ResponseBlock = TextBlock | ThinkingBlock | RedactedThinkingBlock | ToolUseBlock

/** What a message of a request is made of. */
export type RequestBlock = ResponseBlock | ImageBlock | ToolResultBlock

export interface ApiMessage {
  role: 'user' | 'assistant'
  content: string | RequestBlock[]
}

export interface ApiUsage {
  input_tokens: number
  output_tokens: number
  cache_read_input_tokens?: number | null
  cache_creation_input_tokens?: number | null
}

export type StopReason =
  'end_turn' | 'max_tokens' | 'stop_sequence' | 'tool_use' | 'pause_turn' | 'refusal' | 'model_context_window_exceeded'

/** A whole response: the answer to a request without streaming. */
export interface ApiResponse {
  id: string
  type: 'message'
  role: 'assistant'
  model: string
  content: ResponseBlock[]
  stop_reason: StopReason | null
  stop_sequence: string | null
  usage: ApiUsage
}

export type BlockDelta =
  | { type: 'text_delta'; text: string }
  | { type: 'thinking_delta'; thinking: string }
  | { type: 'signature_delta'; signature: string }
  | { type: 'input_json_delta'; partial_json: string }

/** One event of a streamed response. */
export type ApiStreamEvent =
  /** `wasReasoning`: all text so far, which comes again as such. Without it, an attempt that broke off begins anew. */
  | { type: 'message_start'; message: ApiResponse; wasReasoning?: true }
  | { type: 'content_block_start'; index: number; content_block: ResponseBlock }
  | { type: 'content_block_delta'; index: number; delta: BlockDelta }
  | { type: 'content_block_stop'; index: number }
  | {
      type: 'message_delta'
      delta: { stop_reason: StopReason | null; stop_sequence?: string | null }
      usage: Partial<ApiUsage>
    }
  | { type: 'message_stop' }
  | { type: 'ping' }
  | { type: 'error'; error: ApiErrorBody }

export interface ApiErrorBody {
  type: string
  message: string
}

/** A tool as a request offers it. */
export interface ApiTool {
  name: string
  description?: string
  input_schema: Record<string, unknown>
}
