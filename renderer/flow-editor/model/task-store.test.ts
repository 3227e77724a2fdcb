/*
 * Runs the real task store and flow store together and checks what comes out of an export. Both
 * stores are shared single instances, so every test starts from a reset. Most checks load a
 * document or edit steps, export, and compare; the later ones cover unsaved changes, answers that
 * arrive after a reset, and the manifest. Only the calls that fetch, upload and release an app are
 * mocked.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { OptionType as Option } from '../../../common/apps/task-document'
import type { GlobalParam } from '../../../common/run-params'
import { completeAppInfo, fetchApp, releaseApp, uploadDocument } from './app-roads'
import type { StoredTask } from './build-document'
import { flowStore } from './flow-store'
import { taskStore } from './task-store'
import { UnsavedChanges } from './unsaved-changes'

// The rest of the module stays real, because APP and the stores' blank state are built with
// completeAppInfo. The mocked upload hands back the appInfo it was given, which saveTask then
// passes on to releaseApp.
vi.mock('./app-roads', async original => ({
  ...(await original<object>()),
  fetchApp: vi.fn(),
  uploadDocument: vi.fn(async (_document, appInfo) => appInfo),
  releaseApp: vi.fn(),
}))

const APP = completeAppInfo({ appCode: 'a1', name: '比价', version: '1.0.0' })
/**
 * Not a pure read: exportTask first syncs the variables with the nodes and stores the result.
 */
const names = () => taskStore.exportTask().globalParams.map(({ name }) => name)

/** As text, so that the order of keys counts. */
function reopen(document: string) {
  taskStore.reset()
  taskStore.loadTask(JSON.parse(document), APP)
  return exported()
}

function exported() {
  // This is what puts outputParameters into the store; the sync inside exportTask covers the input
  // variables.
  taskStore.collectParameters()
  // Each export stamps the current time, so two exports of the same work would differ without
  // this.
  return JSON.stringify({ ...taskStore.exportTask(), update_time: '' })
}

beforeEach(() => taskStore.reset())

it('gives back a document as it was, with what it does not know', () => {
  taskStore.loadTask({ graph: flowStore.state.nodeList, baseUrl: 'https://a.example', saveThreshold: 0 }, APP)
  // Used twice below: the step must keep both fields, while outputParameters lists the shared name
  // once.
  const field = { name: '价格', recordASField: 0, hint: null }
  flowStore.addElement(Option.INPUT_TEXT, { value: 42, wait: null, future: { a: 1 } })
  flowStore.addElement(Option.COLLECT_DATA, { params: [field, field] })
  flowStore.addElement(Option.LOOP, { exitCount: null })
  for (const option of [9, 9, 1, 2, 5, 6, 7] as const) flowStore.addElement(option)
  const document = exported()
  expect(reopen(document)).toBe(document)
  expect(JSON.parse(document)).toMatchObject({
    id: 'a1',
    saveThreshold: 0,
    containJudge: true,
    outputParameters: [{ name: '价格', recordASField: 0 }, { name: '自定义操作' }],
  })
  expect(flowStore.state.nodeList.slice(1, 4).map(({ parameters }) => parameters)).toMatchObject([
    { value: 42, wait: null, future: { a: 1 } },
    { params: [field, field] },
    { exitCount: null },
  ])
})

it('reads an old document, and is stable from then on', () => {
  // Only slots 3 and 5 survive. Slot 1 hangs in no sequence, slot 2 is listed but has id -1, and
  // slot 4 is null. Once packed, slots 3 and 5 become 1 and 2, hence the sequence [1, 2] below.
  // Slot 3 is the first surviving node with uid "u" and keeps it, so urlList_7 binds to node 1;
  // slot 5 gets a new uid.
  const old = {
    url: 'https://a.example',
    savePath: '/out',
    browserEngine: 'DP',
    globalParams: [{ id: 'kw', name: 'kw', dataType: 'text', varType: 'input', inputConfig: { required: false } }],
    appInputConfigs: [{ varId: 'kw', displayName: '关键词', required: true }],
    inputParameters: [{ uid: 'u', name: 'urlList_7', runParamsMap: { name: '网址' } }],
    graph: [
      { option: 0, sequence: [3, 2, 5] },
      { option: 4, id: 2, sequence: [], parameters: { value: '不在流程里' } },
      { option: 3, uid: 'u', id: -1, sequence: [] },
      { option: 1, uid: 'u', sequence: [], parameters: { links: 'https://b.example' } },
      null,
      { option: 3, uid: 'u', sequence: [], parameters: { paras: [{ name: '字段4' }] } },
    ],
  }
  const first = reopen(JSON.stringify(old))
  expect(flowStore.state.parameterNum).toBe(5)
  expect(reopen(first)).toBe(first)
  // The old top-level url becomes baseUrl, while url follows the links of the opening step. For
  // kw, the separate config fills in the missing display name but doesn't override the variable's
  // own required: false.
  expect(JSON.parse(first)).toMatchObject({
    baseUrl: 'https://a.example',
    url: 'https://b.example',
    runConfig: { savePath: '/out', browserEngine: 'drissionpage' },
    globalParams: [
      { inputConfig: { displayName: '关键词', required: false } },
      { name: 'urlList_7', binding: { nodeId: 1 }, inputConfig: { displayName: '网址' } },
    ],
    graph: [{ sequence: [1, 2] }, { parameters: { cookies: '' } }, { parameters: { params: [{ name: '字段4' }] } }],
  })
})

it('prefers the released run configuration, even its empty folder', () => {
  const document = { graph: flowStore.state.nodeList, outputFormat: 'json', savePath: '/out' }
  // An empty savePath is an answer too: a fallback that tests for emptiness would bring "/out"
  // back.
  taskStore.loadTask(document, { ...APP, runParams: '{"runConfig":{"outputFormat":"xlsx","savePath":""}}' })
  expect(taskStore.state.runConfig).toMatchObject({ outputFormat: 'xlsx', savePath: '' })
})

it('never names two variables alike, and binds by the exported slot', () => {
  taskStore.startTask({ name: '', url: '' })
  const first = flowStore.addElement(Option.INPUT_TEXT)
  flowStore.addElement(Option.INPUT_TEXT)
  expect(names()).toEqual(['urlList_0', 'inputText_1', 'inputText_2'])
  flowStore.deleteElement(first.index)
  flowStore.addElement(Option.INPUT_TEXT)
  // Numbering by the count of remaining variables would give inputText_2 a second time, since two
  // are left after the deletion.
  expect(names()).toEqual(['urlList_0', 'inputText_2', 'inputText_3'])
  // In the store the deleted node keeps slot 2, so the two inputs sit in slots 3 and 4. The export
  // packs the list, and the bindings must name the packed slots.
  expect(taskStore.state.inputParameters.map(({ nodeId }) => nodeId)).toEqual([1, 2, 3])
})

it('opens the page first that the save dialog names', () => {
  taskStore.startTask({ name: '比价', url: 'https://a.example' })
  flowStore.addElement(Option.OPEN_PAGE, { url: 'https://b.example', links: 'https://b.example' })
  taskStore.setStartPage('https://c.example')
  const { graph, links } = taskStore.exportTask()
  expect([links, ...graph.slice(1).map(({ parameters }) => parameters.links)]).toEqual([
    'https://c.example',
    'https://c.example',
    'https://b.example',
  ])
})

it('carries an edit from either side to the other, and counts only edits as changes', () => {
  const loop = flowStore.addElement(Option.LOOP)
  // The snapshot is taken here, so the loop added above already counts as saved.
  const changes = new UnsavedChanges()
  taskStore.collectParameters()
  taskStore.syncInputVariables()
  expect(changes.hasUnsavedChanges()).toBe(false)

  taskStore.setGlobalParams(taskStore.state.globalParams.map(param => ({ ...param, name: '页数', defaultValue: '5' })))
  // exportTask lets the nodes win, so the 5 must have reached the loop during setGlobalParams, or
  // the sync would overwrite it with the old count.
  expect(taskStore.exportTask().graph[1]?.parameters.exitCount).toBe(5)
  flowStore.updateNodeParameters(loop.index, { exitCount: 7 })
  expect(taskStore.exportTask().inputParameters).toMatchObject([{ name: '页数', value: 7 }])
  expect(changes.hasUnsavedChanges()).toBe(true)
})

it('lets neither a load nor a save that outlasts its page touch the next one', async () => {
  const document: StoredTask = { graph: flowStore.state.nodeList }
  vi.mocked(fetchApp).mockResolvedValue({ appInfo: APP, document })
  await taskStore.fetchTask(APP)
  // Both calls note the current visit before they first wait, and saveTask has exported its
  // document by then. The reset must come after them and before the await, so that both answers
  // belong to an earlier visit.
  const pending = [taskStore.saveTask(), taskStore.fetchTask(APP)]
  taskStore.reset()
  await Promise.all(pending)
  expect(uploadDocument).toHaveBeenCalledOnce()
  // The save still runs to its end, with the appInfo from the upload and not the blank one now in
  // the store.
  expect(releaseApp).toHaveBeenCalledWith(APP)
  expect(taskStore.state).toMatchObject({ name: '', appInfo: { appCode: '' } })
})

it("renames and drops the manifest's inputs with the flow's variables, also after a draft was restored", async () => {
  const variable = (id: string, name: string) => ({ id, name, varType: 'input', dataType: 'text' }) as GlobalParam
  const manifestOf = (...inputs: string[]) => ({
    summary: 'as its author writes it',
    inputContract: { required: [], optional: inputs.map(name => ({ name, type: 'string' })), example: { a: 1 } },
    batch: { supported: true, itemsParam: 'b' },
    orchestration: { param_mapping: [{ from: 'x', downstream_param: 'a' }] },
  })
  const manifest = JSON.stringify(manifestOf('a', 'b'))
  const document = { graph: flowStore.state.nodeList, globalParams: ['a', 'b', 'c'].map(id => variable(id, id)) }
  vi.mocked(fetchApp).mockResolvedValue({ appInfo: { ...APP, manifest }, document })
  await taskStore.fetchTask(APP)
  expect(taskStore.currentManifest()).toBe(manifest)

  // Variables are matched by id: a takes the name b, and the former b is gone. The batch entry
  // meant the former b, so it must disappear and not attach itself to the renamed variable.
  const edited = { ...document, globalParams: [variable('a', 'b'), variable('c', 'c')] }
  // Unlike fetchTask, loadTask leaves manifestVariables alone, so the names from the fetch remain
  // to compare with.
  taskStore.loadTask(edited, taskStore.state.appInfo)
  const followed = taskStore.currentManifest()
  expect(JSON.parse(followed)).toEqual({
    ...manifestOf('b'),
    inputContract: { ...manifestOf('b').inputContract, example: { b: 1 } },
    batch: undefined,
    orchestration: { param_mapping: [{ from: 'x', downstream_param: 'b' }] },
  })
  // Also records the present variables as those the manifest was written for. With the old list,
  // the b in the new text would be taken for the deleted variable and dropped.
  taskStore.setManifest(followed)
  expect(taskStore.currentManifest()).toBe(followed)
})
