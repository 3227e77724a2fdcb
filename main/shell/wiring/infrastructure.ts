import { electronQueueRuntime } from '../../apps/queue/queue-runtime'
import { mainEventer } from '../../desktop/event-bus'
import { ElectronUpdater } from '../../desktop/updater'
import { MainWindow } from '../../desktop/windows/main-window'
import { TabsBrowserWindow } from '../../desktop/windows/tabs-browser-window'
import { TrayController } from '../../desktop/windows/tray-controller'
import { WindowRegistry } from '../../desktop/windows/window-registry'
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
