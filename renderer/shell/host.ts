import { installationSettings, pageGlobals } from './bridge/bridge'

const platform = pageGlobals().shellToolkitBridge?.process.platform

export const isMac = platform === 'darwin'

/** Whether "Work" and "work" are one folder on this computer. */
export const ignoresCase = isMac || platform === 'win32'

/** Whether the page draws the window's buttons. Where it is false, the window has a frame of its own. */
export const framelessWindow = installationSettings().framelessWindow
