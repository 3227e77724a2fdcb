import type { Push } from '../../common/ipc/contract'
import { desktopShell, type ShellPage } from '../../platform/desktop-shell/main'

// The push's row alone says what goes along with it: left to infer, the compiler would take a wrong payload for the type.

/** Pushes to one page, if there is one. */
export function pushToPage<Args extends unknown[]>(
  page: ShellPage | undefined,
  { channel }: Push<Args>,
  ...args: NoInfer<Args>
): void {
  if (page && !page.isDestroyed()) page.send(channel, ...args)
}

/** Pushes to the page of every open window. */
export function pushToWindows<Args extends unknown[]>(push: Push<Args>, ...args: NoInfer<Args>): void {
  for (const window of desktopShell().windows.all()) {
    if (!window.isDestroyed()) pushToPage(window.page, push, ...args)
  }
}

/** Pushes to every page of the program: those of views inside a window, such as browser tabs, too. */
export function pushToPages<Args extends unknown[]>(push: Push<Args>, ...args: NoInfer<Args>): void {
  for (const page of desktopShell().windows.allPages()) pushToPage(page, push, ...args)
}
