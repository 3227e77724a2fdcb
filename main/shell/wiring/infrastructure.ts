import { electronQueueRuntime } from '../../apps/queue/queue-runtime'
import { mainEventer } from '../event-bus'
import { ElectronUpdater } from '../updater'
import { MainWindow } from '../windows/main-window'
import { TabsBrowserWindow } from '../windows/tabs-browser-window'
import { TrayController } from '../windows/tray-controller'
import { WindowRegistry } from '../windows/window-registry'
import type { Repositories } from './repositories'

export type Infrastructure = ReturnType<typeof createInfrastructure>

export const createInfrastructure = ({ settingsRepository }: Repositories) => ({
  queueAdapter: electronQueueRuntime,
  windowRegistry: new WindowRegistry(),
  mainWindow: new MainWindow(settingsRepository),
  tabsBrowserWindow: new TabsBrowserWindow(),
  trayController: new TrayController(),
  eventBus: mainEventer,
  updater: new ElectronUpdater(mainEventer),
})
