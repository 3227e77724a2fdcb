import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { runQueue } from '../../../common/ipc/channels/apps'
import { type AppRunNotice, pushes } from '../../../common/ipc/channels/pushes'
import { playwright } from '../../../common/ipc/channels/system'
import { call, onPush } from '../bridge/call'
import { PageStore } from './page-store'
import {
  type AppExecutionState,
  type AppExecutionStoreState,
  applyRunMessage,
  isActiveStatus,
  newExecution,
  stateKey,
} from './run-messages'

export { type AppExecutionState, type AppExecutionStoreState, type AppLogItem, stateKey } from './run-messages'

export interface RunningApp {
  /** See `stateKey`. */
  key: string
  appCode: string
  appName: string
  wkpCode: string
  state: AppExecutionState
}

/** For views without words of their own. */
const STATUS_LOOKS: Record<AppStatus, { text: string; color: string }> = {
  [APP_STATUS.WAITING]: { text: '等待中', color: 'var(--warning)' },
  [APP_STATUS.RUNNING]: { text: '运行中', color: 'var(--brand)' },
  [APP_STATUS.SUCCESS]: { text: '已完成', color: 'var(--success)' },
  [APP_STATUS.FAILED]: { text: '执行失败', color: 'var(--destructive)' },
  [APP_STATUS.CANCELLED]: { text: '已取消', color: 'var(--muted-foreground)' },
  [APP_STATUS.STOPPING]: { text: '停止中', color: 'var(--warning)' },
}

const DEFAULT_LOG_TITLE = '运行日志'

/** The app runs of all partners. The main process owns them; this is what it says of them. */
export class AppExecutionStore extends PageStore<AppExecutionStoreState> {
  constructor() {
    super({
      executionStates: new Map(),
      appNameMap: new Map(),
      globalLogs: [],
      logPanelOpen: false,
      logPanelTitle: DEFAULT_LOG_TITLE,
      queueMap: new Map(),
    })
  }

  start() {
    // Subscribed first: a push that comes before the snapshot is older than it, one that comes later is newer.
    onPush(pushes.runQueueUpdated, ({ wkpCode, queue }) => this.updateQueue(wkpCode, queue))
    void this.loadQueues()
  }

  /** A new list at each look: make it in the view from the picked `executionStates`. */
  get runningApps(): RunningApp[] {
    return [...this.state.executionStates]
      .filter(([, { status }]) => isActiveStatus(status))
      .map(([key, state]) => {
        const appCode = state.appCode || key
        return { key, appCode, appName: this.getAppName(appCode), wkpCode: state.wkpCode, state }
      })
  }

  /** Whether a run of the partner is in progress or waits. */
  isWorkspaceRunning(wkpCode: string): boolean {
    const { queueMap, executionStates } = this.state
    if (queueMap.get(wkpCode)?.length) return true
    return [...executionStates.values()].some(run => run.wkpCode === wkpCode && isActiveStatus(run.status))
  }

  /** For whoever starts a run and shows it before its first message. */
  startApp(appCode: string, wkpCode: string) {
    this.set(next => {
      next.currentRunningApp = appCode
      next.executionStates.set(
        stateKey(appCode, wkpCode),
        newExecution(APP_STATUS.WAITING, appCode, wkpCode, Date.now()),
      )
    })
  }

  /** Of an app that never ran, an empty one. It is not kept: it would count as a waiting run. */
  getAppState(key: string): AppExecutionState {
    return this.state.executionStates.get(key) ?? newExecution(APP_STATUS.WAITING, '', '', Date.now())
  }

  getQueueItemByApp(appCode: string, wkpCode: string): RunQueueItem | undefined {
    return this.state.queueMap.get(wkpCode)?.find(item => item.appCode === appCode)
  }

  getStatusText(status: AppStatus): string {
    return STATUS_LOOKS[status]?.text ?? '未知'
  }

  getStatusColor(status: AppStatus): string {
    return (STATUS_LOOKS[status] ?? STATUS_LOOKS[APP_STATUS.CANCELLED]).color
  }

  clearLogs(key: string) {
    this.set(({ executionStates }) => {
      const run = executionStates.get(key)
      if (run) Object.assign(run, { logs: [], results: [] })
    })
  }

  clearGlobalLogs() {
    this.set(next => {
      next.globalLogs = []
    })
  }

  handleAppStatusMessage(message: AppRunNotice) {
    this.set(next => applyRunMessage(next, message, Date.now()))
  }

  /** A run that was there before the page was. What has arrived about it meanwhile is newer. */
  restoreRunningApp(appCode: string, wkpCode: string) {
    const key = stateKey(appCode, wkpCode)
    if (this.state.executionStates.has(key)) return
    this.set(next => void next.executionStates.set(key, newExecution(APP_STATUS.RUNNING, appCode, wkpCode, Date.now())))
  }

  /** Fails with the reason when the run goes on. Its end arrives as a message. */
  async stopApp(appCode: string, wkpCode = '') {
    const key = stateKey(appCode, wkpCode)
    this.set(({ executionStates }) => {
      const run = executionStates.get(key) ?? newExecution(APP_STATUS.STOPPING, appCode, wkpCode, Date.now())
      Object.assign(run, { status: APP_STATUS.STOPPING, endTime: undefined, wkpCode, appCode })
      executionStates.set(key, run)
    })
    try {
      const reply = await call(playwright.stopActuator, { wkpCode })
      if (reply.status !== 'success') throw new Error(reply.message || '停止执行器失败')
    } catch (error) {
      this.set(({ executionStates }) => {
        const run = executionStates.get(key)
        if (run?.status === APP_STATUS.STOPPING) run.status = APP_STATUS.RUNNING
      })
      throw error
    }
  }

  setAppName(appCode: string, name: string) {
    this.set(next => void next.appNameMap.set(appCode, name))
  }

  getAppName(appCode: string): string {
    return this.state.appNameMap.get(appCode) || appCode
  }

  /** Shows the log of the run under that `stateKey`. */
  openLogPanel(key: string, title = DEFAULT_LOG_TITLE, wkpCode?: string) {
    this.set(next => {
      Object.assign(next, {
        logPanelOpen: true,
        logPanelAppCode: key,
        logPanelTitle: title,
        logPanelWkpCode: wkpCode,
      })
    })
  }

  closeLogPanel() {
    this.set(next => {
      next.logPanelOpen = false
    })
  }

  updateQueue(wkpCode: string, queue: RunQueueItem[]) {
    this.set(next => void next.queueMap.set(wkpCode, queue))
  }

  private async loadQueues() {
    try {
      const reply = await call(runQueue.getAll)
      if (!reply.success) return
      for (const { wkpCode, queue } of reply.queues) if (queue.length > 0) this.updateQueue(wkpCode, queue)
    } catch (error) {
      console.warn('Load run queues error:', error)
    }
  }
}

export const appExecutionStore = new AppExecutionStore()
