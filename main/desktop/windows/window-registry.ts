/*
 * Holds the main window and the tabs browser window for others to look up. A getter gives
 * undefined until its setter has run, and setting again replaces the earlier one.
 */
import type { MainWindow } from './main-window'
import type { TabsBrowserWindow } from './tabs-browser-window'

/** The two windows of the program by name. */
export class WindowRegistry {
  private mainWindow: MainWindow | undefined
  private tabsBrowserWindow: TabsBrowserWindow | undefined

  setMainWindow(window: MainWindow): void {
    this.mainWindow = window
  }

  getMainWindow(): MainWindow | undefined {
    return this.mainWindow
  }

  setTabsBrowserWindow(window: TabsBrowserWindow): void {
    this.tabsBrowserWindow = window
  }

  getTabsBrowserWindow(): TabsBrowserWindow | undefined {
    return this.tabsBrowserWindow
  }
}
