/*
 * Checks what a run's values, trigger and flow turn into once its task file is written. prepare
 * stores a flow, builds the payload and decrypts the schema from the file on disk, so the tests
 * see what was really written. The shared runs are opened anew before each test and closed after
 * it.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { pythonTask } from '../../cloud/payload-cipher'
import { type AppRuns, openAppRuns } from './testing'

let runs: AppRuns
beforeEach(async () => {
  runs = await openAppRuns()
})
afterEach(() => runs.close())

/**
 * The number is 1 whatever the uid, so a binding to node b carries a number that points at node a.
 */
const bound = (field: string, nodeUid: string, more = {}) => ({
  binding: { source: 'node', nodeUid, nodeId: 1, field },
  ...more,
})
/**
 * The ids follow the order of the list: root is 0, a is 1 and b is 2.
 */
const FLOW = {
  globalParams: [bound('links', 'b', { name: 'url', value: 'example' }), { name: '保存地址', value: '/elsewhere' }],
  graph: ['root', 'a', 'b'].map((uid, id) => ({ uid, id, index: id, parameters: {} })),
}

/**
 * is_close_chrome is 1 unless a test overrides it, so the flow alone decides the stop policy.
 */
function prepare(runParams: object, more: Partial<RunQueueItem> = {}, flow: object = FLOW) {
  runs.setFlow(flow)
  const item = { id: 't1', wkpCode: 'W1', appCode: 'A1', triggerType: 'manual', is_close_chrome: 1, ...more }
  const payload = runs.payloads.build(
    { ...item, runParams: JSON.stringify(runParams) } as RunQueueItem,
    runs.world.data_dir,
  )
  return {
    ...payload,
    document: JSON.parse(pythonTask.decrypt(JSON.parse(readFileSync(payload.taskPath, 'utf8')).schema, true)),
  }
}

// Each row gives the run's parameters and then the values expected in nodes a and b. In the second
// row no node is called "gone", so number 1 leads to node a, and the default "12页" arrives there
// as the number 12.
it.each([
  [
    'the uid before a stale number',
    { globalParams: [bound('links', 'b', { value: ['x'] })] },
    {},
    { links: ['x'], url: 'about:blank' },
  ],
  [
    'the number when no node has the uid',
    { globalParams: [bound('exitCount', 'gone', { defaultValue: '12页' })] },
    { exitCount: 12 },
    {},
  ],
  ['the older list', { inputParameters: [{ nodeId: 2, name: 'loopText_1', value: 'x' }] }, {}, { textList: 'x' }],
  [
    'variables before the older list',
    { globalParams: [bound('value', 'a', { value: 0 })], inputParameters: [{ nodeId: 2, value: 'x' }] },
    { value: 0 },
    {},
  ],
  ['names, without a template', { url: 'mine' }, {}, { links: 'mine', url: 'about:blank' }],
])('binds values by %s', (_, runParams, a, b) => {
  const [, first, second] = prepare(runParams).document.graph
  // The mark isInputGiven is taken out, so the rows compare only the bound values.
  const values = [first, second].map(({ parameters: { isInputGiven, ...values } }) => values)
  expect(values).toEqual([a, b])
})

it.each([
  ['the page of the edited app', 'old', 'new'],
  ['a page that the user has entered', 'mine', 'mine'],
])('opens %s after an edit of the app', (_, value, expected) => {
  // The run still knows the default "old" while the flow now says "new". A value equal to its old
  // default follows the edit; "mine" differs from it and stays.
  const url = (value: string, defaultValue: string) => bound('links', 'b', { id: 'u', value, defaultValue })
  const { document } = prepare(
    { globalParams: [url(value, 'old')] },
    {},
    { ...FLOW, globalParams: [url('new', 'new')] },
  )
  expect(document.graph[2].parameters.links).toBe(expected)
})

it("keeps the author's values of the variables for a run that names none", () => {
  // With no variables in the run, the flow's own list must come through unchanged, bindings
  // included.
  expect(prepare({}).document.globalParams).toEqual(FLOW.globalParams)
})

const OWN = 'eval("own")'
const password = { inputConfig: { controlType: 'password' } }
// The node already holds OWN. isInputGiven is expected only where the caller's text takes its
// place. An empty password counts as emptied only if its default had a text; with an empty default
// too, the author's value stays.
it.each([
  ['an unchanged default', { value: OWN }, 4, { value: OWN }],
  ['another text', { value: 'JS("x")', defaultValue: 'JS("x")' }, 4, { value: 'JS("x")', isInputGiven: true }],
  ['a text aimed at a branch', { value: 'JS("x")' }, 10, { value: OWN }],
  ['a password that the cloud lacks', { ...password, value: '', defaultValue: '' }, 4, { value: OWN }],
  ['an emptied password', { ...password, value: '', defaultValue: OWN }, 4, { value: '', isInputGiven: true }],
])("tells the author's text from the caller's: %s", (_, variable, option, parameters) => {
  const flow = { graph: [{ uid: 'a', option, parameters: { value: OWN } }] }
  const { document } = prepare({ globalParams: [bound('value', 'a', variable)] }, {}, flow)
  expect(document.graph[0].parameters).toEqual(parameters)
})

it("sends an agent's files into the run's own folder, and shows the task file to nobody else", () => {
  // The caller's savePath "/x" has to lose here, as does "/elsewhere" from the flow.
  const { document, taskPath } = prepare(
    { url: 'mine', runConfig: { savePath: '/x' } },
    { triggerType: 'agent', agentSessionId: 's1' },
  )
  const outputs = join(runs.folder, 'runtime/work/W1/s1/t1/outputs')
  // The empty object matches any first variable, but the list must still have exactly two entries.
  expect(document).toMatchObject({ savePath: outputs, globalParams: [{}, { value: outputs, defaultValue: outputs }] })
  expect(statSync(outputs).isDirectory()).toBe(true)
  // The mask leaves only the permission bits, which must let the owner read and write and give
  // others nothing.
  expect(statSync(taskPath).mode & 0o777).toBe(0o600)
})

it.each([
  ['what the user has picked, and what stands in an own app', 0, ['/picked', '/own/a', '/own/b', '/own/c', '/own/d']],
  ['only what the user has picked for an app of the store', 1, ['/picked']],
])('lets pages have %s', async (_, source, files) => {
  await runs.cache.syncAppInstances([{ appCode: 'A1', wkpCode: 'W1', appName: 'Shop', source }])
  const variable = (value: string, more = {}) =>
    bound('value', 'a', { value, inputConfig: { controlType: 'file' }, ...more })
  // Paths stand here in several forms: before "<enter>", after "x~" and quoted in code.
  // "/from/a/page" is an example value and is expected in neither list.
  const flow = {
    globalParams: [{ name: 'file', value: '/own/a', isPicked: true }],
    graph: [
      {
        uid: 'a',
        option: 4,
        parameters: {
          value: '/own/b<enter>',
          textList: 'x~/own/c',
          code: 'send("/own/d")',
          params: [{ exampleValues: [{ value: '/from/a/page' }] }],
        },
      },
    ],
  }
  // "/given" comes from the run without isPicked, so it must not be listed even for an own app.
  const { taskPath } = prepare(
    { globalParams: [variable('/given'), variable('/picked', { isPicked: true })] },
    {},
    flow,
  )
  const task = JSON.parse(readFileSync(taskPath, 'utf8'))
  expect([task.user_files, task.is_own_app]).toEqual([expect.arrayContaining(files), source === 0])
  // arrayContaining lets further entries pass, so the length has to rule them out.
  expect(task.user_files).toHaveLength(files.length)
})

it('spares the children of a flow with a Python snippet', () => {
  expect(prepare({}).stopPolicy).toBe('process-tree')
  // codeMode is text here, so this also covers its conversion to a number before the comparison.
  expect(prepare({}, {}, { graph: [{ parameters: { codeMode: '13' } }] }).stopPolicy).toBe('process-only')
})
