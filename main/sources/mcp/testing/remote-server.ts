import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { ListToolsRequestSchema, type Tool } from '@modelcontextprotocol/sdk/types.js'

/** An MCP server on loopback. Tests change its record to make it answer otherwise. */
export async function startRemoteServer() {
  const behaviour = {
    /** Answers every request with this status. */
    status: undefined as number | undefined,
    /** Undefined fails the listing. */
    tools: [{ name: 'find', inputSchema: { type: 'object' } }] as Tool[] | undefined,
    /** Sent without a look at its shape. */
    result: { content: [{ type: 'text', text: 'found' }] } as Record<string, unknown>,
    lastHeaders: {} as IncomingHttpHeaders,
  }
  const listener = createServer(async (request, response) => {
    behaviour.lastHeaders = request.headers
    if (behaviour.status) return response.writeHead(behaviour.status).end()
    const server = new Server({ name: 'remote', version: '2.1.0' }, { capabilities: { tools: {} } })
    server.setRequestHandler(ListToolsRequestSchema, () => {
      if (!behaviour.tools) throw new Error('out of order')
      return { tools: behaviour.tools }
    })
    server.fallbackRequestHandler = async () => behaviour.result
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
    await server.connect(transport)
    await transport.handleRequest(request, response)
  })
  await new Promise<void>(resolve => listener.listen(0, '127.0.0.1', resolve))
  return Object.assign(behaviour, {
    url: `http://127.0.0.1:${(listener.address() as AddressInfo).port}/mcp`,
    async stop() {
      listener.closeAllConnections()
      await new Promise(resolve => listener.close(resolve))
    },
  })
}
