/*
 * Finds the program's own files: bundled resources under a root that depends on whether the app is
 * packaged, the built page and bridge script under the app path in both cases.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { desktopShell } from '../../platform/desktop-shell/main'

/** The folder with the files that the program brings along: icons, default files, bundled tools. */
export function runtimeResourcesRoot(): string {
  const { app } = desktopShell()
  return app.isPackaged ? app.resourcesPath : join(app.appPath, 'resources')
}

/**
 * Gives undefined when nothing exists there, so callers must handle that.
 */
export function getBundledAssetsDir(subfolder: string): string | undefined {
  const folder = join(runtimeResourcesRoot(), subfolder)
  return existsSync(folder) ? folder : undefined
}

export const appIconFile = (): string => join(runtimeResourcesRoot(), 'icon.png')
export const mainPageFile = (): string => join(desktopShell().app.appPath, 'dist/pages/index.html')
export const bridgeScriptFile = (): string => join(desktopShell().app.appPath, 'dist/bridge/index.js')
