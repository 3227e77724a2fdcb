import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { getAppStateStore } from '../store/app-state-store'
import { applyAppStorageEnvironment, getAppStorageLayout } from '../store/storage-layout'
import { bootstrapApp } from './bootstrap-app'

let userData: string
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'korvane-bootstrap-'))
})
afterEach(() => rmSync(userData, { recursive: true }))

it('closes what it opened when a late step of the start fails', async () => {
  const shell = createInMemoryShell({ userData })
  shell.menus.createTray = () => {
    throw new Error('no tray')
  }
  installDesktopShell(shell)
  applyAppStorageEnvironment(getAppStorageLayout())
  bootstrapApp()

  expect(await shell.app.ended).toBe(0)
  expect(shell.app.errorBoxes).toEqual([{ title: 'Korvane 启动失败', text: 'no tray' }])
  expect(() => getAppStateStore().loadConfig()).toThrow('SQLite database is closed')
})
