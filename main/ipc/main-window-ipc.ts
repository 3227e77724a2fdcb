import { mainWindow as channels } from '../../common/ipc/channels/system'
import { handleFamily } from '../desktop/handle-family'
import { restartProgram } from '../desktop/restart'
import type { MainWindow } from '../desktop/windows/main-window'

export function registerMainIpc(mainWindow: MainWindow): void {
  handleFamily(channels, {
    performOperation: (_context, { type }) => mainWindow.performOperation(type),
    hasTray: () => mainWindow.hasTray(),
    restart: () => restartProgram(),
  })
}

/** The window appears at this place in the order: its page asks only after every handler is there. */
export function registerLegacyMainWindowIpc(mainWindow: MainWindow): void {
  mainWindow.initialize()
}
