import { setTimeout as pause } from 'node:timers/promises'
import { desktopShell } from '../../platform/desktop-shell/main'
import { configureElectronLog, log } from '../logging/product-log'
import { needsNewStart } from '../store/damage'
import { AppStorageInitializer, getAppStorageLayout } from '../store/storage-layout'
import { enableCompatibilityMode, resolveCompatibilityMode } from './compatibility-mode'
import { startFailureText } from './start-failure'
import type { AppBootstrapContext } from './wiring/context'

const LONGEST_WAIT_FOR_WINDOW_MS = 5_000

let bootstrapped = false

/** Brings the program up, once. */
export function bootstrapApp(): void {
  if (bootstrapped) return
  bootstrapped = true
  const { app } = desktopShell()
  try {
    configureAppShell()
    log.info('platform:', app.platform)
    log.info('arch:', process.arch)
    log.info('[observability] packaged Langfuse tracing disabled (runtime config sources=0)')
    if (!app.lockSingleInstance()) {
      app.exit(0)
      return
    }
  } catch (error) {
    console.error('[bootstrap] pre-ready startup failed:', error)
    showBootstrapFailure(error)
    app.exit(1)
    return
  }
  void start()
}

/** What must be decided before the shell is ready. */
function configureAppShell(): void {
  const { app } = desktopShell()
  configureElectronLog()
  // Node would end the program, and all work in it, for one forgotten promise or one broken socket.
  process.on('unhandledRejection', reason => {
    log.error('[bootstrap] unhandled rejection:', reason instanceof Error ? reason.stack : reason)
  })
  process.on('uncaughtException', error => log.error('[bootstrap] uncaught exception:', error.stack))
  const mode = resolveCompatibilityMode()
  if (mode) {
    enableCompatibilityMode(mode)
    const { reason, disableGpu, disableSandbox } = mode
    log.warn(
      `[bootstrap] 已启用启动兼容模式，原因: ${reason}, disableGpu=${disableGpu}, disableSandbox=${disableSandbox}`,
    )
  }
  if (app.platform === 'win32') app.setUserModelId('com.korvane.app')
}

async function start(): Promise<void> {
  const { app } = desktopShell()
  let context: AppBootstrapContext
  let closeOpened: (() => void) | undefined
  try {
    await app.whenReady()
    // Loaded only now, so that the browser starts while these modules load.
    const [{ createAppBootstrapContext }, { closeStore, registerAppLifecycle }] = await Promise.all([
      import('./wiring/create-context'),
      import('./lifecycle'),
    ])
    const storage = getAppStorageLayout()
    new AppStorageInitializer(storage).ensureProductRoots()
    // The rescue of a large database keeps this process busy for long.
    if (needsNewStart(storage.databaseFile)) await Promise.race([app.whenOpened(), pause(LONGEST_WAIT_FOR_WINDOW_MS)])
    context = createAppBootstrapContext()
    closeOpened = () => closeStore(context, '[bootstrap] 启动失败清理 SQLite 资源失败:')
    registerAppLifecycle(context)
  } catch (error) {
    log.error('[bootstrap] 主进程启动失败:', error)
    startAnewOrTell(error)
    closeOpened?.()
    app.exit(1)
    return
  }
  let isQuitting = false
  app.onBeforeQuit(() => {
    isQuitting = true
  })
  try {
    const { startServices } = await import('./start-services')
    await startServices(context)
  } catch (error) {
    // The quit has closed the database under the rest of the start.
    if (isQuitting) return log.info('[bootstrap] 启动期间已请求退出:', error)
    log.error('[bootstrap] 主进程启动失败:', error)
    startAnewOrTell(error)
    // From here on the ordered quit closes what start-up opened.
    app.quit()
  }
}

/** A new start begins with the rescue of a database whose damage showed only now. */
function startAnewOrTell(failure: unknown): void {
  if (needsNewStart(getAppStorageLayout().databaseFile)) desktopShell().app.relaunch()
  else showBootstrapFailure(failure)
}

function showBootstrapFailure(failure: unknown): void {
  const { app } = desktopShell()
  try {
    app.showErrorBox('Korvane 启动失败', startFailureText(failure, app.path('userData')))
  } catch (dialogError) {
    console.error('[bootstrap] failed to show startup error dialog:', dialogError)
  }
}
