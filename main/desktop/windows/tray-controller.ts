/*
 * Creates one tray icon that brings the main window forward or quits the program, and reports to
 * that window whether the icon is shown, on which its closing behaviour depends.
 */
import { App_Name } from '../../../common/app-constants'
import { desktopShell, type ShellTray } from '../../../platform/desktop-shell/main'
import { appIconFile } from '../../store/resources'
import type { MainWindow } from './main-window'

/** Keeps the program within reach while its window is hidden or gone. */
export class TrayController {
  private tray: ShellTray | undefined

  attachMainWindow(mainWindow: MainWindow): void {
    // Without a window nothing is made, and a later call can still do it.
    if (this.tray || !mainWindow.getWindow()) return
    this.tray = createTrayForWindow(mainWindow)
  }
}

function createTrayForWindow(mainWindow: MainWindow): ShellTray {
  const { app, menus } = desktopShell()
  const showMainWindow = () => mainWindow.showAndFocus()
  const quit = () => {
    // Has to come before the quit, or the window's close handler would prevent the closing.
    mainWindow.markAsQuitting()
    app.quit()
  }
  const tray = menus.createTray({
    icon: appIconFile(),
    tooltip: App_Name,
    menu: [
      { label: '打开主界面', click: showMainWindow },
      { label: '退出', click: quit },
    ],
  })
  tray.onClick(showMainWindow)
  tray.onShownChanged(isShown => mainWindow.setTrayShown(isShown))
  return tray
}
