/*
 * Runs a whole sign-in against the SDK's example server in a child process and then calls a tool
 * with the token it got, so the token is proven by use and not by its shape.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { DrellisMcpClient } from '../mcp/mcp-client'
import { freePort } from '../mcp/testing/free-port'
import { DrellisOAuth } from './mcp-oauth'

// The example server agrees without asking, so following its redirect is all that a browser would do.
vi.mock('./open-url', () => ({ openUrl: async (url: string) => void (await fetch(url)) }))

const LIBRARY = join(import.meta.dirname, '../../../node_modules/@modelcontextprotocol/sdk')

it("signs in at the library's example server, which demands the resource that a token is for", async () => {
  const env = { MCP_PORT: String(await freePort()), MCP_AUTH_PORT: String(await freePort()) }
  const script = join(LIBRARY, 'dist/esm/examples/server/simpleStreamableHttp.js')
  // The env given here stands in place of the parent's environment, so the child gets just the two
  // ports.
  const server = spawn(process.execPath, [script, '--oauth', '--oauth-strict'], { env, stdio: 'ignore' })
  try {
    const url = `http://localhost:${env.MCP_PORT}/mcp`
    // The child needs a moment to start. Until it listens, fetch rejects and poll tries again.
    await expect.poll(() => fetch(url)).toMatchObject({ status: 401 })
    const { tokens } = await new DrellisOAuth({ mcpUrl: url }, { onStatus() {}, onError() {} }).authenticate()
    const headers = { Authorization: `Bearer ${tokens.accessToken}` }
    const client = new DrellisMcpClient({ transport: 'http', url, headers })
    expect(await client.callTool('greet', { name: 'Ada' })).toMatchObject({ content: [{ text: 'Hello, Ada!' }] })
    await client.close()
  } finally {
    // Runs after a failed expectation too; otherwise the child would outlive the test.
    server.kill('SIGKILL')
  }
})
