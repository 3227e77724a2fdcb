import { framelessWindow, isMac } from '../../shell/host'

/** Whether the page draws the three window buttons. On macOS, and where the window has a frame, the system does. */
export const drawsWindowControls = framelessWindow && !isMac

/** Whether the system's buttons lie over the page's upper left corner. */
export const hasButtonsInPage = framelessWindow && isMac
