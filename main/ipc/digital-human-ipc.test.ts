/*
 * Checks that the runtime IPC handlers tell the windows about a session after the service has
 * accepted it. Each test gets a fresh service fixture and an in-memory shell; calls go in through
 * the page's API, and pushes are read back from the same page.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { digitalHumanRuntime } from '../../common/ipc/channels/digital-human'
import { pushes } from '../../common/ipc/channels/pushes'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { sessionGuard } from '../desktop/handle-family'
import { createRuntimeFixture } from '../digital-humans/runtime/testing'
import { registerDigitalHumanRuntimeIpc } from './digital-human-ipc'
import { pageApi } from './testing'

let runtime: ReturnType<typeof createRuntimeFixture>
let shell: InMemoryShell
beforeEach(() => {
  runtime = createRuntimeFixture()
  shell = createInMemoryShell({ userData: runtime.folder })
  installDesktopShell(shell)
  // The installed guard is an empty function, so it refuses no call.
  sessionGuard.install(() => {})
  registerDigitalHumanRuntimeIpc(runtime.service)
})
afterEach(() => runtime.remove())

it('announces a session that got its role, and none that failed', async () => {
  const page = pageApi(shell.page, digitalHumanRuntime)
  const session = { sessionId: 's1', workspaceId: 'ws', workspaceRoot: '/partner' }
  const message = { ...session, userMessage: 'Hello' }
  expect(await page.startIfMatched(message)).toMatchObject({ matched: true, session })
  expect(await page.ensureSession(session)).toMatchObject(session)
  // The message itself is valid, so it is the service that refuses the unknown session.
  await expect(page.start({ ...message, sessionId: 'missing' })).rejects.toThrow()
  // The whole list is compared: an extra push for the failed start, or a different order, would
  // fail here.
  expect(shell.page.receivedOn(pushes.digitalHumanRuntimeChanged.channel)).toEqual([
    [{ sessionId: 's1', action: 'start-if-matched' }],
    [{ sessionId: 's1', action: 'ensure-session' }],
  ])
})
