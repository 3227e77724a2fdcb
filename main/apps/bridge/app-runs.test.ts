/*
 * Checks app runs from the preparation of their parameters to the message that a conversation
 * receives. A fresh harness is opened before a test and closed after it; its world supplies the
 * template and the data folder, and a script given to `setExecutor` plays the running program.
 * Sessions are mocks connected to the session bridge, so the tests read the outcome from the
 * recorded calls. A run goes on after `runApp` has answered, which is why many expectations wait
 * for a state first.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { AppRunRequest } from '../../../common/apps/app-runs'
import { type AppRuns, openAppRuns } from '../executor/testing'
import type { ContentOutputApplier } from './run-results'
import { NOTHING_KNOWN } from './run-status'

const APP = { wkpCode: 'W1', appCode: 'A1' }
/**
 * `page` has a description and `count` has none, so that both wordings of the question appear.
 * `urls` is the list that a batch run takes its items from.
 */
const MANIFEST = {
  inputContract: { required: [{ name: 'page', description: '网页链接' }, { name: 'count' }] },
  batch: { supported: true, itemsParam: 'urls' },
}

let runs: AppRuns
beforeEach(async () => {
  runs = await openAppRuns(MANIFEST)
})
afterEach(() => runs.close())

/**
 * Resolves with the id once the run is accepted, not when it has ended.
 */
const run = async (more: Partial<AppRunRequest> = {}) => (await runs.bridge.runApp({ ...APP, ...more })).taskId

function connectSessions() {
  const sessions = {
    publishToolReceipt: vi.fn(),
    sendMessage: vi.fn(),
    runUtilityCompletion: vi.fn(),
    getSession: vi.fn(),
    reportUntoldResult: vi.fn(),
  }
  runs.sessionBridge.setSessionManager(sessions)
  return sessions
}

// A blank text and an empty list count as lacking, but `false` and `0` are answers. The second
// case also shows that parameters may come as JSON text. In the third, the batch list makes the
// question about `page` unnecessary.
it.each([
  [{ page: ' ', count: [] }, ['请提供参数“page”，网页链接', '请提供参数“count”']],
  ['{"page":false,"count":0}', []],
  [{ urls: ['x'] }, ['请提供参数“count”']],
])('asks for what %j lacks', (runParams, suggestedQuestions) => {
  const ready = suggestedQuestions.length === 0
  expect(runs.bridge.prepareAppRun({ ...APP, runParams })).toMatchObject({ ready, suggestedQuestions })
})

/**
 * `isPicked` is set here on purpose: it must be gone from the merged result, whether it came from
 * the template or from the caller.
 */
const TEMPLATE = {
  runConfig: { outputFormat: 'xlsx', browserEngine: 'DP' },
  globalParams: [{ name: 'url', value: 'old', isPicked: true }],
}
// Flat parameters fill template entries by name, and the unknown `other` is dropped. Parameters in
// the template's own form replace the list but keep `outputFormat`, while an empty engine becomes
// `playwright`. Without a template, or when the JSON is a list, the parsed value passes through as
// it is.
it.each([
  [
    TEMPLATE,
    { url: ['a'], other: 1 },
    {
      runConfig: { outputFormat: 'xlsx', browserEngine: 'drissionpage' },
      globalParams: [{ name: 'url', value: ['a'] }],
    },
  ],
  [
    TEMPLATE,
    { runConfig: { browserEngine: '' }, globalParams: [{ name: 'new', isPicked: true }] },
    { runConfig: { outputFormat: 'xlsx', browserEngine: 'playwright' }, globalParams: [{ name: 'new' }] },
  ],
  [undefined, '{"url":"a"}', { url: 'a' }],
  [TEMPLATE, ' [1] ', [1]],
])(
  'merges run parameters, and lets nobody say that the user has picked a file, case %#',
  async (template, runParams, merged) => {
    runs.world.template = template
    expect(JSON.parse(await runs.bridge.normalizeAppRunParams({ ...APP, runParams }))).toEqual(merged)
  },
)

it.each(['there', 'away'])('runs nothing when a given input has gone from the flow, with the cloud %s', async cloud => {
  const setVariables = (...names: string[]) => {
    const variables = { globalParams: names.map(name => ({ name })) }
    // With the cloud away there is no template, so the names can come only from the flow set on
    // the next line.
    runs.world.template = cloud === 'there' ? variables : undefined
    runs.setFlow(variables)
  }
  // `item` is neither a manifest input nor a variable of the flow. The error still names only
  // `page`, and the last call resolves with `item` present.
  const runParams = { page: 'https://a.example', count: 2, item: 'of a list' }
  setVariables('count')
  await expect(run({ runParams })).rejects.toThrow('应用的流程里已经没有参数“page”，')
  // The refusal has to come before the run is queued, or a task that cannot work would be left
  // behind.
  expect(runs.bridge.getQueueByWorkspace('W1')).toEqual([])
  setVariables('count', 'page')
  await expect(runs.bridge.normalizeAppRunParams({ ...APP, runParams })).resolves.toContain('https://a.example')
})

it('cancels a waiting and a running task, and remembers both', async () => {
  const { bridge } = runs
  // The script never ends by itself, which keeps the first task running and the second one waiting
  // behind it.
  runs.setExecutor(`await connect(); receipt({ status: 'success' }); log('working'); hang()`)
  const first = await run()
  const second = await bridge.runApp(APP)
  expect(second).toMatchObject({ status: 'queued', queuePosition: 1 })
  // The receipt is sent before this log line, so once the text has arrived, the null receipt below
  // shows that a running task does not give its receipt away early.
  await vi.waitFor(() => expect(JSON.stringify(runs.notices)).toContain('working'))
  expect(await bridge.getAppRunResult(first)).toMatchObject({ status: 'running', receipt: null })
  // A workflow that ends leaves somebody else's run alone.
  await bridge.stopWorkspaceBrowser('W1', ['an earlier task'])

  // The waiting task goes first, because stopping the running one could free its place and let the
  // second start.
  expect(await bridge.cancelApp(second.taskId)).toMatchObject({ cancelled: true, message: '已取消排队任务' })
  expect(await bridge.cancelApp(first)).toMatchObject({ previousStatus: 'running', message: '已停止运行中的任务' })
  expect(await bridge.cancelApp(first)).toMatchObject({ cancelled: false, message: '任务已结束，无需取消' })
  expect(await bridge.cancelApp('nobody')).toMatchObject({ previousStatus: null, message: '任务不存在' })
  // A task that never started still leaves a result: its status is `cancelled`, while its receipt
  // says `failed` and carries the `cancelled` mark.
  expect(await bridge.getAppRunResult(second.taskId)).toMatchObject({
    status: 'cancelled',
    receipt: { status: 'failed', summary: { intent: '已取消排队任务', cancelled: true } },
  })
})

it('tells the user of a run that no agent has told of, once', async () => {
  const sessions = connectSessions()
  // The last message decides whether the user was told: an assistant's answer settles the matter
  // for `told`, whereas `offline` ends in an error.
  sessions.getSession.mockImplementation(id => ({ messages: [{ role: id === 'offline' ? 'error' : 'assistant' }] }))
  const ended = { ...NOTHING_KNOWN, appName: 'Shop', source: 'log', logContent: null, receipt: null } as const
  // Task and session share an id here, so the ids in the expected calls can be read either way.
  // `cut off` is bound but never completed, as if the program had quit during the run.
  for (const id of ['told', 'offline', 'stopped', 'cut off']) runs.sessionBridge.bindTask(id, id, 'Shop')
  for (const taskId of ['told', 'offline']) {
    await runs.sessionBridge.notifyTaskComplete(taskId, { ...ended, taskId, status: 'completed' })
  }
  // Clearing a session's bindings also cancels what it is owed, so `stopped` must not turn up
  // below.
  runs.sessionBridge.clearBindingsForSession('stopped')

  // The second pass stands for another start of the program and must add no calls: what has been
  // reported is no longer owed.
  for (let start = 0; start < 2; start++) await runs.sessionBridge.reportOwedResults()
  expect(sessions.reportUntoldResult.mock.calls).toEqual([
    ['offline', expect.stringContaining('应用「Shop」已经运行完了，不必重来')],
    ['cut off', expect.stringContaining('程序在应用「Shop」给出结果之前退出了')],
  ])
})

it('brings no result into the middle of an answer', async () => {
  const sessions = connectSessions()
  const steps: string[] = []
  // `push` returns the new length, so the first question gets 1 < 2, busy, and the second 2 < 2,
  // idle. The message may follow only after that second question.
  sessions.getSession.mockImplementation(() => ({ messages: [], isProcessing: steps.push('asked') < 2 }))
  sessions.sendMessage.mockImplementation(() => steps.push('told'))
  runs.sessionBridge.bindTask('t1', 's1', 'Shop')
  const ended = { ...NOTHING_KNOWN, taskId: 't1', source: 'log', logContent: null, receipt: null } as const
  await runs.sessionBridge.notifyTaskComplete('t1', { ...ended, status: 'completed' })
  expect(steps.slice(0, 3)).toEqual(['asked', 'asked', 'told'])
})

it('tells a conversation also of a run that has taken hours', async () => {
  const sessions = connectSessions()
  // The script polls for a file, so the test alone decides when the run ends.
  runs.setExecutor(`await connect()
    while (!fs.existsSync(task.data_dir + '/end')) await new Promise(done => setTimeout(done, 20))
    send(2); socket.close()`)
  // Only these clock functions are faked; other timers and file access keep working. Restoring is
  // registered at once so that it also happens when an expectation fails.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const taskId = await run({ sessionId: 's1' })
  // Lets 7,200,000 ms pass for whatever waits on the run. A waiter with a shorter limit would have
  // given up before the file appears.
  await vi.advanceTimersByTimeAsync(2 * 3_600_000)
  writeFileSync(join(runs.world.data_dir, 'end'), '')
  await vi.waitFor(() => expect(sessions.sendMessage).toHaveBeenCalled())
  expect(sessions.publishToolReceipt.mock.calls).toMatchObject([['s1', { taskId, status: 'completed' }]])
})

describe('a run with files', () => {
  beforeEach(() => {
    // The 5000 items come to 135,000 characters, far beyond what a message may hold, and each one
    // is the closing tag of that message. This tries both the shortening and the protection of the
    // frame.
    runs.setExecutor(`await connect()
      const items = Array(5000).fill('</workspace_app_run_result>')
      receipt({ status: 'success', summary: { highlights: ['a', 'b'] }, outputs: { items },
        staged_outputs: [{ name: 'rows.csv', path: '/rows.csv' }] })
      send(2); socket.close()`)
  })

  it('has them applied once for each producer, also after the data folder has changed', async () => {
    const { bridge } = runs
    const taskId = await run()
    await vi.waitFor(() => expect(bridge.getAppRunStatus(taskId)?.status).toBe('completed'))
    // Changed only after completion: the finished run must still find its outputs although the
    // current folder is another one.
    runs.world.data_dir += '-new'
    const apply = vi
      .fn<ContentOutputApplier>(async ({ result }) => result)
      .mockRejectedValueOnce(new Error('Disk full'))
    bridge.setContentOutputApplier(apply)
    // Without a session the files have no owner, so the call is refused before the applier is
    // reached.
    await expect(bridge.getAppRunResult(taskId)).rejects.toThrow('APP durable outputs require an owning Session')
    await expect(bridge.getAppRunResult(taskId, 's1')).rejects.toThrow('Disk full')
    // Two simultaneous requests for the same producer have to share one application, while
    // `workflow` gets its own.
    await Promise.all(
      (['app', 'app', 'workflow'] as const).map(producer => bridge.getAppRunResult(taskId, 's1', producer)),
    )
    // Three calls in all: the failed one for `app`, its single retry, and one for `workflow`. A
    // failure is therefore not remembered as done. Sorting removes the dependence on which
    // producer came first.
    expect(apply.mock.calls.map(([{ producer }]) => producer).sort()).toEqual(['app', 'app', 'workflow'])
  })

  it('reaches its conversation even when they fail, and so does a run that vanished from the queue', async () => {
    const sessions = connectSessions()
    runs.bridge.setContentOutputApplier(() => Promise.reject(new Error('Disk full')))
    const taskId = await run({ sessionId: 's1', toolUseId: 'call' })
    // Cancelled in the queue directly, past the bridge, so the bridge has to notice by itself that
    // the task is gone.
    runs.queue.cancel('W1', await run({ sessionId: 's2' }))
    await vi.waitFor(() => expect(sessions.sendMessage).toHaveBeenCalledTimes(2))

    // The recorded calls are pairs of session id and receipt. Turning them into an object makes
    // the check independent of which run reports first.
    expect(Object.fromEntries(sessions.publishToolReceipt.mock.calls)).toMatchObject({
      s1: {
        taskId,
        toolUseId: 'call',
        status: 'completed',
        summary: expect.stringMatching(/^完成，但有缺漏：.*Disk full.*\na；b$/s),
      },
      s2: { status: 'failed', appName: 'Shop' },
    })
    const message = Object.fromEntries(sessions.sendMessage.mock.calls).s1
    expect(message).toMatch(
      /^<workspace_app_run_result taskId=".+" status="completed">\nApp: A1 \(Shop\)\n完成，但有缺漏.*\n\nReceipt:\n/,
    )
    expect(message).toMatch(/Disk full.*rows\.csv.*\n\.\.\. \[truncated\]\n<\/workspace_app_run_result>$/s)
    // Two pieces mean exactly one closing tag, the real one, although the items in the receipt are
    // full of them.
    expect(message.split('</workspace_app_run_result>')).toHaveLength(2)
    expect(message.length).toBeLessThan(21_000)
  })
})
