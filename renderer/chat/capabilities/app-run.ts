import { runParams, runQueue } from '../../../common/ipc/channels/apps'
import {
  mergeRunParams,
  normalizeRunParamsData,
  type StoredRunParams,
  type StructuredRunParams,
} from '../../../common/run-params'
import { loadRunTemplate, parseRunParams } from '../../market/index'
import { call } from '../../shell/bridge/call'
import { appExecutionStore } from '../../shell/stores/app-execution-store'
import { chromeEnvironmentStore } from '../../shell/stores/chrome-environment-store'
import { tellOfRunEnd } from './run-end'

export interface AppItem {
  appCode: string
  appName: string
}

/** The app's inputs with what the user entered last. It never fails: `cloudFailure` says that they may be older. */
export async function prepareAppRunParams(wkpCode: string, { appCode }: AppItem) {
  const [{ template, cloudFailure }, stored] = await Promise.all([
    loadRunTemplate(appCode),
    readStoredValues(wkpCode, appCode),
  ])
  if (!stored) return { runParamsData: template, cloudFailure }
  const values = normalizeRunParamsData(stored)
  // Without a template the stored record stands in, or confirming would run the author's example in its place.
  return {
    runParamsData: template ? mergeRunParams(template, { ...values, runConfig: stored.runConfig }) : values,
    cloudFailure,
  }
}

async function readStoredValues(wkpCode: string, appCode: string): Promise<StoredRunParams | undefined> {
  try {
    const reply = await call(runParams.get, { type: 'get', data: { appCode, wkpCode } })
    return reply.success ? parseRunParams(reply.paramsJson) : undefined
  } catch (error) {
    console.warn('加载本地运行参数失败:', error)
    return undefined
  }
}

/** Hidden parameters too. An empty text is a value; only a missing one takes the default. */
const fillValues = (data: StructuredRunParams): StructuredRunParams => ({
  ...data,
  globalParams: data.globalParams.map(param => ({ ...param, value: param.value ?? param.defaultValue })),
})

export interface AppRun {
  app: AppItem
  wkpCode: string
  /** The partner's browser profile. */
  findWorkspacePath: () => Promise<string>
  runParamsData: StructuredRunParams | undefined
}

export type AppRunOutcome = { ok: true } | { ok: false; message: string }

/** Remembers the values and puts the run into the partner's queue. It never fails. */
export async function enqueueAppRun({
  app,
  wkpCode,
  findWorkspacePath,
  runParamsData,
}: AppRun): Promise<AppRunOutcome> {
  const { appCode, appName } = app
  if (!(await chromeEnvironmentStore.ensureChromeReady()))
    return { ok: false, message: '未检测到 Google Chrome 浏览器' }
  try {
    appExecutionStore.setAppName(appCode, appName)
    const userDir = await findWorkspacePath()
    const paramsJson = runParamsData ? JSON.stringify(fillValues(runParamsData)) : ''
    if (paramsJson) await call(runParams.set, { type: 'set', data: { appCode, wkpCode, paramsJson } })
    const run = { appCode, appName, appVersion: '', wkpCode, runParams: paramsJson, userDir }
    const reply = await call(runQueue.enqueueFirst, { ...run, triggerType: 'manual' })
    if (!reply.success) return { ok: false, message: '入队失败，请重试' }
    tellOfRunEnd(reply.item)
    return { ok: true }
  } catch (error) {
    console.error('启动应用失败:', error)
    return { ok: false, message: '启动失败' }
  }
}
