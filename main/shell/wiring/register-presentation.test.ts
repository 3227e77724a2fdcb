/*
 * Starts the real context on an in-memory shell and a temporary folder, then looks at it the way a
 * page would. The session manager is supplied but the AI session service is left out, so the test
 * sees both sides: channels that open and a warning that names what is absent. After that it sends
 * workspaces and apps through the page API and reads them back through the bridge.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ai } from '../../../common/ipc/channels/ai'
import { runQueue } from '../../../common/ipc/channels/apps'
import { fileActions, files } from '../../../common/ipc/channels/files'
import { workspaceFolders } from '../../../common/ipc/channels/system'
import { workspaceBridge } from '../../../common/ipc/channels/workspace-bridge'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { resourcesWithGit } from '../../content/git/testing/shipped-git'
import { pageApi } from '../../ipc/testing'
import { log } from '../../logging/product-log'
import { SessionManager } from '../../sessions/session-manager'
import type { SessionServices } from '../../sessions/session-services'
import { applyAppStorageEnvironment, getAppStorageLayout } from '../../store/storage-layout'
import type { AppBootstrapContext } from './context'
import { createAppBootstrapContext } from './create-context'
import { registerPresentation } from './register-presentation'
import { startWorkspaceContent } from './workspace-content'

let userData: string
let context: AppBootstrapContext
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'korvane-presentation-'))
})
// The database closes first, because a file that is still open cannot be deleted on every
// platform.
afterEach(() => {
  context.databaseRuntime.close()
  rmSync(userData, { recursive: true })
})

it('opens the channels of every service that is there, and names the others', async () => {
  const shell = createInMemoryShell({ userData, resourcesPath: await resourcesWithGit() })
  // The shell has to be installed before the context is built, since the window counted below is
  // expected in this very shell.
  installDesktopShell(shell)
  applyAppStorageEnvironment(getAppStorageLayout())
  context = createAppBootstrapContext()
  // The spy keeps the warning out of the test output and records it for the assertions below.
  const warn = vi.spyOn(log, 'warn').mockImplementation(() => {})

  context.workspaceContentSessionService = await startWorkspaceContent(context)
  // The spread makes a new object, so the shared context itself gets no session manager. Its empty
  // services are enough only while the test calls nothing that uses them.
  registerPresentation({ ...context, sessionManager: new SessionManager({} as SessionServices) })
  expect(shell.windows.all()).toHaveLength(1)
  const names = shell.channels.names()
  for (const { channel } of [...Object.values(files), ...Object.values(fileActions)]) expect(names).toContain(channel)
  expect(names).not.toContain(ai.getSessions.channel)
  expect(names).toContain(runQueue.enqueueFirst.channel)
  // A call is recorded as an array of arguments, and String joins them, so the name may stand in
  // whichever argument carries it.
  expect(String(warn.mock.lastCall)).toContain('aiSessionService')
  expect(String(warn.mock.lastCall)).not.toContain('sessionManager')

  const folders = pageApi(shell.page, workspaceFolders)
  const partners = pageApi(shell.page, workspaceBridge)
  const app = { appCode: 'A1', wkpCode: 'W1', appName: 'Search', source: 0 }
  expect(await folders.syncWorkspaces({ workspaces: [{ wkpCode: 'W1', wkpName: 'Sales', ownerDir: 'w1' }] })).toEqual({
    success: true,
  })
  // An empty code comes back as a failure value with its reason, not as a rejected promise.
  expect(await folders.syncAppInstances({ appInstances: [{ ...app, appCode: '' }] })).toEqual({
    success: false,
    error: 'appCode must be a non-empty string',
  })
  await folders.syncAppInstances({ appInstances: [app] })
  // The app is named "Search" and the keyword is "search", so this also holds the search to
  // ignoring case.
  expect(await partners.searchApps({ wkpCode: 'W1', keyword: 'search' })).toMatchObject({
    success: true,
    apps: [{ appCode: 'A1', executionState: 'idle' }],
  })
  // W9 was never synced, which must also give an answer and not a rejection.
  expect(await partners.getWorkspaceStatus({ wkpCode: 'W9' })).toEqual({ success: false, error: '工作区不存在' })
})
