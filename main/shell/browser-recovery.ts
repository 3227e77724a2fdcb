import { App_Name } from '../../common/app-constants'
import { desktopShell } from '../../platform/desktop-shell/main'
import type { MainWindow } from '../desktop/windows/main-window'
import { log } from '../logging/product-log'

const MOST_LOSSES = 3
const WITHIN_MS = 60_000

/** Opens the window again when Chromium dies under it, so that running work goes on. */
export function registerBrowserRecovery(mainWindow: MainWindow, quitAsFailed: () => void): void {
  const { app } = desktopShell()
  let losses: number[] = []

  app.onProcessGone(({ type, reason, exitCode, detail = '' }) => {
    if (type !== 'Browser' || reason === 'clean-exit') return
    log.error(`[bootstrap] Chromium 意外退出: reason=${reason}, exitCode=${exitCode}`, detail)
    // Without a window nobody misses it, and the next window starts a new one.
    if (!mainWindow.getWindow()) return
    losses = [...losses.filter(time => Date.now() - time < WITHIN_MS), Date.now()]
    if (losses.length < MOST_LOSSES) {
      mainWindow.replaceWindow()
      return
    }
    const text =
      reason === 'launch-failed'
        ? detail
        : `显示窗口的浏览器 Chromium 在一分钟内意外退出了 ${MOST_LOSSES} 次。请检查内存是否充足，然后重新启动。`
    // The box holds the whole process until it is read, so everything is saved first.
    app.onQuit(() => app.showErrorBox(`${App_Name} 已退出`, `${text}\n日志：${app.path('logs')}`))
    quitAsFailed()
  })
}
