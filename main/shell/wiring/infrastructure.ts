/*
 * Creates the parts that the desktop side of the program stands on: queue, scheduler, windows,
 * tray, event bus and updater. The updater gets the same event bus that the context exposes, so
 * its events reach the listeners there.
 */
import { electronQueueRuntime } from '../../apps/queue/queue-runtime'
import { mainEventer } from '../../desktop/event-bus'
import { ElectronUpdater } from '../../desktop/updater'
import { MainWindow } from '../../desktop/windows/main-window'
import { TabsBrowserWindow } from '../../desktop/windows/tabs-browser-window'
import { TrayController } from '../../desktop/windows/tray-controller'
import { WindowRegistry } from '../../desktop/windows/window-registry'
import type { Repositories } from './repositories'
import { createScheduler } from './schedules'

/**
 * Taken from the function's result, so a new entry below also becomes part of AppBootstrapContext.
 */
export type Infrastructure = ReturnType<typeof createInfrastructure>

export const createInfrastructure = (repositories: Repositories) => ({
  queueAdapter: electronQueueRuntime,
  schedulerAdapter: createScheduler(repositories),
  windowRegistry: new WindowRegistry(),
  mainWindow: new MainWindow(repositories.settingsRepository),
  tabsBrowserWindow: new TabsBrowserWindow(),
  trayController: new TrayController(),
  eventBus: mainEventer,
  updater: new ElectronUpdater(mainEventer),
})
