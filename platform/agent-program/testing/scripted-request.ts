import type { IncomingHttpHeaders } from 'node:http'
import type { ApiMessage, ApiTool, RequestBlock, ToolResultBlock } from '../../agent-sdk/messages-api'

export interface MessagesRequestBody {
  model: string
  messages: ApiMessage[]
  system?: string | { type: 'text'; text: string }[]
  tools?: ApiTool[]
  tool_choice?: { type: string; name?: string }
  stream?: boolean
  max_tokens?: number
  temperature?: number
  thinking?: Record<string, unknown>
  [field: string]: unknown
}

/** A request as it reached the scripted server, with short ways to what tests look at. */
export class ScriptedRequest {
  /** `performance.now()` of the request's arrival. */
  readonly arrivedAt = performance.now()

  constructor(
    readonly body: MessagesRequestBody,
    readonly headers: IncomingHttpHeaders,
    readonly path: string,
  ) {}

  get system(): string {
    const { system = '' } = this.body
    return typeof system === 'string' ? system : system.map(block => block.text).join('')
  }

  get toolNames(): string[] {
    return (this.body.tools ?? []).map(tool => tool.name)
  }

  /** The tool that the model has to call. */
  get forcedTool(): string | undefined {
    const { tool_choice: choice, tools } = this.body
    return choice?.type === 'tool' ? choice.name : choice?.type === 'any' ? tools?.at(-1)?.name : undefined
  }

  /** All text of the last message, tool results included. */
  get lastText(): string {
    return this.lastBlocks.map(textOf).join('\n')
  }

  get toolResults(): ToolResultBlock[] {
    return this.lastBlocks.filter(block => block.type === 'tool_result')
  }

  private get lastBlocks(): RequestBlock[] {
    const content = this.body.messages.at(-1)?.content ?? []
    return typeof content === 'string' ? [{ type: 'text', text: content }] : content
  }
}

function textOf(block: RequestBlock): string {
  if (block.type === 'text') return block.text
  if (block.type !== 'tool_result') return ''
  return typeof block.content === 'string' ? block.content : (block.content ?? []).map(textOf).join('\n')
}
