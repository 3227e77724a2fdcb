/*
 * Starts a small HTTP tool server, runs the test program against it and checks what the program
 * reports and does. A first query only asks for the state of three servers, of which one works,
 * one answers 401 and one has no executable; it is then aborted. A second query has the scripted
 * model call the working server's tool and looks at the result that goes back to the model.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { afterEach, expect, it } from 'vitest'
import { z } from 'zod'
import { AbortError, createToolServer, tool } from '../agent-sdk'
import { startTestProgram, type TestProgram } from './testing/test-program'

let program: TestProgram
const toolServer = createServer(async (request, response) => {
  if (request.url === '/locked') {
    response.writeHead(401).end('Sign in first')
    return
  }
  // Each request gets its own tool server and transport. Without a session id generator the
  // transport is stateless, so nothing needs to survive from one request to the next.
  const { instance } = createToolServer({
    name: 'weather',
    version: '2.0.0',
    tools: [
      tool('now.here', 'Tells the weather', { city: z.string() }, ({ city }) => ({
        content: [{ type: 'text', text: `Rain in ${city}` }],
      })),
    ],
  })
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
  await instance.connect(transport)
  await transport.handleRequest(request, response)
})
afterEach(async () => {
  await program.close()
  // Connections kept alive would hold the server open after `close`, so they are cut first.
  toolServer.closeAllConnections()
  toolServer.close()
})

it('connects servers from within the program, tells their state, and calls their tools', async () => {
  // The tool is registered as `now.here`, but the model calls it with an underscore in place of
  // the dot.
  program = await startTestProgram(
    { tools: [{ name: 'mcp__weather__now_here', input: { city: 'Kiel' } }] },
    'Take a coat.',
  )
  // Port 0 lets the system choose a free one, which is read back from `address()`.
  await new Promise<void>(resolve => toolServer.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(toolServer.address() as AddressInfo).port}`
  const mcpServers = {
    weather: { type: 'http' as const, url },
    locked: { type: 'http' as const, url: `${url}/locked` },
    gone: { type: 'stdio' as const, command: '/gone/server' },
  }
  // A proxy that nobody could reach: the own machine is reached without it.
  const env = { ...program.env, HTTP_PROXY: 'http://192.0.2.1:9' }
  const abortController = new AbortController()
  const check = program.start('', { mcpServers, env, abortController })
  expect(await check.mcpStatus()).toEqual([
    { name: 'weather', status: 'connected', serverInfo: { name: 'weather', version: '2.0.0' } },
    { name: 'locked', status: 'needs-auth' },
    { name: 'gone', status: 'failed', error: expect.stringContaining('ENOENT') },
  ])
  abortController.abort()
  await expect(check.next()).rejects.toThrow(AbortError)

  await program.ask('Weather?', { mcpServers, env, allowedTools: ['mcp__weather__now_here'] })
  // The first request leads to the tool call, the second carries its result.
  expect(program.model.requests).toHaveLength(2)
  expect(program.model.requests[1]?.toolResults).toMatchObject([{ content: 'Rain in Kiel' }])
})
