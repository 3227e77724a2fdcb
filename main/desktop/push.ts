import { desktopShell } from '../../platform/desktop-shell/main'

/** Pushes to the page of every open window. */
export function pushToWindows(channel: string, ...args: unknown[]): void {
  for (const window of desktopShell().windows.all()) {
    if (!window.isDestroyed()) window.page.send(channel, ...args)
  }
}

/** Pushes to every page of the program: those of views inside a window, such as browser tabs, too. */
export function pushToPages(channel: string, ...args: unknown[]): void {
  for (const page of desktopShell().windows.allPages()) {
    if (!page.isDestroyed()) page.send(channel, ...args)
  }
}
