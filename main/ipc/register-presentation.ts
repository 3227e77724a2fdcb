import type { AppServices } from '../shell/wiring/context'
import { registerLegacyMainWindowIpc, registerMainIpc } from './main-window-ipc'
import { registerTabsBrowserIpc } from './system/tabs-browser-ipc'
import { registerUpdaterIpc } from './system/updater-ipc'

/**
 * Opens the door to the pages. The order is fixed and nothing here waits: the main window is created in the
 * middle, and all handlers are in place before its page can ask.
 */
export function registerPresentation(context: AppServices): void {
  const { mainWindow, tabsBrowserWindow, windowRegistry } = context
  windowRegistry.setMainWindow(mainWindow)
  windowRegistry.setTabsBrowserWindow(tabsBrowserWindow)
  registerMainIpc(mainWindow)
  registerUpdaterIpc(context.updater)
  registerTabsBrowserIpc(tabsBrowserWindow)
  registerLegacyMainWindowIpc(mainWindow)
  context.trayController.attachMainWindow(mainWindow)
}
