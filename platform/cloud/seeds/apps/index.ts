/*
 * Turns the authored entries into store apps. For each entry the steps are laid out as a graph,
 * the variables are read off that graph, and both go into two descriptions: the full document,
 * which is encrypted and stored as an asset, and the manifest, which travels as JSON inside the
 * app's info. Because both are made from the same graph and variables, their inputs and outputs
 * agree.
 */
import { OptionType, type TaskFlowNode, type TaskSchema } from '../../../../common/apps/task-document'
import type { AppInfo } from '../../../../common/cloud/apps'
import { DEFAULT_RUN_CONFIG, type GlobalParam } from '../../../../common/run-params'
import type { AppManifestV2 } from '../../../../common/workflows/app-manifest'
import { encryptJsonToBase64 } from '../../../payload-cipher'
import type { CloudSettings } from '../../settings'
import type { Assets } from '../assets'
import type { IconName } from '../icons'
import { type AppEntry, appEntries } from './entries'
import { compatibleInputs, inputsOf, layOut, outputsOf } from './flow'

export interface StoreApp {
  info: AppInfo
  creater: string
  createTime: string
  tags: string[]
}

/**
 * Part of the stored file's path too, as in `/market/apps/shop-prices-1.0.0.t`.
 */
const VERSION = '1.0.0'
/**
 * A fixed time, so an app does not look newly made after each start of the cloud.
 */
const MADE_AT = '2026-01-05T04:00:00.000Z'

export const createApps = (
  assets: Assets,
  icon: (name: IconName) => string,
  pages: Parameters<typeof appEntries>[0],
  { accountKey, accountIv }: CloudSettings,
): StoreApp[] =>
  appEntries(pages).map(entry => {
    const { appCode, name, description, introduction, steps, tags } = entry
    const graph = layOut(appCode, steps)
    // Needs the finished graph: a variable takes its starting value and its binding from the node,
    // not from the step.
    const globalParams = inputsOf(steps, graph)
    // Only the document is encrypted, with the key and iv from the settings; `manifest` and
    // `runParams` below stay plain JSON text.
    const document = encryptJsonToBase64(documentOf(entry, graph, globalParams), accountKey, accountIv, true)
    const info: AppInfo = {
      appCode,
      name,
      icon: icon(`app/${appCode}`),
      version: VERSION,
      versionDesc: '首个版本',
      description,
      introduction,
      manifest: JSON.stringify(manifestOf(entry, graph, globalParams)),
      schemaPath: assets.add(`/market/apps/${appCode}-${VERSION}.t`, 'application/octet-stream', document),
      runParams: JSON.stringify({ runConfig: DEFAULT_RUN_CONFIG, globalParams }),
    }
    return { info, creater: 'Korvane', createTime: MADE_AT, tags }
  })

function documentOf(
  { appCode, name, description }: AppEntry,
  graph: TaskFlowNode[],
  params: GlobalParam[],
): TaskSchema {
  // The first in level order, so an opening step at the top comes before one inside a loop. In
  // link-list and page-check that step takes its address from the loop and names no `links` of its
  // own.
  const firstPage = graph.find(({ option }) => option === OptionType.OPEN_PAGE)?.parameters
  const links = String(firstPage?.links ?? '')
  return {
    id: appCode,
    name,
    url: links,
    links,
    baseUrl: links,
    create_time: MADE_AT,
    update_time: MADE_AT,
    version: VERSION,
    versionDesc: '首个版本',
    desc: description,
    saveThreshold: 10,
    quitWaitTime: 0,
    environment: 0,
    maximizeWindow: 1,
    maxViewLength: 15,
    recordLog: 1,
    outputFormat: DEFAULT_RUN_CONFIG.outputFormat,
    saveName: name,
    dataWriteMode: 0,
    inputExcel: '',
    startFromExit: 0,
    pauseKey: 'p',
    containJudge: graph.some(({ option }) => option === OptionType.IF_CONDITION),
    browser: 'chrome',
    removeDuplicate: 0,
    inputParameters: compatibleInputs(params),
    outputParameters: outputsOf(graph),
    globalParams: params,
    runConfig: DEFAULT_RUN_CONFIG,
    browserEngine: DEFAULT_RUN_CONFIG.browserEngine,
    graph,
  }
}

/** What the assistant reads to find and start the app. Every input has a value of its own, so none is required. */
function manifestOf(
  { appCode, name, description, hints, itemsInput, mappings = [] }: AppEntry,
  graph: TaskFlowNode[],
  params: GlobalParam[],
): AppManifestV2 {
  // Taken out because the manifest has these two at its top level; the remaining hints go into
  // `triggerHints`.
  const { whenToUse, whenNotToUse, ...triggerHints } = hints
  // The items input is offered as an array, one element per line of its default: "a\nb" becomes
  // ["a", "b"]. Other inputs keep their text.
  const inputs = params.map(({ name, defaultValue, inputConfig }) => ({
    name,
    type: name === itemsInput ? 'array' : 'string',
    description: inputConfig?.description ?? name,
    default: name === itemsInput ? String(defaultValue).split('\n') : defaultValue,
  }))
  // Without an `itemsInput` the spread adds nothing, so shop-prices and form-fill have no `batch`
  // entry.
  return {
    manifestVersion: '2',
    appCode,
    appName: name,
    summary: description,
    whenToUse,
    whenNotToUse,
    triggerHints: { ...triggerHints, aliases: [name] },
    inputContract: {
      required: [],
      optional: inputs,
      example: Object.fromEntries(inputs.map(input => [input.name, input.default])),
    },
    ...(itemsInput && { batch: { supported: true, itemsParam: itemsInput, maxItems: 50 } }),
    orchestration: { param_mapping: mappings },
    // A run gives each column as the list of its values.
    resultContract: { outputs: outputsOf(graph).map(({ name }) => ({ name, type: 'array' })) },
  }
}
