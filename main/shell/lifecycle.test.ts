/*
 * Checks what the lifecycle handlers do when the window vanishes and when the user starts the
 * program a second time. An in-memory shell plays the desktop, and the clean-up is held at its
 * first step, so a context with nothing but the main window is enough. The handlers must be
 * registered before the window is opened or destroyed.
 */
import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { MainWindow } from '../desktop/windows/main-window'
import { registerAppLifecycle } from './lifecycle'
import type { AppBootstrapContext } from './wiring/context'

// Chromium closes a window unasked while its page hasn't loaded, or has crashed.
it.each([
  ['goes on with a tray, and a second start brings a new one', true, { quits: false, windows: 1 }],
  ['quits without a tray', false, { quits: true, windows: 0 }],
])('when the window goes unasked, the program %s', (_, hasTray, outcome) => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  // The quit stays at its first step, so that no service is needed.
  shell.channels.drain = () => new Promise(() => {})
  const mainWindow = new MainWindow({ getSetting: () => ({ minimize_to_tray: true, exit_show_toast: true }) })
  registerAppLifecycle({ mainWindow } as AppBootstrapContext)
  let quits = false
  shell.app.onBeforeQuit(() => {
    quits = true
  })
  mainWindow.initialize()
  mainWindow.setTrayShown(hasTray)

  // Without a tray this already starts the quit, so the second start below asks for a relaunch and
  // opens no window.
  mainWindow.getWindow()?.destroy()
  shell.app.fireSecondInstance()
  expect({ quits, windows: shell.windows.all().length }).toEqual(outcome)
})

it('opens again after the quit when the user starts it meanwhile', () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  // A drain that never settles keeps the program in its clean-up, which is when the last second
  // start has to arrive.
  shell.channels.drain = () => new Promise(() => {})
  const mainWindow = new MainWindow({ getSetting: () => ({ minimize_to_tray: true, exit_show_toast: true }) })
  registerAppLifecycle({ mainWindow } as AppBootstrapContext)
  mainWindow.initialize()

  // While the program runs normally, a second start only brings the window forward.
  shell.app.fireSecondInstance()
  expect(shell.app.relaunches).toHaveLength(0)
  shell.app.quit()
  shell.app.fireSecondInstance()
  expect(shell.app.relaunches).toHaveLength(1)
})
