/*
 * Runs the real start against an in-memory shell and a temporary data folder, with the creation of
 * the tray as the point of failure. Modules are reset before each test, so they are imported
 * inside `start` and share one fresh set of state.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'

let userData: string
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'korvane-bootstrap-'))
  // The program starts once in a process.
  vi.resetModules()
})
afterEach(() => rmSync(userData, { recursive: true }))

async function start(createTray: (shell: InMemoryShell) => never): Promise<InMemoryShell> {
  const shell = createInMemoryShell({ userData })
  shell.menus.createTray = () => createTray(shell)
  const { installDesktopShell } = await import('../../platform/desktop-shell/main')
  const { applyAppStorageEnvironment, getAppStorageLayout } = await import('../store/storage-layout')
  const { bootstrapApp } = await import('./bootstrap-app')
  // `bootstrapApp` asks for the shell at once, so it must be installed before.
  installDesktopShell(shell)
  applyAppStorageEnvironment(getAppStorageLayout())
  bootstrapApp()
  return shell
}

it('closes what it opened when a late step of the start fails', async () => {
  const shell = await start(() => {
    throw new Error('no tray')
  })
  // Zero means that the ordered quit ran; a failure before the services start exits with 1.
  expect(await shell.app.ended).toBe(0)
  expect(shell.app.errorBoxes).toEqual([{ title: 'Korvane 启动失败', text: 'no tray' }])
  const { getAppStateStore } = await import('../store/app-state-store')
  expect(() => getAppStateStore().loadConfig()).toThrow('SQLite database is closed')
})

it('reports no failure when the user quits in the middle of the start', async () => {
  const shell = await start(({ app }) => {
    // Quits first and then throws, so the error must be logged without a box.
    app.quit()
    throw new Error('SQLite database is closed')
  })
  expect(await shell.app.ended).toBe(0)
  expect(shell.app.errorBoxes).toEqual([])
})
