import { desktopShell } from '../../platform/desktop-shell/main'

/** The ordered quit comes first, so that nothing is lost. */
export function restartProgram(): void {
  const { app } = desktopShell()
  app.relaunch()
  app.quit()
}
