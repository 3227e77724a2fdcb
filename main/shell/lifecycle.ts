import { desktopShell } from '../../platform/desktop-shell/main'
import { registerGpuProcessRecovery } from './gpu-fallback'
import { log } from './logging/product-log'
import type { AppBootstrapContext } from './wiring/context'

export function registerAppLifecycle(context: AppBootstrapContext): void {
  const { app } = desktopShell()
  const { mainWindow } = context

  registerGpuProcessRecovery()
  app.onSecondInstance(() => {
    log.info('检测到第二个实例启动，显示主窗口')
    mainWindow.showAndFocus()
  })
  app.onActivate(() => mainWindow.showAndFocus())
  app.onAllWindowsClosed(() => {
    if (app.platform !== 'darwin') app.quit()
  })

  let isCleaningUp = false
  app.onBeforeQuit(quitting => {
    // The clean-up ends the process itself, so every request to quit is held, also a second one meanwhile.
    quitting.prevent()
    if (isCleaningUp) return
    isCleaningUp = true
    mainWindow.markAsQuitting()
    closeStore(context, '[bootstrap] SQLite cleanup failed:')
    app.exit(0)
  })
  app.onQuit(() => log.info('[bootstrap] 主进程退出'))
}

export function closeStore({ outboxDispatcher, databaseRuntime }: AppBootstrapContext, failureMessage: string): void {
  try {
    outboxDispatcher.stop()
    databaseRuntime.close()
  } catch (error) {
    log.error(failureMessage, error)
  }
}
