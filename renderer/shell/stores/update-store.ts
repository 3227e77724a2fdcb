import { updater } from '../../../common/ipc/channels/system'
import { call } from '../bridge/call'
import { renderEventer } from './event-pipe'
import { PageStore } from './page-store'

const UPDATE_CHECK_INTERVAL_MS = 3_600_000

export type UpdateStatus = 'idle' | 'checking' | 'available' | 'not-available' | 'downloading' | 'downloaded' | 'error'

export interface UpdateInfo {
  version?: string
  releaseDate?: string
  releaseNotes?: string
}

export interface DownloadProgress {
  /** 0 to 100 */
  percent: number
  /** Bytes, like `total`. */
  transferred: number
  total: number
  bytesPerSecond: number
}

export interface UpdateState {
  status: UpdateStatus
  /** The version that runs. */
  currentVersion: string
  updateInfo: UpdateInfo
  downloadProgress: DownloadProgress
  errorMessage: string
}

const NO_PROGRESS: DownloadProgress = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 }
const UNTOUCHED = { status: 'idle', updateInfo: {}, downloadProgress: NO_PROGRESS, errorMessage: '' } as const

/** Follows the program's updater. What the getters derive can be picked: `usePageState(updateStore, () => updateStore.isBusy)`. */
export class UpdateStore extends PageStore<UpdateState> {
  private periodicCheck?: ReturnType<typeof setInterval>

  constructor() {
    super({ ...UNTOUCHED, currentVersion: '' })
  }

  start() {
    const follow = <T>(eventName: string, change: (payload: T) => Partial<UpdateState>) =>
      renderEventer.on(eventName, (payload: T) => this.merge(change(payload)))
    follow('app-update-checking', () => ({ status: 'checking', errorMessage: '' }))
    follow<UpdateInfo>('app-update-available', updateInfo => ({ status: 'available', updateInfo }))
    follow<UpdateInfo>('app-update-not-available', updateInfo => ({ status: 'not-available', updateInfo }))
    follow<DownloadProgress>('app-update-download-progress', downloadProgress => ({
      status: 'downloading',
      downloadProgress,
    }))
    follow<UpdateInfo>('app-update-downloaded', updateInfo => ({ status: 'downloaded', updateInfo }))
    follow<{ message: string }>('app-update-error', ({ message }) => ({ status: 'error', errorMessage: message }))
    void this.loadCurrentVersion()
    void this.checkAppUpdate()
    this.startPeriodicUpdateCheck()
  }

  get latestVersion() {
    return this.state.updateInfo.version ?? ''
  }

  get isBusy() {
    return this.isIn('checking', 'downloading')
  }

  get canCheckUpdate() {
    return this.isIn('idle', 'not-available', 'error')
  }

  get canInstallUpdate() {
    return this.isIn('downloaded')
  }

  get hasAvailableUpdate() {
    return this.isIn('available', 'downloading', 'downloaded')
  }

  get isPeriodicCheckRunning() {
    return this.periodicCheck !== undefined
  }

  get statusText() {
    const { status, downloadProgress, errorMessage } = this.state
    const texts: Record<UpdateStatus, string> = {
      idle: '',
      checking: '正在检查更新...',
      available: `发现新版本 ${this.latestVersion}`,
      'not-available': '当前已是最新版本',
      downloading: `正在下载更新 ${downloadProgress.percent.toFixed(1)}%`,
      downloaded: '更新已下载完成，点击立即安装',
      error: `更新失败: ${errorMessage}`,
    }
    return texts[status]
  }

  /** The outcome arrives as events. */
  async checkAppUpdate() {
    if (!this.canCheckUpdate) return
    this.merge({ status: 'checking', errorMessage: '' })
    await this.reportFailure(call(updater.check), '检查更新失败')
  }

  /** The program ends, is replaced and starts again. */
  async installUpdate() {
    if (this.canInstallUpdate) await this.reportFailure(call(updater.install), '安装更新失败')
  }

  async loadCurrentVersion() {
    const currentVersion = await call(updater.getCurrentVersion).catch(() => '')
    this.merge({ currentVersion: currentVersion || '' })
  }

  startPeriodicUpdateCheck() {
    this.stopPeriodicUpdateCheck()
    this.periodicCheck = setInterval(() => void this.checkAppUpdate(), UPDATE_CHECK_INTERVAL_MS)
  }

  stopPeriodicUpdateCheck() {
    clearInterval(this.periodicCheck)
    this.periodicCheck = undefined
  }

  reset() {
    this.merge(UNTOUCHED)
  }

  private isIn(...statuses: UpdateStatus[]) {
    return statuses.includes(this.state.status)
  }

  private merge(change: Partial<UpdateState>) {
    this.set(next => void Object.assign(next, change))
  }

  private async reportFailure(request: Promise<void>, fallback: string) {
    try {
      await request
    } catch (error) {
      this.merge({ status: 'error', errorMessage: (error instanceof Error && error.message) || fallback })
    }
  }
}

export const updateStore = new UpdateStore()
