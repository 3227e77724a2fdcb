import type { ToolServer } from '../../../platform/agent-sdk/in-process-server'
import type { McpClientConfig } from './mcp-client'
import type { ToolClient } from './tool-requests'

export const mcpSourceClient = (config: McpClientConfig): ToolClient =>
  madeAtFirstUse(async () => new (await import('./mcp-client')).DrellisMcpClient(config))

export const apiSourceClient = (server: ToolServer): ToolClient =>
  madeAtFirstUse(async () => new (await import('./api-pool-client')).ApiSourcePoolClient(server))

/** The MCP library takes long to load, and the first window doesn't need it. */
function madeAtFirstUse(make: () => Promise<ToolClient>): ToolClient {
  let made: Promise<ToolClient> | undefined
  let isClosed = false
  async function use<Answer>(request: (client: ToolClient) => Promise<Answer>): Promise<Answer> {
    made ??= make()
    const client = await made
    // A request would start a local server that nobody ends.
    if (isClosed) throw new Error('Connection closed')
    return request(client)
  }
  return {
    listTools: () => use(client => client.listTools()),
    callTool: (...call) => use(client => client.callTool(...call)),
    async close() {
      isClosed = true
      await (await made)?.close()
    },
  }
}
