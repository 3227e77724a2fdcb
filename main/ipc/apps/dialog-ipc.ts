/*
 * Lets a page choose a folder or a file in a dialog over the main window, and answers with one
 * path or null.
 */
import { dialogs as channels } from '../../../common/ipc/channels/apps'
import { desktopShell, type OpenDialogOptions } from '../../../platform/desktop-shell/main'
import { handleFamily } from '../../desktop/handle-family'
import type { MainWindow } from '../../desktop/windows/main-window'

export function registerDialogIpc(mainWindow: Pick<MainWindow, 'getWindow'>): void {
  const pick = async (options: OpenDialogOptions): Promise<string | null> => {
    const window = mainWindow.getWindow()
    // Without a main window no dialog opens and the answer is null, just as when the user cancels.
    return (window && (await desktopShell().dialogs.open(window, options))?.[0]) || null
  }
  handleFamily(channels, {
    selectFolder(_context, options) {
      const { title = '选择目录', defaultPath } = options ?? {}
      return pick({ title, defaultPath, pick: 'folder', createFolder: true })
    },
    selectFile: () => pick({ title: '选择文件', pick: 'files' }),
  })
}
