/*
 * Turns a stored document and the cloud's record into the fields that the editor works on, and
 * those fields with the flow's nodes back into a whole document. Reading fills what older
 * documents lack and settles which run configuration counts. Writing has a fixed order: the
 * variables are first brought in line with the nodes, their values then go into copies of the
 * nodes, and only from these copies come the outputs and the graph. No state is kept between
 * calls, and the time is handed in by the caller.
 */
import {
  OptionType,
  type TaskFlowNode,
  type TaskOutputParameter,
  type TaskSchema,
} from '../../../common/apps/task-document'
import { normalizeTaskFlowGraph } from '../../../common/apps/task-graph'
import type { AppInfo } from '../../../common/cloud/apps'
import { isRecord } from '../../../common/is-record'
import {
  DEFAULT_RUN_CONFIG,
  type LegacyInputConfig,
  mergeLegacyInputConfigs,
  normalizeBrowserEngine,
  type RunConfig,
} from '../../../common/run-params'
import {
  ensureInputVariableConfigs,
  nodeChangesFor,
  syncNodeInputVariables,
  toCompatibilityInputParameters,
} from './input-variables'
import { exampleOf, fieldsOf, isLive } from './node-rules'

/** All of the document that is neither the flow nor follows from something else. */
export type TaskFields = Omit<
  TaskSchema,
  'create_time' | 'update_time' | 'containJudge' | 'browserEngine' | 'graph'
> & {
  /**
   * Empty when the stored document has no creation time; the next build then puts its own `now`
   * there.
   */
  createTime: string
}

/** What is read: older documents lack keys, and have two that are no longer written. */
export type StoredTask = Partial<TaskSchema> & { appInputConfigs?: LegacyInputConfig[]; savePath?: string }

/**
 * Most fields are carried over as they are. Derived here are the times, `containJudge`,
 * `browserEngine`, which repeats the one in `runConfig`, and the graph. Deleted nodes stay in
 * `nodeList` with the id -1, so the search for a condition has to skip them: a flow whose one
 * condition was deleted gives false.
 */
export const buildTaskDocument = (nodeList: readonly TaskFlowNode[], task: TaskFields, now: Date): TaskSchema => ({
  id: task.id,
  name: task.name,
  url: task.url,
  links: task.links,
  baseUrl: task.baseUrl,
  create_time: task.createTime || now.toISOString(),
  update_time: now.toISOString(),
  version: task.version,
  versionDesc: task.versionDesc,
  desc: task.desc,
  saveThreshold: task.saveThreshold,
  quitWaitTime: task.quitWaitTime,
  environment: task.environment,
  maximizeWindow: task.maximizeWindow,
  maxViewLength: task.maxViewLength,
  recordLog: task.recordLog,
  outputFormat: task.outputFormat,
  saveName: task.saveName,
  dataWriteMode: task.dataWriteMode,
  inputExcel: task.inputExcel,
  startFromExit: task.startFromExit,
  pauseKey: task.pauseKey,
  containJudge: nodeList.some(node => isLive(node) && node.option === OptionType.IF_CONDITION),
  browser: task.browser,
  removeDuplicate: task.removeDuplicate,
  inputParameters: task.inputParameters,
  outputParameters: task.outputParameters,
  globalParams: task.globalParams,
  runConfig: task.runConfig,
  browserEngine: task.runConfig.browserEngine,
  graph: normalizeTaskFlowGraph(nodeList),
})

/** What the cloud's record says too is taken from there. */
export const readTaskDocument = (document: StoredTask, appInfo: AppInfo): TaskFields => ({
  id: appInfo.appCode || -1,
  name: appInfo.name,
  url: document.url || '',
  links: document.links || '',
  baseUrl: document.baseUrl || document.url || document.links || '',
  createTime: document.create_time || '',
  version: appInfo.version || '1.0.0',
  versionDesc: appInfo.versionDesc,
  desc: appInfo.description,
  saveThreshold: document.saveThreshold ?? 10,
  quitWaitTime: document.quitWaitTime ?? 0,
  environment: document.environment ?? 0,
  maximizeWindow: document.maximizeWindow ?? 1,
  maxViewLength: document.maxViewLength ?? 15,
  recordLog: document.recordLog ?? 1,
  outputFormat: document.outputFormat || 'csv',
  saveName: document.saveName || '',
  dataWriteMode: document.dataWriteMode ?? 0,
  inputExcel: document.inputExcel || '',
  startFromExit: document.startFromExit ?? 0,
  pauseKey: document.pauseKey || 'p',
  browser: document.browser || 'chrome',
  removeDuplicate: document.removeDuplicate ?? 0,
  inputParameters: recordsIn(document.inputParameters),
  outputParameters: recordsIn(document.outputParameters),
  globalParams: mergeLegacyInputConfigs(recordsIn(document.globalParams), recordsIn(document.appInputConfigs)),
  runConfig: resolveStoredRunConfig(document, appInfo.runParams),
})

/**
 * Anything but an array reads as an empty list, and entries that aren't records are dropped, so
 * that later steps can read an entry's properties without checking it first.
 */
const recordsIn = <Entry>(list: Entry[] | undefined): Entry[] => (Array.isArray(list) ? list.filter(isRecord) : [])

/** What was released with the app wins over its document. An empty folder counts here: it means the usual place. */
function resolveStoredRunConfig(document: StoredTask, runParams: string): RunConfig {
  const stored = releasedRunConfig(runParams)
  const own = document.runConfig
  // The operators differ on purpose: `||` passes over an empty format or engine, `??` passes over
  // a folder only when it is missing. With a released format of '' and an own one of 'xlsx' the
  // result is 'xlsx', but a released folder of '' wins over an own one of 'out'.
  return {
    outputFormat: stored.outputFormat || own?.outputFormat || document.outputFormat || DEFAULT_RUN_CONFIG.outputFormat,
    savePath: stored.savePath ?? own?.savePath ?? document.savePath ?? DEFAULT_RUN_CONFIG.savePath,
    browserEngine: normalizeBrowserEngine(stored.browserEngine || own?.browserEngine || document.browserEngine),
  }
}

function releasedRunConfig(runParams: string): Partial<RunConfig> {
  try {
    // Empty or broken text throws while parsing, and the text `null` throws on destructuring. Both
    // end in the catch, so an app without usable run parameters falls back on what its document
    // says.
    const { runConfig } = JSON.parse(runParams)
    return isRecord(runConfig) ? runConfig : {}
  } catch {
    return {}
  }
}

/** What changes in the task when its variables follow the flow. Doing it again changes nothing more. */
export function withSyncedVariables(nodeList: readonly TaskFlowNode[], task: TaskFields) {
  // The inner call must come first: it may take a configuration from the old input parameters or
  // make one for a password. Defaults filled in earlier would already occupy that place.
  const globalParams = ensureInputVariableConfigs(
    syncNodeInputVariables(nodeList, task.globalParams, task.inputParameters),
  )
  // The first such variable in the list decides, even if the flow opens several pages. An emptied
  // one clears `links` and `url` too; both keep their old values only when there is no value to
  // take.
  const firstPage = globalParams.find(({ binding }) => binding?.field === 'links')?.defaultValue
  return {
    globalParams,
    inputParameters: toCompatibilityInputParameters(globalParams),
    links: firstPage ?? task.links,
    url: firstPage ?? task.url,
  }
}

/** Each field's name once, and the result of every custom action. */
export function collectOutputParameters(nodeList: readonly TaskFlowNode[]): TaskOutputParameter[] {
  const outputs: Omit<TaskOutputParameter, 'id'>[] = []
  // Holds names of fields only. Custom actions neither look here nor add their titles, so two
  // actions of one title give two outputs.
  const taken = new Set<string>()
  for (const node of nodeList.filter(isLive)) {
    for (const field of fieldsOf(node)) {
      // The first field of a name wins, and with it its description, type and example.
      if (taken.has(field.name)) continue
      taken.add(field.name)
      outputs.push({
        name: field.name,
        desc: field.desc || '',
        type: field.paraType || 'text',
        recordASField: field.recordASField ?? 1,
        exampleValue: exampleOf(field),
      })
    }
    if (node.option !== OptionType.CUSTOM_ACTION) continue
    outputs.push({
      name: node.title,
      desc: '自定义操作返回的数据',
      type: String(node.parameters.paraType || 'text'),
      recordASField: Number(node.parameters.recordASField ?? 0),
      exampleValue: '',
    })
  }
  // Numbered last, so that skipped fields leave no gaps: the fields a, b, a and then a custom
  // action give the ids 0, 1 and 2.
  return outputs.map((output, id) => ({ id, ...output }))
}

/** The document that saving would give, worked out without touching flow or task. */
export function previewTaskDocument(nodeList: readonly TaskFlowNode[], task: TaskFields, now: Date): TaskSchema {
  const synced = withSyncedVariables(nodeList, task)
  const changes = nodeChangesFor(nodeList, synced.globalParams)
  // Node and parameters are both copied, since writing into the given ones would change the open
  // flow. A node without changes gets `undefined` spread in, which adds nothing.
  const nodes = nodeList.map(node => ({ ...node, parameters: { ...node.parameters, ...changes.get(node.index) } }))
  return buildTaskDocument(nodes, { ...task, ...synced, outputParameters: collectOutputParameters(nodes) }, now)
}
