/*
 * Drives the runtime service through a fresh fixture for each test and checks both the answers and
 * the rows left in the database. The cases cover memories, agent runs and the Python check.
 * Several leave the session unbound on purpose, since reads, agent runs and the Python check
 * answer without a digital human while a memory write does not.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { RunnableAgent, RunnableAgentManifest } from '../../../common/partners/runnable-agent'
import { writeRuntimeInstall } from '../template-install'
import { createRuntimeFixture } from './testing'

const skill = '---\nname: Writer\ndescription: Writes\n---\nWrite it.'
/**
 * The manifest says version `0.1.0` and the record says version 3, so the expected `agentVersion`
 * of `'3'` shows which of the two is reported. The output schema is added only when given.
 */
const agent = (slug: string, outputSchema?: RunnableAgentManifest['outputSchema']): RunnableAgent => ({
  slug,
  manifest: {
    schemaVersion: 1,
    slug,
    name: 'Writer',
    description: 'Writes',
    version: '0.1.0',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
    ...(outputSchema && { outputSchema }),
    source: { type: 'local' },
    createdAt: '',
    updatedAt: '',
  },
  skill,
  path: '/agents',
  currentVersion: 3,
  createdAt: '',
  updatedAt: '',
})

let runtime: ReturnType<typeof createRuntimeFixture>
beforeEach(() => {
  const properties = { title: { type: 'string' }, text: { type: 'string' } } as const
  // `writer` has no output schema and `author` has one with two properties, which gives the run
  // test both shapes of output.
  runtime = createRuntimeFixture({
    writer: agent('writer'),
    author: agent('author', { type: 'object', properties }),
    broken: { ...agent('broken'), skill: '' },
  })
})
afterEach(() => runtime.remove())

/**
 * Uses the ids and the folder that the fixture has already inserted as rows.
 */
const bind = () => runtime.service.ensureSession({ sessionId: 's1', workspaceId: 'ws', workspaceRoot: '/partner' })
/**
 * Rows come back in the order they were written, as arrays of status, memory id and details.
 */
const auditOf = (event: string) =>
  runtime
    .rows(`SELECT status, memory_id, details_json FROM audit_events WHERE event_type = '${event}' ORDER BY rowid`)
    .map(row => row as [string, string, string])

describe('what a partner remembers', () => {
  it('is written and read for a session, and audited without its content', () => {
    const { digitalHumanInstanceId, roleInstanceId } = bind()
    const { runtimeService } = runtime.service
    // The padding around the content is there to show that it is stored trimmed.
    const memory = runtimeService.writeRuntimeMemory({ sessionId: 's1', kind: 'note', content: ' Likes tables ' })
    expect(memory).toMatchObject({
      owner: { digitalHumanInstanceId, roleInstanceId },
      source: { sessionId: 's1' },
      content: 'Likes tables',
      sensitivity: 'normal',
      retention: 'long_term',
      confidence: 0.8,
    })
    // The query differs from the content in case and padding and still has to match.
    expect(runtimeService.readRuntimeMemory({ sessionId: 's1', query: ' TABLES ' })).toEqual([memory])
    expect(runtimeService.listRuntimeMemory({ sessionId: 's1', kind: 'other' })).toEqual([])
    // The memory got the default confidence of 0.8, so a minimum of 0.9 leaves it out. This way of
    // listing writes no audit event, which is why only two queries are expected below.
    expect(runtime.service.listRoleMemory('s1', { minConfidence: 0.9 })).toEqual([])
    const details = { kind: 'note', sensitivity: 'normal', retention: 'long_term', confidence: 0.8 }
    // Compares the details as exact JSON text, so an added field such as the content, or another
    // order of keys, would fail here.
    expect(auditOf('runtime.memory.written')).toEqual([['completed', memory.id, JSON.stringify(details)]])
    // The first query had no kind, and an undefined value disappears when the details are turned
    // into JSON.
    expect(auditOf('runtime.memory.queried').map(([, , json]) => JSON.parse(json))).toEqual([
      { hasQuery: true, resultCount: 1 },
      { kind: 'other', hasQuery: false, resultCount: 0 },
    ])
  })

  // Nothing is bound here, although the session has its row. Reading gives an empty list, writing
  // throws, and neither leaves an audit event.
  it('belongs to a digital human', () => {
    const { runtimeService } = runtime.service
    expect(runtimeService.readRuntimeMemory({ sessionId: 's1' })).toEqual([])
    expect(() => runtimeService.writeRuntimeMemory({ sessionId: 's1', kind: 'a', content: 'b' })).toThrow(
      'Runtime session not found: s1',
    )
    expect(runtime.rows('SELECT * FROM audit_events')).toEqual([])
  })
})

describe('a runnable agent', () => {
  const run = (agentRef: string, rootExecutionRunId?: string) =>
    runtime.service.runtimeService.runRuntimeAgent({
      sessionId: 's1',
      workspaceId: 'ws',
      agentRef,
      rootExecutionRunId,
      input: { topic: 'tea' },
    })
  const ledger = () =>
    runtime.rows('SELECT id, status, root_execution_run_id, error_json FROM execution_runs ORDER BY rowid')

  it('is handed to the one who asked, as a child of its run', async () => {
    // Started without a root, so the run becomes its own root.
    const root = await run('writer')
    expect(root).toMatchObject({
      executionMode: 'current-session',
      skill,
      manifest: { name: 'Writer' },
      rootExecutionRunId: root.executionRunId,
      run: {
        status: 'completed',
        output: { result: { agentVersion: '3', inputKeys: ['topic'], status: 'pending_real_agent_runtime' } },
      },
    })
    // Given the first run as root, so its ledger row must carry that run's id as root, and its
    // output has the property names of the schema as keys.
    const child = await run('author', root.executionRunId)
    expect(Object.keys(child.run.output ?? {})).toEqual(['title', 'text'])
    expect(ledger()).toEqual([
      [root.executionRunId, 'succeeded', root.executionRunId, null],
      [child.executionRunId, 'succeeded', root.executionRunId, null],
    ])
    // The instructions go to the caller alone; the stored output must not contain the skill's
    // text.
    expect(runtime.rows('SELECT output_json FROM execution_runs').join()).not.toContain('Write it.')
    // An unknown root is refused before a row is made, so the ledger still holds two runs.
    await expect(run('writer', 'gone')).rejects.toThrow('Root Execution Run not found: gone')
    expect(ledger()).toHaveLength(2)
  })

  it.each([
    ['nobody', 'RUNTIME_AGENT_NOT_FOUND'],
    ['broken', 'RUNTIME_AGENT_INVALID_PACKAGE'],
  ])('%s ends in a failed run: %s', async (slug, error) => {
    // The promise resolves although the agent is refused. The reason is in the run, and the ledger
    // keeps the same text as its error message.
    const answer = await run(slug)
    expect(answer).not.toHaveProperty('skill')
    expect(answer.run).toMatchObject({ status: 'failed', error })
    expect(ledger()).toEqual([
      [answer.executionRunId, 'failed', answer.executionRunId, JSON.stringify({ message: error })],
    ])
    expect(auditOf('runtime.executor.completed').map(([status]) => status)).toEqual(['failed'])
  })

  it('runs only when the role of the session has it', async () => {
    // Has to come before `bind`, because a new session looks up the install of its folder at the
    // moment it is bound. The role then has `writer` as its only agent.
    writeRuntimeInstall(runtime.files, {
      digitalHumanInstanceId: 'dh',
      roleId: 'r',
      workspaceRoot: '/partner',
      systemPrompt: '',
      rolePrompt: '',
      templateRef: { id: 't', version: '1', name: 'T' },
      roleProfile: { toolScope: { agents: ['writer'] } },
      pythonRef: 'execution-envs/python/default',
    })
    bind()
    expect((await run('writer')).run.status).toBe('completed')
    expect((await run('author')).run.error).toBe('RUNTIME_AGENT_SCOPE_DENIED')
  })

  it('does not stay running when its preparation fails', async () => {
    const { pythonEnvironment } = runtime.service.runtimeService
    // The failure comes from inside the executor, after the ledger row has been set to running.
    vi.spyOn(pythonEnvironment, 'ensureDefault').mockImplementation(() => {
      throw new Error('disk full')
    })
    await expect(run('writer')).rejects.toThrow('disk full')
    // The keys are column positions in the raw row: 1 is the status and 3 the error.
    expect(ledger()).toMatchObject([{ 1: 'failed', 3: '{"message":"disk full"}' }])
  })
})

it('says which Python a tool gets', () => {
  const { pythonEnvironment } = runtime.service.runtimeService
  // Asked directly first, so the expectation follows the state of the environment on the machine
  // that runs the test.
  const { health, ref } = pythonEnvironment.ensureDefault()
  const request = { sessionId: 's1', executionKind: 'app', ref: 'crm' }
  expect(runtime.service.runtimeService.checkRuntimePythonEnvironment(request)).toEqual({
    pythonEnvRef: ref,
    pythonEnvStatus: health.status,
  })
  expect(auditOf('runtime.execution-env.checked')).toMatchObject([{ 0: health.status }])
})
