/*
 * Offers the tools of a given source to an MCP client: one handler returns the tool list, the
 * other passes a call on and returns its result. Both are set before the transport is connected,
 * so the first request finds them.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import {
  CallToolRequestSchema,
  type CallToolResult,
  type Implementation,
  ListToolsRequestSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js'

interface Tools {
  readonly tools: readonly object[]
  callTool(name: string, input: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult>
}

/** Answers the MCP client at the other end of the transport, until that one closes it. */
export function serveTools(info: Implementation, source: Tools, transport: Transport): Promise<void> {
  const server = new Server(info, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: source.tools as Tool[] }))
  // A call without arguments reaches the source as `{}`. The signal fires when the request is
  // cancelled.
  server.setRequestHandler(CallToolRequestSchema, ({ params }, { signal }) =>
    source.callTool(params.name, params.arguments ?? {}, signal),
  )
  return server.connect(transport)
}
