import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import type { ToolClient } from './tool-requests'

/** The client of a source's server, remote, local or in this process. */
export const clientFor = (entry: McpServerConfig): ToolClient =>
  madeAtFirstUse(async () => {
    if (entry.type === 'sdk') return new (await import('./api-pool-client')).ApiSourcePoolClient(entry.instance)
    const { DrellisMcpClient } = await import('./mcp-client')
    if (entry.type === 'stdio') return new DrellisMcpClient({ ...entry, transport: 'stdio' })
    return new DrellisMcpClient({ transport: entry.type, url: entry.url, headers: entry.headers })
  })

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
