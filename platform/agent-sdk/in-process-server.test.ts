/*
 * Checks a tool server with four small tools, mostly by calling it directly and once through an
 * MCP client over a linked in-memory pair. All tests share the one server. Three of the tools
 * share a mock handler that gives its input back as `structuredContent`, so what a test reads
 * there is exactly what got past the schema.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { createToolServer, tool } from './in-process-server'

/**
 * `callTool` needs a signal, but nothing keeps this controller, so the signal never aborts.
 */
const { signal } = new AbortController()
const echo = vi.fn((input: Record<string, unknown>) => ({
  content: [{ type: 'text' as const, text: JSON.stringify(input) }],
  structuredContent: input,
}))
const server = createToolServer({
  name: 'notes',
  tools: [
    tool('fields', 'Named arguments', { count: z.number().default(1), where: z.object({ id: z.string() }) }, echo, {
      annotations: { readOnlyHint: true },
    }),
    tool('list', '', { entries: z.array(z.string()) }, echo),
    tool('open', 'Any arguments', z.looseObject({ id: z.string() }), echo),
    tool('broken', '', {}, () => {
      throw new Error('disk full')
    }),
  ],
}).instance

describe('a tool server', () => {
  it('gives handlers what the schema lets through', async () => {
    const where = { id: 'a' }
    // Plain fields become a `z.object`, which strips `more`; `count` was left out and comes from
    // its default.
    expect((await server.callTool('fields', { where, more: 1 }, signal)).structuredContent).toEqual({ count: 1, where })
    expect((await server.callTool('open', { id: 'a', more: 1 }, signal)).structuredContent).toEqual({
      id: 'a',
      more: 1,
    })
  })

  it('answers bad arguments with the issues, and never calls the handler', async () => {
    // The mock also records the calls of the tests before, which would otherwise count here.
    echo.mockClear()
    const result = await server.callTool('fields', { where: { id: 1 } }, signal)
    expect(echo).not.toHaveBeenCalled()
    expect(result.isError).toBe(true)
    const text = result.content[0]?.type === 'text' ? result.content[0].text : ''
    expect(text).toMatch(/^Input validation error: Invalid arguments for tool fields: /)
    // The text before the issues holds no bracket, so the first `[` opens their JSON array.
    expect(JSON.parse(text.slice(text.indexOf('[')))).toMatchObject([{ code: 'invalid_type', path: ['where', 'id'] }])
  })

  it('answers a long list of bad entries with the first issues', async () => {
    // Each of the 1,000 zeros is an issue of its own. All of them would need far more than the 10
    // characters apiece that the limit leaves, so only a shortened list passes.
    const result = await server.callTool('list', { entries: Array(1_000).fill(0) }, signal)
    expect(JSON.stringify(result).length).toBeLessThan(10_000)
  })

  it('turns a failure of a handler into a failed result', async () => {
    expect(await server.callTool('broken', {}, signal)).toEqual({
      content: [{ type: 'text', text: 'disk full' }],
      isError: true,
    })
  })

  it('serves MCP clients', async () => {
    const [near, far] = InMemoryTransport.createLinkedPair()
    const client = new Client({ name: 'test', version: '1' })
    // The client's `connect` waits for the server's answer to its handshake. Awaited alone and
    // first, it would wait for a server that is not connected yet.
    await Promise.all([server.connect(far), client.connect(near)])
    const { tools } = await client.listTools()
    expect(tools.map(({ name, annotations }) => [name, annotations?.readOnlyHint])).toEqual([
      ['fields', true],
      ['list', undefined],
      ['open', undefined],
      ['broken', undefined],
    ])
    const answer = await client.callTool({ name: 'open', arguments: { id: 'b' } })
    expect(answer.structuredContent).toEqual({ id: 'b' })
    await client.close()
  })
})
