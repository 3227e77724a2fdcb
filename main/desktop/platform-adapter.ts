import { desktopShell } from '../../platform/desktop-shell/main'
import { getLogFilePath, log } from '../logging/product-log'
import { type ImageProcessor, nativeImageProcessor } from './images'
import { openWebAddress } from './system-actions'

/** What the agent core may know of the program it runs in; it never sees the desktop shell itself. */
export interface AgentPlatform {
  readonly appRootPath: string
  readonly resourcesPath: string
  readonly isPackaged: boolean
  readonly appVersion: string
  readonly imageProcessor: ImageProcessor
  readonly logger: typeof log
  /** True for a development run. */
  readonly isDebugMode: boolean
  /** Today's product log; nothing while none is kept. */
  getLogFilePath(): string | undefined
  openPath(path: string): Promise<void>
  openExternal(url: string): Promise<void>
  showItemInFolder(path: string): void
  quit(): void
  systemDarkMode(): boolean
}

export function createElectronPlatform(): AgentPlatform {
  const { app, system } = desktopShell()
  return {
    appRootPath: app.appPath,
    resourcesPath: app.resourcesPath || app.appPath,
    isPackaged: app.isPackaged,
    appVersion: app.version,
    imageProcessor: nativeImageProcessor,
    logger: log,
    isDebugMode: !app.isPackaged,
    getLogFilePath,
    async openPath(path) {
      const error = await system.openPath(path)
      if (error) throw new Error(error)
    },
    async openExternal(url) {
      if (!(await openWebAddress(url))) throw new Error('The address could not be opened in the web browser.')
    },
    showItemInFolder: path => system.showItemInFolder(path),
    quit: () => app.quit(),
    systemDarkMode: () => system.prefersDark(),
  }
}
