import { framelessWindow, isMac } from '../../shell/host'

/** Whether the page draws the three window buttons. On macOS, and where the window has a frame, the system does. */
export const drawsWindowControls = framelessWindow && !isMac

/** Whether the system's buttons lie over the page's upper left corner. */
export const hasButtonsInPage = framelessWindow && isMac

export const NO_TRAY_REASON = '当前桌面没有可用的系统托盘，关闭窗口会退出应用。'
