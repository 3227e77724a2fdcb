import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { NOTICES } from '../../../common/sessions/notices'
import type { ScriptedReply, ScriptedRequest } from '../../../platform/agent-program/testing/scripted-messages-server'
import type { AgentEvent } from '../events/agent-event'
import type { AgentBed } from '../testing/agent-bed'

vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { answerIn, ofType, openAgentBed, readTurn } = await import('../testing/agent-bed')
const { programSettings, setExecutable } = await import('../../config/agent-program/program-settings')

let bed: AgentBed
afterEach(() => bed.close())

const errorsIn = (events: readonly AgentEvent[]) => ofType(events, 'typed_error').map(({ error }) => error)
const infosIn = (events: readonly AgentEvent[]) => ofType(events, 'info').map(({ message }) => message)

const FAILURES: Record<string, { reply: ScriptedReply; code: string }> = {
  '401': { reply: { status: 401, error: 'No such key' }, code: 'invalid_api_key' },
  '413': { reply: { status: 413, error: 'Too long' }, code: 'request_too_large' },
  '429': { reply: { status: 429, error: 'Slow down' }, code: 'rate_limited' },
  '529': { reply: { status: 529, error: 'Overloaded' }, code: 'provider_error' },
  page: { reply: { status: 403, html: '<html><head><title>403 Forbidden</title></head></html>' }, code: 'proxy_error' },
}

it("tells each failure of the API by its kind, in the provider's words, and makes no title of it", async () => {
  const fail = ({ lastText }: ScriptedRequest): ScriptedReply =>
    FAILURES[/failure (\w+)/.exec(lastText)?.[1] ?? '']?.reply ?? ''
  bed = await openAgentBed(...Array.from({ length: 40 }, () => fail))
  // All at once: none may read the report of another.
  await Promise.all(
    Object.entries(FAILURES).map(async ([name, { reply, code }]) => {
      const agent = await bed.createAgent(`s-${name}`)
      const [events, title] = await Promise.all([
        readTurn(agent.chat(`failure ${name}`)),
        agent.generateTitle(`failure ${name}`),
      ])
      expect(errorsIn(events), name).toMatchObject([{ code }])
      expect(events.at(-1)).toMatchObject({ type: 'complete' })
      const words = typeof reply === 'object' && 'error' in reply ? String(reply.error) : 'HTTP 403'
      expect(errorsIn(events)[0]?.message, name).toContain(words)
      expect(title).toBeNull()
    }),
  )
  const agent = await bed.createAgent('s-closed')
  await bed.model.close()
  expect(errorsIn(await readTurn(agent.chat('Hello')))).toMatchObject([{ code: 'network_error' }])
})

it('restores the context when the conversation is gone', async () => {
  bed = await openAgentBed('Noted.', 'It is Ann.', 'Noted.')
  const stored = { onSdkSessionIdUpdate: vi.fn<(id: string) => void>(), onSdkSessionIdCleared: vi.fn() }
  const agent = await bed.createAgent('s1', {
    ...stored,
    getRecoveryMessages: () => [{ type: 'user', content: 'My name is Ann.' }],
  })
  await readTurn(agent.chat('My name is Ann.'))
  rmSync(join(bed.folder, 'claude/sessions'), { recursive: true })
  const events = await readTurn(agent.chat('What is my name?'))
  expect(infosIn(events)).toEqual([NOTICES.restoringContext])
  expect(answerIn(events)).toBe('It is Ann.')
  expect(bed.model.requests[1]?.lastText).toContain('[User]: My name is Ann.')
  expect(stored.onSdkSessionIdCleared).toHaveBeenCalledOnce()
  const [[first], [second]] = stored.onSdkSessionIdUpdate.mock.calls as [[string], [string]]
  expect(second).not.toBe(first)
  expect(readdirSync(join(bed.folder, 'claude/sessions'))).toEqual([`${second}.jsonl`])
})

it('summarises the parent for a branch that cannot be forked, unless it is stopped', async () => {
  let stop = () => {}
  const summary = 'They talked about Rome.'
  bed = await openAgentBed(summary, 'About Rome.', () => {
    stop()
    return { text: summary, delay: 60_000 }
  })
  const createBranch = (id: string) =>
    bed.createAgent(id, {
      session: { id, branchFromSdkSessionId: '00000000-0000-4000-8000-000000000000' },
      getBranchFallbackMessages: () => [{ type: 'user', content: 'Tell me about Rome.' }],
    })
  const events = await readTurn((await createBranch('b1')).chat('What was it about?'))
  expect(infosIn(events)).toEqual([NOTICES.restoringContext])
  expect(answerIn(events)).toBe('About Rome.')
  expect(bed.model.requests[1]?.lastText).toContain(`<branch_context_summary>`)

  const stopped = await createBranch('b2')
  stop = () => stopped.forceAbort()
  const rest = await readTurn(stopped.chat('What was it about?'))
  expect(rest.slice(-2)).toEqual([{ type: 'status', message: NOTICES.interrupted }, { type: 'complete' }])
  expect(bed.model.requests).toHaveLength(3)
})

it('asks once more for an answer that holds only reasoning', async () => {
  const reasoning = '<think>Hm.</think>'
  bed = await openAgentBed(reasoning, 'Ann.', reasoning, reasoning)
  const agent = await bed.createAgent('s1')
  const repaired = await readTurn(agent.chat('What is my name?'))
  expect([infosIn(repaired), answerIn(repaired)]).toEqual([[NOTICES.askingAgain], 'Ann.'])
  const failed = await readTurn(agent.chat('And mine?'))
  expect(errorsIn(failed)).toMatchObject([{ code: 'empty_answer' }])
  expect(failed.at(-1)).toMatchObject({ type: 'complete', usage: { outputTokens: 10 } })
})

it('shows the last words of a program that crashed, and starts a missing one again', async () => {
  // The search for the reason asks the model as well.
  const answer = ({ lastText }: ScriptedRequest) => (lastText.includes('there') ? 'Here I am.' : 'OK')
  bed = await openAgentBed(answer, answer)
  const script = join(bed.folder, 'crash.cjs')
  writeFileSync(script, "process.stderr.write('Out of luck'); process.exit(3)")
  const crashing = await bed.createAgent('s1', { envOverrides: { NODE_OPTIONS: `--require ${script}` } })
  const crash = await readTurn(crashing.chat('Hello'))
  expect(errorsIn(crash)).toMatchObject([{ details: expect.arrayContaining(['SDK stderr: Out of luck']) }])

  const agent = await bed.createAgent('s2')
  const { runtimePath } = programSettings
  setExecutable('/missing/node')
  const events: AgentEvent[] = []
  for await (const event of agent.chat('Are you there?')) {
    events.push(event)
    // The update that took the program away is done.
    if (event.type === 'info') setExecutable(runtimePath)
  }
  expect(infosIn(events)).toEqual([NOTICES.restartingProgram])
  expect(answerIn(events)).toBe('Here I am.')
})

it.runIf(process.geteuid?.() === 0)(
  'explains that the program refuses to skip its questions for an administrator',
  async () => {
    bed = await openAgentBed()
    const agent = await bed.createAgent('s1')
    vi.spyOn(process, 'geteuid').mockReturnValueOnce(1000)
    expect(errorsIn(await readTurn(agent.chat('Hello')))).toMatchObject([{ code: 'root_refused', canRetry: false }])
  },
)
