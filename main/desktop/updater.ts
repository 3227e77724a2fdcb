/*
 * Turns the callbacks of the shell's updater into three flags and into events on the bus. A check
 * ends in onNotAvailable or in onAvailable; the latter leads on to progress and onDownloaded, and
 * only after that does installUpdate act. Errors from the callback and from a rejected check both
 * end in `fail`, which clears the flags, so that a new check can start.
 */
import { errorText } from '../../common/error-text'
import { desktopShell } from '../../platform/desktop-shell/main'
import { UPDATE_FEED_URL } from '../config/endpoints'
import { log } from '../logging/product-log'
import type { ElectronEventBus } from './event-bus'

/** Downloads an update by itself, installs it only when the user asks, and tells the pages each step. */
export class ElectronUpdater {
  /**
   * Checking and downloading hold back a further check; a finished download is what installUpdate
   * waits for.
   */
  private isChecking = false
  private isDownloading = false
  private isDownloaded = false

  constructor(private readonly eventBus: ElectronEventBus) {
    const { updater } = desktopShell()
    updater.feed = UPDATE_FEED_URL
    updater.logger = log
    updater.automaticDownload = true
    // A finished download stays where it is until installUpdate is called, even if the program
    // quits before.
    updater.installOnQuit = false

    updater.onError(error => {
      log.error('更新错误:', error.message)
      this.fail(error, '更新检查失败')
    })
    updater.onChecking(() => {
      log.info('正在检查更新...')
      this.isChecking = true
      // A new check withdraws an earlier download: installUpdate skips until onDownloaded has come
      // again.
      this.isDownloaded = false
      eventBus.emit('app-update-checking', {})
    })
    updater.onAvailable(({ version, releaseDate, releaseNotes }) => {
      log.info('发现新版本:', version)
      this.isChecking = false
      // With automaticDownload on, no further call starts the download, so it counts as running
      // from here.
      this.isDownloading = true
      this.isDownloaded = false
      eventBus.emit('app-update-available', { version, releaseDate, releaseNotes })
    })
    updater.onNotAvailable(({ version }) => {
      log.info('当前已是最新版本:', version)
      this.reset()
      eventBus.emit('app-update-not-available', { version })
    })
    updater.onProgress(({ percent, transferred, total, bytesPerSecond }) => {
      log.info(`下载速度: ${bytesPerSecond} - 已下载 ${percent}% (${transferred}/${total})`)
      eventBus.emit('app-update-download-progress', { percent, transferred, total, bytesPerSecond })
    })
    updater.onDownloaded(({ version }) => {
      log.info('更新下载完成:', version)
      this.isDownloading = false
      this.isDownloaded = true
      eventBus.emit('app-update-downloaded', { version })
    })
  }

  async checkForUpdates(): Promise<void> {
    if (this.isChecking || this.isDownloading) {
      log.info('更新检查或下载进行中，跳过...')
      return
    }
    try {
      await desktopShell().updater.check()
    } catch (error) {
      log.error('检查更新失败:', error)
      this.fail(error, '检查更新失败')
    }
  }

  installUpdate(): void {
    if (!this.isDownloaded) {
      log.info('更新尚未下载完成，跳过安装')
      return
    }
    log.info('用户确认安装更新，正在重启应用...')
    desktopShell().updater.quitAndInstall({ silent: false, restart: true })
  }

  getCurrentVersion(): string {
    return desktopShell().app.version
  }

  private fail(error: unknown, fallback: string): void {
    this.reset()
    // The fallback is used only when errorText gives an empty text.
    this.eventBus.emit('app-update-error', { message: errorText(error) || fallback })
  }

  private reset(): void {
    this.isChecking = false
    this.isDownloading = false
    this.isDownloaded = false
  }
}
