/*
 * Runs the workflow service with its SQLite store on fake timers, while the tests play the part of
 * the app queue and the AI. A typical test starts a run, ends its app tasks through the bridge,
 * moves the clock on by one poll, and then checks the stored run, the submitted apps and the
 * notices. The tasks are named t1, t2 and so on in the order of submission. Calling startProgram
 * again on the same store acts out a restart.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { WorkflowDefinition, WorkflowStepDefinition } from '../../../common/workflows/workflow-run'
import { OwedResults } from '../../apps/bridge/owed-results'
import { manifestWith, openPartners, queueItem } from '../testing'
import { AppRunner } from './app-runner'
import { POLL_INTERVAL_MS, POLL_TIMEOUT_MS } from './task-follower'
import { resolveValue } from './templates'
import { SqliteWorkflowRunStore } from './workflow-run-store'
import { WorkflowService } from './workflow-service'

let partners: Awaited<ReturnType<typeof openPartners>>
let bridge: typeof partners.bridge
let store: SqliteWorkflowRunStore
let service: WorkflowService
let notices: string[]
/**
 * Made once for all tests, unlike the rest, so a test with a transform sets the reply itself.
 */
const runAiTransform = vi.fn<(sessionId: string, prompt: string) => Promise<string>>()

/**
 * A second call replaces the service but keeps the store, the bridge and the notices. Stop the old
 * service first, or both would follow the same runs.
 */
const startProgram = () => {
  const sessionBridge = {
    runAiTransform,
    notifyWorkflowComplete: async (_: unknown, text: string) => void notices.push(text),
  }
  service = new WorkflowService({ bridge, store, sessionBridge, appRunner: new AppRunner(bridge) })
  service.resumeStoredRuns()
}

beforeEach(async () => {
  partners = await openPartners({ app: manifestWith(), strict: manifestWith({ required: ['url'] }) })
  bridge = partners.bridge
  store = new SqliteWorkflowRunStore(partners.database)
  notices = []
  // Must come before startProgram, so that the timers of the service are fake ones.
  vi.useFakeTimers()
  startProgram()
})
afterEach(() => vi.useRealTimers())

/**
 * The label equals the id, which is why errors of a run read like "a: No page".
 */
const step = (id: string, more: Partial<WorkflowStepDefinition> = {}): WorkflowStepDefinition => ({
  id,
  type: 'app_run',
  label: id,
  appCode: 'app',
  ...more,
})
/**
 * The async variant also lets pending promises go on, which submitting and saving need.
 */
const poll = () => vi.advanceTimersByTimeAsync(POLL_INTERVAL_MS)
/**
 * Has no sessionId, so "chat" is the owner that notices, owed results and keys go by.
 */
const request = (steps: WorkflowStepDefinition[], bindings?: WorkflowDefinition['bindings']) => ({
  definition: { goal: 'Goal', steps, bindings },
  conversationTaskId: 'chat',
  agentId: '',
  wkpCode: 'W1',
})

/** Gives a way to look at the run as it is stored. */
async function start(...definition: Parameters<typeof request>) {
  // The poll after the start gives the first steps time to be submitted. What comes back is a
  // function, because a run is a snapshot and later checks need a fresh one. It uses the current
  // service, so it also works after a restart.
  const { id } = service.startWorkflow(request(...definition))
  await poll()
  return () => service.getWorkflowRun(id) ?? expect.fail()
}

async function end(...outcome: Parameters<typeof bridge.end>) {
  bridge.end(...outcome)
  await poll()
}

/** A reference to the outputs of a step. */
const ref = (path: string) => `\${${path}}`

it('hands results down a chain, closes Chrome with its last app and tells the chat once', async () => {
  const run = await start(
    [step('a'), step('b', { dependsOn: ['a'], runParams: { note: `of ${ref('a.outputs.count')}` } })],
    [{ fromStepId: 'a', fromPath: 'outputs.items[].url', toStepId: 'b', toParam: 'urls', mode: 'batch' }],
  )
  const outputs = { count: 2, items: [{ url: 'x' }, { url: 'y' }] }
  // The outputs are there but the task still runs, so the step mustn't end and b mustn't start.
  await end('t1', outputs, 'running')
  expect(bridge.submitted).toHaveLength(1)
  await end('t1', outputs)
  // The first app leaves Chrome open because b is still pending, and b closes it as the last one.
  // The binding collects the url of each item into one list.
  expect(bridge.submitted).toMatchObject([
    { is_close_chrome: 0, triggerType: 'agent', enqueueMode: 'append', notifySessionOnComplete: false },
    { is_close_chrome: 1, runParams: { note: 'of 2', urls: ['x', 'y'] } },
  ])
  // Sets the clock back a minute while b runs. The duration is then 0 rather than negative.
  vi.setSystemTime(Date.now() - 60_000)
  await end('t2', { ok: true })
  // One poll more than needed, to show that the notice isn't sent twice.
  await poll()
  expect(run()).toMatchObject({ status: 'completed', steps: [{ appRunTaskId: 't1', outputs }, { durationMs: 0 }] })
  expect(notices).toEqual([expect.stringMatching(/status="completed">.*"finalOutputs": {\s+"b": {\s+"ok": true/s)])
  const ledger = partners.database.read(connection =>
    connection.prepare('SELECT kind, status FROM execution_runs').all(),
  )
  expect(ledger).toEqual([{ kind: 'workflow', status: 'succeeded' }])
})

it('skips what depends on a failed step, and ends when the other branch has', async () => {
  const run = await start([step('a'), step('b'), step('c', { dependsOn: ['a', 'b'] }), step('d', { dependsOn: ['c'] })])
  // c is skipped at once although b still runs, and d along with it, as it waits for c.
  await end('t1', 'No page')
  expect(run().steps.map(({ status }) => status)).toEqual(['failed', 'running', 'skipped', 'skipped'])
  expect(notices).toEqual([])
  await end('t2', {})
  expect(notices).toEqual([expect.stringMatching(/status="failed">.*"error": "a: No page"/s)])
  // When a and b started, c was still pending, so neither was told to close Chrome. The cleanup at
  // the end of the run has to do it.
  expect(bridge.browserStops).toBe(1)
})

// In the first case the definition itself keeps Chrome open. In the second the queue holds a task
// that isn't the run's own, so the cleanup leaves the browser alone. The notice goes out either
// way.
it.each([
  ['its only app asked to keep it', 0, []],
  ["somebody else's run is there", 1, [queueItem('manual')]],
] as const)('leaves Chrome open when %s', async (_, is_close_chrome, queue) => {
  partners.world.queue = [...queue]
  await start([step('a', { is_close_chrome })])
  await end('t1', {})
  expect([notices.length, bridge.browserStops]).toEqual([1, 0])
})

// In the third case no step z exists, so the reference stays as written and is reported with its
// path. In the last one an empty items list fails the step although urls has an entry.
it.each<[Partial<WorkflowStepDefinition>, string]>([
  [{ appCode: 'strict' }, 'APP 参数校验失败：缺少必填参数：url'],
  [{ appCode: 'gone' }, '工作区应用不存在'],
  [{ runParams: { filters: [{ name: ref('z.output') }] } }, 'runParams.filters[0].name 仍包含未解析模板'],
  [
    { type: 'for_each_app_run', runParams: { urls: ['x'], items: [] } },
    'requires a non-empty items/urls/list parameter',
  ],
])('fails the step %o without running it', async (more, error) => {
  const run = await start([step('a', more)])
  expect(run()).toMatchObject({ status: 'failed', steps: [{ error: expect.stringContaining(error) }] })
  expect(bridge.submitted).toEqual([])
})

it.each([
  [[], 'no steps'],
  [[step('a'), step('a')], 'used twice'],
  [[step('a', { dependsOn: ['z'] })], 'unknown step'],
  [[step('a'), step('b', { dependsOn: ['c'] }), step('c', { dependsOn: ['b'] })], 'wait for each other'],
  [[step('a', { type: 'ai_transform' })], 'missing prompt'],
])('stores no run that could never end (%#)', (steps, error) => {
  // The definition is refused before the first save, so the list stays empty.
  expect(() => service.startWorkflow(request(steps))).toThrow(error)
  expect(service.listWorkflowRunsBySession('chat')).toEqual([])
})

it.each([
  ['failed', '运行日志'],
  ['cancelled', '已取消'],
] as const)('gives a reason for a run that has %s without a receipt', async (status, reason) => {
  const run = await start([step('a')])
  // The task has ended without a receipt, so the error can't come from there and has to be made up
  // from the status.
  bridge.taskStates.set('t1', { status, receipt: null })
  await poll()
  expect(run().steps[0]?.error).toContain(reason)
})

it('gives up on a task that nobody knows at once, and on one that never ends after ten minutes', async () => {
  const run = await start([step('a'), step('b')])
  bridge.taskStates.delete('t1')
  // The clock jumps eight hours without any timer firing, as after a sleep. The second step has to
  // survive this: its timeout counts the time spent polling, hence 602s in the message and not
  // hours.
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  await poll()
  expect(run().steps).toMatchObject([{ error: '任务不存在，可能已被移出队列' }, { status: 'running' }])
  await vi.advanceTimersByTimeAsync(POLL_TIMEOUT_MS)
  expect(run().steps[1]?.error).toBe('Task timed out after 602s')
})

it('runs the items of a list in turn, counts those that fail, and loses none to a failed save', async () => {
  // The second entry gives no url and fails the check of the "strict" app, so it is never
  // submitted. The tasks t1, t2 and t3 therefore belong to the indexes 0, 2 and 3.
  const urls = ['x', '', { url: 'y' }, 'z']
  const run = await start([step('a', { type: 'for_each_app_run', appCode: 'strict', runParams: { url: urls } })])
  // Hits the save of the first item's outcome. No second app is submitted at that poll, and the
  // next poll tries again.
  vi.spyOn(store, 'saveWorkflowRun').mockImplementationOnce(() => expect.fail('The disk is full.'))
  await end('t1', { n: 1 })
  expect(bridge.submitted).toHaveLength(1)
  await poll()
  await end('t2', 'Dead')
  await end('t3', { n: 3 }, 'completed', ['一页没有打开'])
  expect(bridge.submitted).toMatchObject([
    { is_close_chrome: 0, runParams: { url: 'x', item: 'x', itemIndex: 0, value: 'x' } },
    { is_close_chrome: 0, runParams: { url: 'y', itemIndex: 2 } },
    { is_close_chrome: 1, runParams: { url: 'z' } },
  ])
  // Of four items, index 1 failed its check and index 2 its run, which makes two failures. The
  // outputs list just the successes, so their positions aren't the indexes of the items.
  expect(run().steps[0]?.outputs).toEqual({
    total: 4,
    succeeded: 2,
    failed: 2,
    outputs: [{ n: 1 }, { n: 3 }],
    errors: [
      { index: 1, error: expect.stringContaining('缺少必填参数') },
      { index: 2, error: 'Dead' },
    ],
    warnings: ['一页没有打开'],
  })
  // The step has no receipt of its own, so the notice takes the warnings from its outputs. The
  // pattern wants them among the steps, ahead of the payload.
  expect(notices.join()).toMatch(/"steps": .*"warnings": \[\s*"一页没有打开".*"payload"/s)
})

// A fenced block counts before loose braces, and its tag may be in capitals: "{so}" is passed over
// for the block after it. Broken JSON fails the step with the start of the reply in the error.
it.each([
  ['Here: ```json\n{broken}\n``` no', { error: expect.stringContaining('did not return a JSON object: Here') }],
  ['{so} ```JSON\n{"top":"x"}\n```', { outputs: { top: 'x' } }],
])('reads the transform "%s"', async (reply, outcome) => {
  runAiTransform.mockResolvedValue(reply)
  const run = await start([
    step('a'),
    step('b', { type: 'ai_transform', dependsOn: ['a'], prompt: `Pick of ${ref('a.output')}` }),
  ])
  await end('t1', { n: 1 })
  // A reference to all outputs inside a text becomes JSON, here {"n":1}.
  expect(runAiTransform).toHaveBeenLastCalledWith('chat', expect.stringContaining('当前步骤指令：Pick of {"n":1}'))
  expect(run().steps[1]).toMatchObject(outcome)
})

it('keeps the instruction of a transform short, whatever an app has read', async () => {
  runAiTransform.mockResolvedValue('{}')
  const prompt = `Sum up ${ref('a.outputs.text')} in German`
  await start([step('a'), step('b', { type: 'ai_transform', dependsOn: ['a'], prompt })])
  await end('t1', { text: 'x'.repeat(1_000_000) })
  const [, sent = ''] = runAiTransform.mock.lastCall ?? []
  // The words after the reference are still there, so the long value was cut and not the finished
  // instruction.
  expect(sent).toContain('chars] in German')
  expect(sent.length).toBeLessThan(80_000)
})

it('writes no outcome at the quit, and after it follows app runs and repeats nothing', async () => {
  // Never settles, so the transform is still under way when the service stops.
  runAiTransform.mockReturnValue(new Promise(() => {}))
  const run = await start([
    step('think', { type: 'ai_transform', prompt: 'Hm' }),
    step('single'),
    step('each', { type: 'for_each_app_run', runParams: { urls: ['x', 'y'] } }),
  ])
  // From here on both tasks end while nobody follows them. Their outcomes wait at the bridge.
  service.stop()
  bridge.end('t1', { n: 1 })
  await end('t2', { n: 2 })
  expect(run().steps.map(({ status }) => status)).toEqual(['running', 'running', 'running'])

  startProgram()
  await poll()
  const interrupted = { error: '应用已重启，该步骤已中断，请重新发起。' }
  // The single app run is found again by its task id and keeps its outcome. The transform and the
  // list can't be resumed and end with an error, which makes the run failed.
  expect(run()).toMatchObject({ status: 'failed', steps: [interrupted, { outputs: { n: 1 } }, interrupted] })
  // The two submissions are those from before the stop, so the second url was not started after
  // the restart.
  expect([bridge.submitted.length, notices.length]).toEqual([2, 1])
})

it('starts without a run that a bad disk has changed, and goes on with the others', async () => {
  const damaged = await start([step('a')])
  const sound = await start([step('b', { appCode: 'strict', runParams: { url: 'u' } })])
  service.stop()
  // Leaves valid JSON without a "steps" list. The store throws for this run and leaves it out,
  // while the other run, with task t2, goes on.
  partners.database.transaction(connection =>
    connection.prepare('UPDATE workflow_runs SET definition_json = \'{"stepz":[]}\' WHERE id = ?').run(damaged().id),
  )
  startProgram()
  await end('t2', { n: 2 })
  expect(sound()).toMatchObject({ status: 'completed' })
})

it('says after a restart which items of a list are done', async () => {
  const run = await start([step('each', { type: 'for_each_app_run', runParams: { urls: ['x', 'y', 'z', 'w'] } })])
  await end('t1', { n: 1 })
  await end('t2', 'broken')
  // A list writes its progress into the outputs while it is still running. The message after the
  // restart draws its numbers from there.
  expect(run().steps).toMatchObject([{ status: 'running', outputs: { total: 4, succeeded: 1, failed: 1 } }])
  service.stop()
  startProgram()
  await poll()
  // Two of four items were done and the third had been submitted, so it is named as possibly half
  // done.
  expect(run().steps).toMatchObject([
    {
      error: expect.stringContaining('共 4 项，前 2 项已经处理过（失败 1 项），第 3 项可能只做了一半。请只对剩下的项'),
    },
  ])
  expect(run().steps[0]?.receipt).toBeUndefined()
})

it('stores with its end what the chat is owed, in case the notice is cut off', async () => {
  const owed = new OwedResults(partners.database)
  await start([step('a')])
  expect(owed.list()).toEqual([])
  await end('t1', {})
  // Still listed although the notice has gone out, since the entry is stored in the same
  // transaction as the end of the run.
  expect(owed.list()).toMatchObject([{ sessionId: 'chat', lastWord: expect.stringContaining('「Goal」已经运行完了') }])
})

it("starts once for an owner's key, also when that run has ended", async () => {
  // The key contains the separator itself and must come back whole from the store.
  const keyed = { ...request([step('a')]), idempotencyKey: 'k::1' }
  const { id } = service.startWorkflow(keyed)
  await poll()
  await end('t1', {})
  expect(service.startWorkflow(keyed)).toMatchObject({ id, status: 'completed', idempotencyKey: 'k::1' })
  // Another conversation is another owner, so the same key starts a new run.
  expect(service.startWorkflow({ ...keyed, conversationTaskId: 'other' }).id).not.toBe(id)
})

// A lone reference gives the list itself, and one within a text gives its JSON. An inherited name
// such as "constructor" counts as missing: the member is dropped, while a list holds null to keep
// its positions. An unknown step leaves the text as written. In the last case the output contains
// a reference too, which is not resolved in turn.
it.each([
  [ref('a.outputs.list'), [1]],
  [`see ${ref('a.outputs.list')}`, 'see [1]'],
  [{ gone: ref('a.outputs.constructor'), list: [ref('a.outputs.none')] }, { list: [null] }],
  [ref('b.output'), ref('b.output')],
  [`${ref('page.output')}!`, `{"text":"${ref('a.outputs.list')}"}!`],
])('resolves %o', (value, resolved) => {
  const outputs = new Map(Object.entries({ a: { list: [1] }, page: { text: ref('a.outputs.list') } }))
  expect(resolveValue(value, outputs)).toStrictEqual(resolved)
})
