import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate } from 'node:timers/promises'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { ListToolsRequestSchema, type Tool } from '@modelcontextprotocol/sdk/types.js'

/** An MCP server on loopback. Tests change its record to make it answer otherwise. */
export async function startRemoteServer() {
  const behaviour = {
    /** Answers every request with this status. */
    status: undefined as number | undefined,
    /** Refuses every other one. */
    token: undefined as string | undefined,
    /** Undefined fails the listing. */
    tools: [{ name: 'find', inputSchema: { type: 'object' } }] as Tool[] | undefined,
    /** Lists so many at once. */
    pageSize: 100,
    /** Sent without a look at its shape. */
    result: { content: [{ type: 'text', text: 'found' }] } as
      | Record<string, unknown>
      | Promise<Record<string, unknown>>,
    /** What is asked waits for this. */
    after: undefined as Promise<unknown> | undefined,
    /** Breaks the connection in the middle of the answer to a call. */
    cutsCalls: false,
    lastHeaders: {} as IncomingHttpHeaders,
    lastCall: undefined as unknown,
    calls: 0,
  }
  const listener = createServer(async (request, response) => {
    behaviour.lastHeaders = request.headers
    await behaviour.after
    const isRefused = behaviour.token && request.headers.authorization !== `Bearer ${behaviour.token}`
    const status = isRefused ? 401 : behaviour.status
    if (status) return response.writeHead(status).end()
    const server = new Server({ name: 'remote', version: '2.1.0' }, { capabilities: { tools: {} } })
    server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
      if (!behaviour.tools) throw new Error('out of order')
      const start = Number(params?.cursor ?? 0)
      const next = start + behaviour.pageSize
      const nextCursor = next < behaviour.tools.length ? `${next}` : undefined
      return { tools: behaviour.tools.slice(start, next), nextCursor }
    })
    server.fallbackRequestHandler = async ({ params }, { sendNotification }) => {
      behaviour.lastCall = params
      behaviour.calls += 1
      if (!behaviour.cutsCalls) return behaviour.result
      await sendNotification({ method: 'notifications/progress', params: { progressToken: 'none', progress: 1 } })
      while (!response.headersSent) await setImmediate()
      response.socket?.end()
      return new Promise(() => {})
    }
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
