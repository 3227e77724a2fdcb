import { setTimeout as pause } from 'node:timers/promises'
import { desktopShell } from '../../platform/desktop-shell/main'
import { shutdownDebugTracing } from '../agent/observability/provider-call-export'
import { log } from '../logging/product-log'
import { copyClosedDatabase } from '../store/rescue/keep-database-copy'
import { getAppStorageLayout } from '../store/storage-layout'
import { registerBrowserRecovery } from './browser-recovery'
import { registerGpuProcessRecovery } from './gpu-fallback'
import type { AppBootstrapContext } from './wiring/context'

/** When the GPU process is gone, the user looks at a dead window until the program starts again. */
const LONGEST_FLUSH_BEFORE_RELAUNCH_MS = 2_000

export function registerAppLifecycle(context: AppBootstrapContext): void {
  const { app, channels } = desktopShell()
  const { mainWindow } = context

  registerGpuProcessRecovery(async () => {
    await Promise.race([context.sessionManager?.flushAllSessions(), pause(LONGEST_FLUSH_BEFORE_RELAUNCH_MS)])
  })
  let exitCode = 0
  registerBrowserRecovery(mainWindow, () => {
    exitCode = 1
    app.quit()
  })
  app.onActivate(() => mainWindow.showAndFocus())
  app.onAllWindowsClosed(() => {
    if (!mainWindow.staysInTray()) app.quit()
  })

  let isCleaningUp = false
  app.onSecondInstance(() => {
    if (isCleaningUp) {
      // The other process has ended itself, so nobody else would open the program that the user asks for.
      log.info('退出时检测到第二个实例启动，退出后重新启动')
      app.relaunch()
      return
    }
    log.info('检测到第二个实例启动，显示主窗口')
    mainWindow.showAndFocus()
  })
  app.onBeforeQuit(quitting => {
    // The clean-up ends the process itself, so every request to quit is held, also a second one meanwhile.
    quitting.prevent()
    if (isCleaningUp) return
    isCleaningUp = true
    mainWindow.markAsQuitting()
    // The window goes first: its page may save something as it closes, which needs the services.
    mainWindow.getWindow()?.destroy()
    void channels
      .drain()
      .then(() => endServices(context))
      .then(() => app.exit(exitCode))
  })
  app.onQuit(() => log.info('[bootstrap] 主进程退出'))
}

/** In the reverse order of the start. A step that fails keeps none of the others from running. */
async function endServices(context: AppBootstrapContext): Promise<void> {
  const { sessionManager } = context
  await context.gatewayService?.stop().catch(error => log.warn('[gateway] 停止失败:', error))
  context.schedulerAdapter.suspend()
  context.workflowService.stop()
  try {
    await sessionManager?.flushAllSessions().finally(() => sessionManager.cleanup())
  } catch (error) {
    log.error('[bootstrap] SessionManager cleanup failed:', error)
  }
  await sessionManager?.endShells()
  await context.knowledgeLibrary?.stop()
  await context.workspaceContentSessionService?.endProcesses()
  context.actuatorServer.close()
  context.flowchartWsServer.stop()
  await context.playwrightService.closeFlowchart()
  shutdownDebugTracing().catch(error => log.warn('[bootstrap] Langfuse tracing shutdown failed:', error))
  closeStore(context, '[bootstrap] SQLite cleanup failed:')
}

export function closeStore({ outboxDispatcher, databaseRuntime }: AppBootstrapContext, failureMessage: string): void {
  try {
    outboxDispatcher.stop()
    databaseRuntime.close()
    copyClosedDatabase(getAppStorageLayout())
  } catch (error) {
    log.error(failureMessage, error)
  }
}
