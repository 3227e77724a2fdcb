import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AppSchemaRecord } from '../../../common/apps/app-schema'
import { type ActuatorTaskFile, runLogFileName, runLogFolderName } from '../../../common/apps/executor-contract'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { normalizeBrowserEngine } from '../../../common/run-params'
import { pythonTask } from '../../cloud/payload-cipher'
import { log } from '../../logging/product-log'
import { textOrNull } from '../../store/stored-values'
import { bindRunValues } from './bind-values'
import { type RunParams, recordOf, recordsOf } from './run-artifacts'
import { type ExecutionStopPolicy, resolveExecutionStopPolicy } from './stop-policy'
import { userFilesOf } from './user-files'

export interface RunLogPlace {
  runtimeLogDir: string
  runtimeLogPath: string
}

export interface PreparedExecutionPayload extends RunLogPlace {
  taskId: string
  /** Empty when the app's flow is not on this machine. */
  taskPath: string
  stopPolicy: ExecutionStopPolicy
  /** The profile of the run's Chrome. */
  userDir: string
}

export interface TaskInput {
  item: RunQueueItem
  runParams: RunParams
  /** Where an agent's run writes. */
  workspaceOutputDir?: string
  appSchema: AppSchemaRecord | undefined
  isOwnApp: boolean
  userId: string
  userDir: string
  dataDir: string
  browserPath: string
  taskPath: string
}

/** By the task id in these names the run is found again. */
export function runLogPlace(dataDir: string, { appCode, id }: RunQueueItem): RunLogPlace {
  const runtimeLogDir = join(dataDir, runLogFolderName(appCode, id))
  return { runtimeLogDir, runtimeLogPath: join(runtimeLogDir, runLogFileName(id)) }
}

/** Makes the folder and the empty file for a run's log. */
export function createRunLogFile(dataDir: string, item: RunQueueItem): RunLogPlace {
  const place = runLogPlace(dataDir, item)
  mkdirSync(place.runtimeLogDir, { recursive: true })
  appendFileSync(place.runtimeLogPath, '')
  return place
}

/** Writes all that the executor needs for one run. */
export function generateTaskData(input: TaskInput): PreparedExecutionPayload {
  const { item, appSchema, userDir, dataDir, workspaceOutputDir, taskPath } = input
  mkdirSync(userDir, { recursive: true, mode: 0o700 })
  const run = { taskId: item.id, userDir, ...createRunLogFile(dataDir, item) }
  if (!appSchema?.localSchemaPath || !existsSync(appSchema.localSchemaPath)) {
    return { ...run, taskPath: '', stopPolicy: resolveExecutionStopPolicy(undefined, item.is_close_chrome) }
  }

  const flow = readDocument(appSchema.localSchemaPath)
  const userFiles = userFilesOf(flow, input.runParams, input.isOwnApp)
  const document = prepareDocument(flow, input)
  // The two lists are the flow's own; the executor checks them.
  const task: Record<keyof ActuatorTaskFile, unknown> = {
    user_id: input.userId,
    app_id: item.appCode,
    app_version: item.appVersion || appSchema.appVersion,
    app_name: item.appName,
    wkp_code: item.wkpCode,
    task_id: item.id,
    schema: pythonTask.encrypt(document, true),
    user_dir: userDir,
    is_close_chrome: item.is_close_chrome,
    remote_debug_port: item.remoteDebugPort,
    data_dir: dataDir,
    browser_path: input.browserPath,
    browser_engine: document.browserEngine,
    input_params: recordsOf(document.inputParameters),
    output_params: recordsOf(document.outputParameters),
    user_files: userFiles,
    is_own_app: input.isOwnApp,
  }
  if (workspaceOutputDir) mkdirSync(workspaceOutputDir, { recursive: true })
  mkdirSync(dirname(taskPath), { recursive: true })
  // It holds the inputs in the clear, passwords too.
  writeFileSync(taskPath, JSON.stringify(task), { mode: 0o600 })
  return { ...run, taskPath, stopPolicy: resolveExecutionStopPolicy(document, item.is_close_chrome) }
}

/** A damaged flow goes on as an empty one, which the executor fails in words for the user. */
function readDocument(path: string): Record<string, unknown> {
  const text = readFileSync(path, 'utf8')
  try {
    return recordOf(JSON.parse(pythonTask.decrypt(text, true)))
  } catch (error) {
    log.error('解密 schema 失败:', error instanceof SyntaxError ? 'not JSON' : error)
    return {}
  }
}

function prepareDocument(document: Record<string, unknown>, input: TaskInput): Record<string, unknown> {
  const globalParams = bindRunValues(document, input.runParams, input.workspaceOutputDir)
  const config = recordOf(input.runParams.runConfig)
  const savePath = textOrNull(config.savePath)
  const browserEngine = normalizeBrowserEngine(config.browserEngine)
  return {
    ...document,
    outputFormat: config.outputFormat || 'csv',
    ...(savePath && { savePath }),
    browser_path: input.browserPath,
    browserEngine,
    runConfig: { ...recordOf(document.runConfig), browserEngine },
    data_dir: input.dataDir,
    // A run that names no variables goes by the author's values.
    globalParams: globalParams.length > 0 ? globalParams : document.globalParams,
  }
}
