import { expect, it, vi } from 'vitest'
import type { SourcePool } from './backend-types'
import { createSourceProxyServers } from './source-proxy-servers'

const nested = (depth: number): Record<string, unknown> =>
  depth === 0 ? { type: 'string' } : { type: 'object', properties: { next: nested(depth - 1) }, required: ['next'] }

const inputSchema = {
  type: 'object',
  properties: {
    kind: { enum: ['person', 3], description: 'What to find' },
    limit: { type: 'integer' },
    filter: { allOf: [{ properties: { a: { type: 'string' } }, required: ['a'] }, { properties: { b: {} } }] },
    strict: { type: 'object', properties: { a: {} }, additionalProperties: false },
    either: { anyOf: [{ type: 'string' }, { type: 'array', items: { type: 'number' } }] },
    deep: nested(7),
  },
  required: ['kind'],
}

const callTool = vi.fn(async () => ({ content: 'Not found', isError: true }))
const pool: Pick<SourcePool, 'getConnectedSlugs' | 'getTools' | 'callTool'> = {
  getConnectedSlugs: () => ['crm', 'empty'],
  getTools: slug => (slug === 'crm' ? [{ name: 'find', inputSchema }] : []),
  callTool,
}
const servers = createSourceProxyServers(pool as SourcePool)
const call = (input: Record<string, unknown>) =>
  servers.crm?.instance.callTool('find', input, new AbortController().signal)

it("offers each connected source's tools, and leaves the calls to the pool", async () => {
  expect(Object.keys(servers)).toEqual(['crm'])
  expect(servers.crm?.instance.tools).toMatchObject([
    {
      description: 'Tool from crm',
      inputSchema: { required: ['kind'], properties: { kind: { description: 'What to find' } } },
    },
  ])
  const given = { kind: 3, filter: { a: 'x', c: 1 }, either: [1], undeclared: true }
  expect(await call({ ...given, strict: { a: 1, b: 2 } })).toEqual({
    content: [{ type: 'text', text: 'Not found' }],
    isError: true,
  })
  expect(callTool).toHaveBeenCalledWith('mcp__crm__find', { ...given, strict: { a: 1 } })
})

it.each([
  { kind: 'place' },
  { kind: 3, limit: 'many' },
  { kind: 3, filter: { b: 1 } },
  { kind: 3, either: [true] },
  { kind: 3, deep: { next: { next: { next: {} } } } },
])('refuses %j', async input => {
  callTool.mockClear()
  expect(await call(input)).toMatchObject({ isError: true })
  expect(callTool).not.toHaveBeenCalled()
})

it('leaves what lies too deep to the source', async () => {
  callTool.mockClear()
  await call({ kind: 3, deep: { next: { next: { next: { next: { next: 'anything' } } } } } })
  expect(callTool).toHaveBeenCalledOnce()
})
