import { createTray } from './tray'
import type { ShellMenus } from './types'

export function createMenus(headless: boolean): ShellMenus {
  return {
    // Chromium owns the application menu of its windows; copy, paste and quit work there.
    setApplicationMenu() {},
    createTray: options => createTray(options, { headless }),
  }
}
