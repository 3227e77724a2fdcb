/*
 * Tests the stores behind a partner's apps, connectors, scheduled tasks and skills, mainly for
 * answers that come late, in the wrong order or not at all. Calls to the cloud and the main
 * process become open questions in one shared list. A test starts an action without awaiting it,
 * then answers the questions by name in the order it wants to try. Awaiting such an action before
 * its questions are answered would block the test.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { APP_STATUS, type AppStatus } from '../../../../common/apps/run-log'
import type { LoadedSource } from '../../../../common/sources/source-types'
import {
  approveConfirmRequest,
  type ConfirmRequest,
  registerConfirmPresenter,
} from '../../../shell/feedback/confirm-requests'
import { findSignInAddress } from '../../capabilities/app-authorization'
import { describeRunStatus } from '../../capabilities/app-status-dot'
import { AppsStore } from './apps'
import { ConnectorsStore } from './connectors'
import { SchedulesStore } from './schedules'
import { SkillsStore } from './skills'

// Cloud and main process answer when the test says so.
type Question = { name: string; args: unknown[]; resolve: (value: unknown) => void; reject: (error: Error) => void }
/**
 * Kept in the order of asking, which is what lets a test pick the oldest or the newest.
 */
let asked: Question[] = []
const ask = (name: string, ...args: unknown[]) =>
  new Promise((resolve, reject) => void asked.push({ name, args, resolve, reject }))

// Only the loading of templates is replaced; the merging of parameters under test stays real.
vi.mock('../../../market/run-params/run-template', async original => ({
  ...(await original<object>()),
  loadRunTemplate: (appCode: string) => ask('template', appCode),
}))
/**
 * Vitest moves vi.mock above the imports, so the object its factory uses has to be hoisted too. It
 * is an object so that a test can change the flag later.
 */
const chrome = vi.hoisted(() => ({ installed: true }))
vi.mock('../../../shell/stores/chrome-environment-store', () => ({
  chromeEnvironmentStore: { ensureChromeReady: async () => chrome.installed },
}))

beforeEach(() => {
  asked = []
  chrome.installed = true
  // A notice that is taken back waits for the next frame.
  for (const name of ['requestAnimationFrame', 'cancelAnimationFrame']) vi.stubGlobal(name, () => 0)
  // A real EventTarget lets the tests send 'pagehide'. The bridge's invoke is ask itself, so the
  // channel name becomes the question's name and the payload its first argument.
  vi.stubGlobal(
    'window',
    Object.assign(new EventTarget(), {
      genericChannelBridge: { invoke: ask, on: () => () => {} },
      workspaceSessionApi: { addEnabledSource: (...args: unknown[]) => ask('enable', ...args) },
      digitalHumanTemplateApi: { getBuilderSnapshot: (wkpCode: string) => ask('skills', wkpCode) },
    }),
  )
})
afterEach(() => vi.unstubAllGlobals())

/**
 * setImmediate fires after the pending promise callbacks, so a chain of awaits has reached its
 * next question by then.
 */
const settle = () => new Promise(resolve => setImmediate(resolve))

/** Answers the oldest question of that name, or the newest, and gives what it asked. */
async function answer(name: string, value: unknown, which: 'find' | 'findLast' = 'find') {
  await settle()
  const question = asked[which](other => other.name === name) ?? expect.fail(`Nobody asks for ${name}.`)
  // Taken out of the list, so that the next answer of that name goes to another question and
  // whatever is left at the end was never answered.
  asked.splice(asked.indexOf(question), 1)
  if (value instanceof Error) question.reject(value)
  else question.resolve(value)
  await settle()
  return question.args[0]
}

const STORED = 'app-run-params-operation'
const QUEUE = 'run-queue:enqueue-first'
const app = (appCode: string) => ({ appCode, appName: appCode })
/**
 * Every parameter has the default '10', which makes a fallback to the default easy to see in a
 * result.
 */
const params = (values: Record<string, string | null>) => ({
  globalParams: Object.entries(values).map(([id, value]) => ({ id, value, defaultValue: '10' })),
})
const openApps = () =>
  new AppsStore('w1', { refreshContext: async () => {}, findWorkspacePath: async () => '/profile' })

/**
 * Answers the newest questions, so that an earlier opening or a save under way keeps waiting. It
 * ends when the dialog has its parameters.
 */
async function prepare(apps: AppsStore, appCode: string, template?: object, stored?: object) {
  void apps.openRun(app(appCode))
  await answer('template', { template }, 'findLast')
  await answer(STORED, { success: true, paramsJson: stored && JSON.stringify(stored) }, 'findLast')
}

// In the first case b takes the stored 3 over the template's 2, and 'gone' is dropped because the
// template lacks it. In the second, a is null and has no stored value, so it becomes 10.
it.each([
  ['stored values over the template', params({ a: '1', b: '2' }), params({ gone: '9', b: '3' }), { a: '1', b: '3' }],
  ['the default for a missing value alone', params({ a: null, b: '2' }), params({ b: '' }), { a: '10', b: '' }],
  ['the stored values without a template', undefined, params({ a: '7' }), { a: '7' }],
])('stores and runs %s', async (_, template, stored, expected) => {
  const apps = openApps()
  await prepare(apps, 'a', template, stored)
  // Not awaited: the confirm first saves the parameters and then queues the run, and both wait for
  // the answers below.
  void apps.handleRunConfirm()
  const saved = await answer(STORED, { success: true })
  const run = (await answer(QUEUE, { success: true, item: {} })) as { runParams: string }
  expect(JSON.parse(run.runParams)).toMatchObject(params(expected))
  expect(run).toMatchObject({ userDir: '/profile' })
  // The saved text and the queued text must be identical, so that the next opening shows what was
  // really run.
  expect(saved).toMatchObject({ data: { paramsJson: run.runParams } })
  expect(apps.state.runModal).toBeNull()
})

it('stores and queues nothing without Chrome', async () => {
  chrome.installed = false
  const apps = openApps()
  await prepare(apps, 'a', params({ a: '1' }))
  // Can be awaited, because without Chrome nothing is asked that would need an answer.
  await apps.handleRunConfirm()
  expect(asked).toEqual([])
  expect(apps.state.runModal).toMatchObject({ submitting: false })
})

// Three dialogs overlap: 'slow' is still being prepared and 'queued' still being confirmed when
// 'shown' opens. The answers after that go to the older two, and 'shown' must keep its own
// parameters and stay open.
it('lets neither a late preparation nor a late confirm touch the next dialog', async () => {
  const apps = openApps()
  void apps.openRun(app('slow'))
  await prepare(apps, 'queued')
  void apps.handleRunConfirm()
  await prepare(apps, 'shown', params({ own: '1' }))
  await answer('template', { template: params({ other: '2' }) })
  await answer(STORED, { success: true })
  await answer(QUEUE, { success: true, item: {} })
  expect(apps.state.runModal).toMatchObject({ app: app('shown'), runParamsData: params({ own: '1' }) })
})

// Left before the browser opens, the store closes it as soon as the opening is reported; left
// afterwards, the end of its life does so. The second leave and the 'pagehide' must add no further
// close, hence exactly one question at the end.
it.each(['before', 'after'])('closes the browser for signing in when the page is left %s it opens', async when => {
  const apps = openApps()
  const leave = apps.start()
  void apps.openAuthorization(app('a'))
  await answer('app-schema-operation', { success: true, content: '{"url":"https://a.example"}' })
  if (when === 'before') leave()
  expect(await answer('playwright:run-auth', { status: 'success' })).toMatchObject({ userDir: '/profile' })
  leave()
  window.dispatchEvent(new Event('pagehide'))
  expect(asked.map(({ name }) => name)).toEqual(['playwright:close-flowchart'])
})

// The store is not started here, so there is no life to end and 'pagehide' alone has to cause the
// close.
it('closes the browser for signing in when the page is reloaded', async () => {
  void openApps().openAuthorization(app('a'))
  await answer('app-schema-operation', { success: true, content: '{"url":"https://a.example"}' })
  await answer('playwright:run-auth', { status: 'success' })
  window.dispatchEvent(new Event('pagehide'))
  expect(asked.map(({ name }) => name)).toEqual(['playwright:close-flowchart'])
})

it('removes nothing from a partner whose page was left during the question', async () => {
  const apps = openApps()
  const leave = apps.start()
  // Stands in for the dialog: the promise resolves with the request once it is presented, and the
  // presenter is unregistered when the test finishes.
  const question = new Promise<ConfirmRequest>(shown => onTestFinished(registerConfirmPresenter(shown)))
  void apps.remove(app('a'))
  leave()
  await approveConfirmRequest(await question)
  // A removal that had begun would still be waiting for its answer and keep the code in this set.
  expect(apps.state.deletingAppCodes.size).toBe(0)
})

// The base address wins over the plain one, and a list of links gives its first line that is not
// blank, whichever line break it uses.
it.each([
  [{ baseUrl: 'https://a', url: 'https://b' }, 'https://a'],
  [{ url: '', links: '\nhttps://c\r\nhttps://d' }, 'https://c'],
  [{ links: ' ' }, undefined],
])('signs in for %j at %s', (schema, address) => {
  expect(findSignInAddress(JSON.stringify(schema))).toBe(address)
})

// Warnings change the label of a successful run only in the case that has some. Stopping still
// counts as running, while a cancelled run looks the same as none.
it.each<[AppStatus | undefined, string, string[]?]>([
  [APP_STATUS.SUCCESS, '上次运行成功', []],
  [APP_STATUS.SUCCESS, '上次运行完成，但有缺漏：点击：找不到元素', ['点击：找不到元素']],
  [APP_STATUS.WAITING, '运行中'],
  [APP_STATUS.STOPPING, '运行中'],
  [APP_STATUS.FAILED, '上次运行失败'],
  [APP_STATUS.CANCELLED, '空闲'],
  [undefined, '空闲'],
])('calls the run status %s %s', (status, label, warnings) => {
  expect(describeRunStatus(status, warnings).label).toBe(label)
})

it('takes back only the switch that was refused', async () => {
  const connectors = new ConnectorsStore('w1', async () => {})
  for (const slug of ['refused', 'allowed']) {
    void connectors.setSourceConnectorEnabled({ config: { slug, name: slug } } as LoadedSource, true)
  }
  // Both switches show at once, before any answer. The oldest question belongs to 'refused', so
  // its failure must take back that slug alone.
  expect(connectors.state.enabledSourceSlugs).toEqual(['refused', 'allowed'])
  await answer('enable', new Error('不行'))
  expect(connectors.state.enabledSourceSlugs).toEqual(['allowed'])
})

it('shows the newest list of tasks, and keeps it when a load fails', async () => {
  const schedules = new SchedulesStore('w1')
  for (let load = 0; load < 2; load++) void schedules.loadScheduledTasks()
  // The second load is answered first. When the first one's older list arrives afterwards, it must
  // not replace the newer.
  await answer('scheduled-task:list', { success: true, data: [{ id: 'new' }] }, 'findLast')
  await answer('scheduled-task:list', { success: true, data: [{ id: 'old' }] })
  void schedules.loadScheduledTasks()
  await answer('scheduled-task:list', { success: false, error: 'locked' })
  // The state carries a fixed text for the user, not the reason 'locked' that came with the
  // failure.
  expect(schedules.state).toMatchObject({ tasks: [{ id: 'new' }], error: '加载值守任务失败' })
})

it('shows a skill whose installation ends after the user has left the partner and come back', async () => {
  const [left, returned] = [new SkillsStore('w1'), new SkillsStore('w1')]
  // Starts the store and ends it at once, as when the user leaves the partner.
  left.start()()
  const leave = returned.start()
  await answer('skills', { assets: {} }, 'findLast')

  // The refresh is called on the store that has ended, yet the skill has to appear in the other
  // store for the same partner.
  void left.refresh()
  await answer('skills', { assets: { skills: [{ slug: 'report' }], enabledSkillSlugs: ['report'] } }, 'findLast')
  expect(returned.state.skills).toEqual([{ slug: 'report' }])
  leave()
})
