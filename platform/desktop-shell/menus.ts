import { createShellEvent } from './shell-event'
import type { ShellMenus } from './types'

export interface MenusOptions {
  log?: (text: string) => void
}

/**
 * Chromium owns the application menu of its windows (copy, paste and quit work there), and it offers no tray icon.
 * So both are only noted; with a hidden window, a second start of the program brings it back.
 */
export function createMenus({ log = text => console.info(text) }: MenusOptions = {}): ShellMenus {
  return {
    setApplicationMenu() {
      log('[desktop-shell] The application menu is the one of Chromium.')
    },
    createTray() {
      log('[desktop-shell] No tray icon here: a second start of the program brings a hidden window back.')
      return {
        setTooltip() {},
        setMenu() {},
        onClick: createShellEvent().event,
        onDoubleClick: createShellEvent().event,
      }
    },
  }
}
