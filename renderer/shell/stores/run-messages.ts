import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type { AppRunNotice } from '../../../common/ipc/channels/pushes'

export const MAX_APP_LOG_COUNT = 300
export const MAX_RESULT_COUNT = 100
export const MAX_GLOBAL_LOG_COUNT = 600

/** A piece of a run's log as it arrived. It can hold several lines. */
export interface AppLogItem {
  /** Milliseconds, like all times here. */
  timestamp: number
  content: string
  /** The executor's log file. */
  logFilePath?: string
}

/** What an app of a partner does, or did last. */
export interface AppExecutionState {
  status: AppStatus
  /** Oldest first; empty after the end. */
  logs: AppLogItem[]
  results: unknown[]
  /** What the run has not done, known at its end. */
  warnings: string[]
  startTime: number
  endTime?: number
  wkpCode: string
  appCode: string
  /** Unknown until a message of the run arrives. */
  taskId?: string
}

export interface AppExecutionStoreState {
  /** By `stateKey`, in the order of arrival. */
  executionStates: Map<string, AppExecutionState>
  appNameMap: Map<string, string>
  /** The code of the app that was started last and has not ended. */
  currentRunningApp?: string
  /** Of all runs, oldest first. It outlives them. */
  globalLogs: AppLogItem[]
  logPanelOpen: boolean
  /** The `stateKey` of the run whose log is shown. */
  logPanelAppCode?: string
  logPanelTitle: string
  logPanelWkpCode?: string
  /** By partner: first the run in progress, then the waiting ones. */
  queueMap: Map<string, RunQueueItem[]>
}

export const stateKey = (appCode: string, wkpCode?: string) => (wkpCode ? `${wkpCode}|${appCode}` : appCode)

export const isActiveStatus = (status: AppStatus) =>
  status === APP_STATUS.WAITING || status === APP_STATUS.RUNNING || status === APP_STATUS.STOPPING

export const newExecution = (status: AppStatus, appCode: string, wkpCode: string, now: number): AppExecutionState => ({
  status,
  logs: [],
  results: [],
  warnings: [],
  startTime: now,
  wkpCode,
  appCode,
})

/** Changes the state as a message about a run says. A message of which no app can be told is dropped. */
export function applyRunMessage(state: AppExecutionStoreState, { data }: AppRunNotice, now: number): void {
  const { status, wkpCode, appName, task_id: taskId, extends: extra } = data
  const appCode = data.appCode || findRunningApp(state, wkpCode) || state.currentRunningApp
  if (!appCode) return
  if (appName) state.appNameMap.set(appCode, appName)

  const key = stateKey(appCode, wkpCode)
  const known = state.executionStates.get(key)
  const isOfAnotherRun = known?.taskId !== undefined && known.taskId !== taskId
  // When an app runs twice in a row, the end of the first run arrives after the start of the second.
  if (isOfAnotherRun && isActiveStatus(known.status) && !isActiveStatus(status)) return
  const run = known && !isOfAnotherRun ? known : newExecution(status, appCode, wkpCode, now)
  Object.assign(run, { status, wkpCode, appCode, taskId })
  if (extra?.type === 'log') {
    const item = readLogItem(extra.content, now)
    append(run.logs, [item], MAX_APP_LOG_COUNT)
    append(state.globalLogs, [item], MAX_GLOBAL_LOG_COUNT)
  }
  if (extra?.type === 'result') append(run.results, readRows(extra.content), MAX_RESULT_COUNT)
  run.warnings = readWarnings(data)
  if (!isActiveStatus(status)) {
    run.endTime = now
    run.logs = []
    if (state.currentRunningApp === appCode) state.currentRunningApp = undefined
    if ((wkpCode || undefined) === (state.logPanelWkpCode || undefined)) state.logPanelOpen = false
  }
  state.executionStates.set(key, run)
}

function append<T>(list: T[], more: T[], limit: number): void {
  list.push(...more.slice(-limit))
  list.splice(0, list.length - limit)
}

/** A partner runs one app at a time, so its run tells which app an unnamed message is about. */
function findRunningApp({ executionStates, queueMap }: AppExecutionStoreState, wkpCode: string): string | undefined {
  if (!wkpCode) return undefined
  const active = [...executionStates.values()].find(run => run.wkpCode === wkpCode && isActiveStatus(run.status))
  return active?.appCode || queueMap.get(wkpCode)?.find(item => item.status === 'running')?.appCode
}

function readLogItem(content: unknown, timestamp: number): AppLogItem {
  const parts: { data?: unknown; log_file_path?: unknown } =
    typeof content === 'object' && content !== null ? content : { data: content }
  return {
    timestamp,
    content: textOf(parts.data ?? content),
    ...(typeof parts.log_file_path === 'string' && { logFilePath: parts.log_file_path }),
  }
}

const textOf = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : JSON.stringify(value)

export const readWarnings = ({ extends: extra }: AppRunNotice['data']): string[] =>
  extra?.type === 'warnings' && Array.isArray(extra.content) ? extra.content.map(String) : []

const readRows = (content: unknown): unknown[] => (Array.isArray(content) ? content : content ? [content] : [])
