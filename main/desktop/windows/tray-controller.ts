import { App_Name } from '../../../common/app-constants'
import { desktopShell, type ShellTray } from '../../../platform/desktop-shell/main'
import { appIconFile } from '../../store/resources'
import type { MainWindow } from './main-window'

/** Keeps the program within reach while its window is hidden. */
export class TrayController {
  private tray: ShellTray | undefined

  attachMainWindow(mainWindow: MainWindow): void {
    if (this.tray || !mainWindow.getWindow()) return
    this.tray = createTrayForWindow(mainWindow)
  }
}

function createTrayForWindow(mainWindow: MainWindow): ShellTray {
  const { app, menus } = desktopShell()
  const showMainWindow = () => mainWindow.showAndFocus()
  const tray = menus.createTray(appIconFile())
  tray.setTooltip(App_Name)
  tray.setMenu([
    { label: '打开主界面', click: showMainWindow },
    {
      label: '退出',
      click: () => {
        mainWindow.markAsQuitting()
        app.quit()
      },
    },
  ])
  tray.onClick(showMainWindow)
  tray.onDoubleClick(showMainWindow)
  return tray
}
