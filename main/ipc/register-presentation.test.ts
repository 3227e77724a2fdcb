/*
 * Starts the presentation layer on an in-memory shell and checks which channels are open. The
 * steps build on each other: the shell is installed, the storage environment applied, the context
 * created, and only then are the handlers registered. The database and the folder are kept outside
 * the test so that the cleanup can reach them.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ai } from '../../common/ipc/channels/ai'
import { fileActions, files } from '../../common/ipc/channels/files'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { SessionManager } from '../sessions/session-manager'
import type { SessionServices } from '../sessions/session-services'
import { log } from '../shell/logging/product-log'
import type { AppBootstrapContext } from '../shell/wiring/context'
import { createAppBootstrapContext } from '../shell/wiring/create-context'
import { applyAppStorageEnvironment, getAppStorageLayout } from '../store/storage-layout'
import { registerPresentation } from './register-presentation'

let userData: string
let context: AppBootstrapContext
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'korvane-presentation-'))
})
afterEach(() => {
  // The database must be closed before its folder goes, since Windows refuses to delete files that
  // are still open.
  context.databaseRuntime.close()
  rmSync(userData, { recursive: true })
})

it('opens the channels of every service that is there, and names the others', () => {
  const shell = createInMemoryShell({ userData })
  installDesktopShell(shell)
  applyAppStorageEnvironment(getAppStorageLayout())
  context = createAppBootstrapContext()
  const warn = vi.spyOn(log, 'warn').mockImplementation(() => {})

  // The session manager is added to the bootstrap context by hand, with an empty object for its
  // services.
  registerPresentation({ ...context, sessionManager: new SessionManager({} as SessionServices) })
  expect(shell.windows.all()).toHaveLength(1)
  const names = shell.channels.names()
  for (const { channel } of [...Object.values(files), ...Object.values(fileActions)]) expect(names).toContain(channel)
  expect(names).not.toContain(ai.getSessions.channel)
  // String joins the arguments of the last warning, so the name is found in whichever argument it
  // stands. Without a warning the text would be 'undefined' and this check would fail.
  expect(String(warn.mock.lastCall)).toContain('aiSessionService')
  expect(String(warn.mock.lastCall)).not.toContain('sessionManager')
})
