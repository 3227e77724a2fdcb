import { afterEach, expect, it, vi } from 'vitest'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { RunnableAgentDomainError } from '../../../common/partners/runnable-agent-error'
import { textOf, toolContextOfTest } from '../testing'
import { handleFileResourceList, handleFileResourceQuery } from './file-resources'
import { configureRunnableAgentApplicationPort } from './runnable-agent-port'
import { handleRunnableAgentList, handleRunnableAgentRead, handleRunnableAgentUpdate } from './runnable-agents'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

const agent: RunnableAgent = {
  slug: 'weekly-report',
  manifest: {
    schemaVersion: 1,
    slug: 'weekly-report',
    name: 'Weekly report',
    description: 'Writes it',
    version: '0.1.0',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
    source: { type: 'local' },
    createdAt: '2026-01-01T00:00:00.000Z',
    updatedAt: '2026-01-01T00:00:00.000Z',
  },
  skill: 'Write it',
  path: '/content/agents/weekly-report',
  currentVersion: 2,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-02T00:00:00.000Z',
}

const { slug, updatedAt } = agent
const summary = { slug, name: 'Weekly report', description: 'Writes it', currentVersion: 2, updatedAt }

it("works on the agents of the session's workspace", async () => {
  configureRunnableAgentApplicationPort({
    list: root => (root === '/workspace' ? [summary] : []),
    get: (_root, slug) => (slug === agent.slug ? agent : null),
    create: () => Promise.reject(new Error('not asked')),
    update: (_root, { slug, manifest }) => {
      throw new RunnableAgentDomainError('SLUG_MISMATCH', 'Slugs differ', { slug, manifestSlug: manifest.slug })
    },
  })
  const context = toolContextOfTest()

  expect(JSON.parse(textOf(await handleRunnableAgentList(context)))).toEqual([summary])
  const read = JSON.parse(textOf(await handleRunnableAgentRead(context, { slug: agent.slug })))
  expect(read).toMatchObject({ skill: 'Write it', currentVersion: 2 })
  expect(read).not.toHaveProperty('path')

  expect(textOf(await handleRunnableAgentRead(context, { slug: 'gone' }))).toBe(
    '[ERROR] AGENT_NOT_FOUND: Runnable agent not found: gone\n{\n  "slug": "gone"\n}',
  )
  const manifest = { ...agent.manifest, slug: 'other' }
  const update = { slug: agent.slug, manifest, skill: 'x', releaseNote: 'y' }
  expect(textOf(await handleRunnableAgentUpdate(context, update))).toContain('SLUG_MISMATCH: Slugs differ\n{')
})

it('traces its work only when asked to', async () => {
  const lines: unknown[] = []
  vi.spyOn(process.stderr, 'write').mockImplementation(line => lines.push(line) > 0)
  vi.stubEnv('DRELLIS_DEBUG', '')
  await handleRunnableAgentRead(toolContextOfTest(), { slug: 'gone' })
  expect(lines).toEqual([])
  vi.stubEnv('DRELLIS_TRACE_RUNNABLE_AGENT', '1')
  await handleRunnableAgentRead(toolContextOfTest(), { slug: 'gone' })
  const operations = lines.map(line => JSON.parse(String(line)).operation)
  expect(operations).toEqual(['read.start', 'read.error'])
})

it('answers file questions as finished, with the code of what went wrong', async () => {
  const query = { resourceId: 'r', expectedRevision: '1', query: 'text_head' as const }
  const answering = (result: unknown) =>
    toolContextOfTest({ callbacks: { fileResourceQueryNativeTextFn: () => result } })
  const done = { kind: 'inline', status: 'completed', operationComplete: true }

  const record = await handleFileResourceQuery(answering({ data: 'a', status: 'open' }), query)
  expect(JSON.parse(textOf(record))).toEqual({ data: 'a', ...done })
  expect(JSON.parse(textOf(await handleFileResourceQuery(answering([1]), query)))).toEqual({ data: [1], ...done })

  const fileResourceListFn = () => Promise.reject(Object.assign(new Error('gone'), { code: 'FILE_NOT_FOUND' }))
  expect(textOf(await handleFileResourceList(toolContextOfTest({ callbacks: { fileResourceListFn } })))).toBe(
    '[ERROR] FILE_NOT_FOUND: gone',
  )
  expect(textOf(await handleFileResourceList(toolContextOfTest()))).toBe(
    '[ERROR] File Resource Runtime is unavailable.',
  )
})
