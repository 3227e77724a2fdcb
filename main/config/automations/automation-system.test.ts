/*
 * Drives the automation engine end to end against a state store installed afresh for each test,
 * with a webhook server started by the test as the remote side. A test writes a configuration with
 * `store`, builds a system on it, and reads the outcome from callbacks, received requests or the
 * database. The configuration has to be stored before `startSystem` runs, because the constructor
 * loads it. Tests that depend on time fake only the clock functions they need and move them by
 * hand.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { installStructuredStateStore } from '../structured-state/testing'
import { AutomationSystem, type AutomationSystemOptions } from './automation-system'
import type { PendingPrompt } from './prompt-handler'
import { RetryScheduler } from './retry-scheduler'
import { startWebhookServer } from './testing'

const MINUTE = 60_000
const ROOT = '/ws'
/** For a test whose requests may outlive it. */
const OTHER_ROOT = '/other'

/**
 * Replaced before each test. The helpers below read it when called, so they work only inside a
 * test.
 */
let installed: ReturnType<typeof installStructuredStateStore>

beforeEach(() => {
  installed = installStructuredStateStore(ROOT, OTHER_ROOT)
  installed.database.transaction(connection => {
    connection.exec(`INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
                     VALUES ('s1', '${ROOT}', '{}', 1, 1)`)
  })
})

afterEach(() => {
  // Tests switch to fake timers and stubbed variables without undoing it, so this keeps a failed
  // one from affecting the next.
  vi.useRealTimers()
  vi.unstubAllEnvs()
  installed.database.close()
})

const store = (automations: object, root = ROOT) =>
  installed.store.saveWorkspaceDomain(root, 'automations', { automations })

/**
 * The options are spread last so that a test can replace the workspace root. Disposal is
 * registered here, which stops a scheduler even when an assertion fails.
 */
function startSystem(options: Partial<AutomationSystemOptions> = {}) {
  const system = new AutomationSystem({ workspaceRootPath: ROOT, workspaceId: 'ws', ...options })
  onTestFinished(() => system.dispose())
  return system
}

/**
 * `pluck` yields the bare column value instead of a row object, so callers get JSON texts to
 * parse. The table name is put into the SQL because a name can't be a bound parameter.
 */
const rowsOf = (table: string) =>
  installed.database.read(connection => connection.prepare(`SELECT payload_json FROM ${table}`).pluck().all())

it('turns the changes of a session into prompts and records every event', async () => {
  // Listed twice in matcher 'a', so one added label must give two equal prompts in a single batch.
  const go = { type: 'prompt', prompt: 'Fix $DRELLIS_LABEL in "$DRELLIS_SESSION_NAME" with @Git', model: 'm' }
  store({
    LabelAdd: [
      { id: 'a', matcher: '^bug$', labels: ['from::$DRELLIS_SESSION_ID'], permissionMode: 'ask', actions: [go, go] },
    ],
    SessionStatusChange: [{ id: 'b', name: 'Done', matcher: 'done', actions: [{ type: 'prompt', prompt: 'Next' }] }],
  })
  const prompts: PendingPrompt[][] = []
  const system = startSystem({ onPromptsReady: ready => prompts.push(ready) })
  expect(system.getActionCount()).toBe(3)

  // The baseline for the differences: against it, 'bug' is added, 'a' is removed and 'x' stays,
  // which raises no event.
  system.setInitialSessionMetadata('s1', { labels: ['a', 'x'], sessionStatus: 'todo' })
  const next = { labels: ['x', 'bug'], sessionStatus: 'done', sessionName: 'My "chat"', isFlagged: true }
  // Both calls start before either settles. The first remembers the new state before its first
  // await, so the second finds no difference and answers an empty list.
  const updates = await Promise.all([
    system.updateSessionMetadata('s1', next),
    system.updateSessionMetadata('s1', next),
  ])
  expect(updates).toEqual([['LabelAdd', 'LabelRemove', 'FlagChange', 'SessionStatusChange'], []])

  const fix = {
    matcherId: 'a',
    automationName: '@Git prompt',
    prompt: 'Fix bug in "My \\"chat\\"" with @Git',
    mentions: ['git'],
    labels: ['from::s1'],
    permissionMode: 'ask',
    llmConnection: undefined,
    model: 'm',
  }
  // One batch arrives per event that has matching prompts. The label removal and the flag change
  // have no automation, so they add no batch, yet they appear among the recorded events below.
  expect(prompts).toEqual([[fix, fix], [expect.objectContaining({ automationName: 'Done', prompt: 'Next' })]])
  expect(rowsOf('automation_events').map(row => JSON.parse(String(row)))).toMatchObject([
    { type: 'LabelAdd', sessionId: 's1', data: { label: 'bug', labels: ['x', 'bug'] } },
    { type: 'LabelRemove', data: { label: 'a' } },
    { type: 'FlagChange', data: { isFlagged: true } },
    { type: 'SessionStatusChange', data: { oldState: 'todo', newState: 'done' } },
  ])
})

it('keeps its automations when the stored ones become invalid, and none at the start', async () => {
  store({ PreToolUse: [{ matcher: 'Bash', actions: [{ type: 'prompt', prompt: 'Go' }] }] })
  const system = startSystem()
  // Counts matches against the configuration in force, which makes it a probe for whether a reload
  // took effect.
  const countMatches = () => system.executeAgentEvent('PreToolUse', { tool_name: 'Bash' })
  store({ PreToolUse: [{ actions: [] }] })
  expect(system.reloadConfig()).toEqual({
    success: false,
    automationCount: 0,
    errors: ['automations.PreToolUse.0.actions: At least one action required'],
  })
  expect(await countMatches()).toBe(1)
  // A new system has no earlier configuration to fall back on, so the same invalid one leaves it
  // with no actions.
  expect(startSystem().getActionCount()).toBe(0)
  // Empty but valid, so unlike the invalid one it does replace what was running.
  store({})
  expect(system.reloadConfig()).toEqual({ success: true, automationCount: 0, errors: [] })
  expect(await countMatches()).toBe(0)
})

it('runs scheduled automations although a webhook of the minute before hangs', async () => {
  const { url } = await startWebhookServer({ never: true })
  const everyMinute = {
    cron: '* * * * *',
    actions: [
      { type: 'webhook', url },
      { type: 'prompt', prompt: '$DRELLIS_LOCAL_TIME' },
    ],
  }
  store({ SchedulerTick: [everyMinute] }, OTHER_ROOT)
  // Only these three are faked, so network I/O keeps running on real callbacks. Starting at
  // 10:15:42, two minutes of advance end at 10:17:42 and cross exactly two minute boundaries.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: new Date('2026-03-01T10:15:42Z') })
  const times: string[] = []
  const system = startSystem({
    workspaceRootPath: OTHER_ROOT,
    enableScheduler: true,
    onPromptsReady: ([prompt]) => times.push(prompt?.prompt ?? ''),
  })
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  // Only the minutes are compared, because the local hour depends on the machine's time zone.
  expect(times.map(time => time.slice(-3))).toEqual([':16', ':17'])
  system.dispose()
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(times).toHaveLength(2)
})

it('repeats a failed webhook over hours and stores no secret', async () => {
  vi.stubEnv('DRELLIS_WH_TOKEN', 'top-secret')
  const { url, requests, answer } = await startWebhookServer({ status: 503 })
  const action = {
    type: 'webhook',
    url: `${url}/$DRELLIS_WH_TOKEN?key=$DRELLIS_WH_TOKEN`,
    headers: { 'X-Key': '$DRELLIS_WH_TOKEN' },
    body: { session: '$DRELLIS_SESSION_NAME' },
  }
  store({ FlagChange: [{ id: 'hook', actions: [action] }] })
  // Holds quotes and the text of a variable. Both must reach the server literally, so the value
  // needs JSON escaping and must not be expanded a second time.
  const sessionName = 'say "hi" $DRELLIS_WH_TOKEN'
  await startSystem().updateSessionMetadata('s1', { isFlagged: true, sessionName })

  const history = () => installed.store.listAutomationHistory(ROOT, 'hook')
  const queue = () => installed.store.loadAutomationRetryQueue(ROOT)
  expect(requests).toHaveLength(3)
  const webhook = { method: 'POST', url: `${url}/***`, statusCode: 503, attempts: 3 }
  expect(history()).toMatchObject([{ ok: false, webhook }])
  // The queue keeps the action with its variables unexpanded and a masked address, so the secret
  // has to be filled in again at each retry.
  expect(queue()).toMatchObject([{ matcherId: 'hook', action, expandedUrl: `${url}/***`, deferredAttempt: 0 }])

  const retries = new RetryScheduler({ workspaceRootPath: ROOT })
  // The test calls `tick` itself, so only the date is faked and the requests keep their real
  // timers.
  vi.useFakeTimers({ toFake: ['Date'] })
  const tickAfter = async (minutes: number) => {
    vi.setSystemTime(Date.now() + minutes * MINUTE)
    await retries.tick()
    return requests.length
  }
  // Running totals of requests, awaited in order: nothing is due after 4 minutes, the fourth
  // request goes out at 5, and 29 minutes later the next is still not due. One more minute
  // completes the 30 and brings the fifth.
  expect([await tickAfter(4), await tickAfter(1), await tickAfter(29)]).toEqual([3, 4, 4])
  expect(queue()).toMatchObject([{ deferredAttempt: 1, lastError: 'HTTP 503 Service Unavailable' }])
  answer.status = 200
  expect(await tickAfter(1)).toBe(5)
  expect(queue()).toEqual([])
  expect(history()).toMatchObject([{ ok: true, webhook: { statusCode: 200, attempts: 2 } }, { ok: false }])

  for (const request of requests) {
    expect(JSON.parse(request.body)).toEqual({ session: sessionName })
    expect(request).toMatchObject({ url: '/top-secret?key=top-secret', headers: { 'x-key': 'top-secret' } })
  }
  // Searches the bytes of the whole database, so a copy of the secret in any table would be found.
  expect(installed.database.read(connection => connection.serialize()).includes('top-secret')).toBe(false)
})

it('gives up after the third deferred attempt', async () => {
  const { url, requests } = await startWebhookServer({ status: 404 })
  const retries = new RetryScheduler({ workspaceRootPath: ROOT })
  vi.useFakeTimers({ toFake: ['Date'] })
  // Queued directly, without the immediate attempts of a live webhook, so each request counted
  // below is a deferred one.
  retries.enqueue({ matcherId: 'hook', action: { type: 'webhook', url }, variables: {}, url, error: 'HTTP 503' })
  // The first three steps match the waits before each deferred attempt. The fourth shows that
  // nothing is sent afterwards.
  for (const minutes of [5, 30, 60, 60]) {
    vi.setSystemTime(Date.now() + minutes * MINUTE)
    await retries.tick()
  }
  expect(requests).toHaveLength(3)
  expect(installed.store.loadAutomationRetryQueue(ROOT)).toEqual([])
  expect(installed.store.listAutomationHistory(ROOT, 'hook')).toMatchObject([
    { ok: false, webhook: { error: 'HTTP 404 Not Found', attempts: 3 } },
  ])
})
