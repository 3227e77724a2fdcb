import { join } from 'node:path'
import { App_Name } from '../../../common/app-constants'
import { pushes } from '../../../common/ipc/channels/pushes'
import { desktopShell, type ShellWindow } from '../../../platform/desktop-shell/main'
import { pageSettings } from '../../config/endpoints'
import { log } from '../../logging/product-log'
import { appIconFile, bridgeScriptFile, mainPageFile } from '../../store/resources'
import { pushToPage } from '../push'
import { openWebAddress } from '../system-actions'
import { registerAppMenu } from './app-menu'

const SIZE = { width: 1200, height: 800 }

export interface CloseSettings {
  getSetting(): { minimize_to_tray: boolean; exit_show_toast: boolean }
}

/** The window that hosts all pages. Closing hides it while the user keeps the program in the tray. */
export class MainWindow {
  private window: ShellWindow | undefined
  private wasOpened = false
  private isQuitting = false
  private isTrayShown = false

  constructor(private readonly settingsStore: CloseSettings) {}

  initialize(): void {
    if (this.getWindow()) return
    registerAppMenu()
    const { app, windows } = desktopShell()
    const window = windows.create({
      title: App_Name,
      ...SIZE,
      minWidth: SIZE.width,
      minHeight: SIZE.height,
      ...(app.platform === 'darwin' ? { hiddenTitleBar: { buttonPosition: { x: 13, y: 10 } } } : { frame: false }),
      show: false,
      placeFile: join(app.path('userData'), 'window.json'),
      icon: appIconFile(),
      page: {
        bridgeScript: bridgeScriptFile(),
        isolation: true,
        sandbox: false,
        backgroundThrottling: false,
        initialData: { installationSettings: pageSettings() },
      },
    })
    this.window = window
    this.wasOpened = true

    window.onReadyToShow(() => window.show())
    window.onClose(closing => {
      if (this.isQuitting) return
      // Also when the program quits: the quit closes the window at its own time.
      closing.prevent()
      if (this.asksBeforeClosing()) this.askToClose(window)
      else this.close()
    })
    window.onClosed(() => {
      if (this.window === window) this.window = undefined
    })
    window.page.onLoadFinished(() => {
      pushToPage(window.page, pushes.mainProcessMessage, new Date().toLocaleString())
    })
    window.page.onWindowRequested(({ url }) => void openWebAddress(url))
    window.page.loadFile(mainPageFile()).catch(error => log.error('[main-window] loading the page failed:', error))
  }

  getWindow(): ShellWindow | undefined {
    return this.window?.isDestroyed() ? undefined : this.window
  }

  performOperation(type: string): null | undefined {
    const window = this.getWindow()
    switch (type) {
      case 'minimize':
        window?.minimize()
        return undefined
      case 'maximize':
        if (window?.isMaximized()) window.unmaximize()
        else window?.maximize()
        return undefined
      case 'close':
        // The page has asked its question already.
        if (window) this.close()
        return undefined
      default:
        return null
    }
  }

  /** From now on closing the window no longer hides it. */
  markAsQuitting(): void {
    this.isQuitting = true
  }

  hasTray(): boolean {
    return this.isTrayShown
  }

  setTrayShown(isShown: boolean): void {
    this.isTrayShown = isShown
    const window = this.getWindow()
    pushToPage(window?.page, pushes.trayChanged, isShown)
    // Nothing else would show that the program still runs.
    if (!isShown && !window) this.showAndFocus()
  }

  /** Whether the program goes on when its window is closed. */
  staysInTray(): boolean {
    return !this.isQuitting && this.isTrayShown && this.settingsStore.getSetting().minimize_to_tray
  }

  /** A new window for one that the browser has taken with it. */
  replaceWindow(): void {
    if (this.isQuitting) return
    this.window = undefined
    this.initialize()
  }

  showAndFocus(): void {
    const window = this.getWindow()
    if (!window) {
      // The first window waits for its place in the start-up.
      if (this.wasOpened) this.replaceWindow()
      return
    }
    const { app } = desktopShell()
    if (app.platform === 'darwin') app.show()
    if (window.isMinimized()) window.restore()
    window.show()
    if (app.platform === 'darwin') app.focus()
    window.focus()
  }

  private asksBeforeClosing(): boolean {
    // macOS has no switch for the question.
    const mayAsk = desktopShell().app.platform !== 'darwin' && this.settingsStore.getSetting().exit_show_toast
    return mayAsk && !this.staysInTray()
  }

  private askToClose(window: ShellWindow): void {
    // The task bar can close a window that is minimised.
    this.showAndFocus()
    pushToPage(window.page, pushes.closeRequested)
  }

  private close(): void {
    if (this.staysInTray()) this.getWindow()?.hide()
    else desktopShell().app.quit()
  }
}
