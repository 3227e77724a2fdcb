import type { DesktopShell } from './types'

export { PAGE_LOG_CHANNEL } from './page-messages'
export type * from './types'

let installed: DesktopShell | undefined

/** The entry installs the real shell before anything else loads; tests install the one in memory. */
export function installDesktopShell(shell: DesktopShell): void {
  installed = shell
}

export function desktopShell(): DesktopShell {
  if (!installed) throw new Error('The desktop shell is not installed.')
  return installed
}
