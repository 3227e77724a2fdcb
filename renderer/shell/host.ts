import { installationSettings, pageGlobals } from './bridge/bridge'

export const isMac = pageGlobals().shellToolkitBridge?.process.platform === 'darwin'

/** Whether the page draws the window's buttons. Where it is false, the window has a frame of its own. */
export const framelessWindow = installationSettings().framelessWindow
