/*
 * Starts the services inside the test process, on an in-memory shell, with a scripted model and a
 * local site in place of the outside world. It checks that an app run begun from a conversation
 * hands its rows and file to that conversation, and that deleting the conversation stops the run.
 * The setup first brings up the services, then fills the workspace, app and flow caches that
 * `runApp` works from. Both tests share the context, the site and the list of events.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { DEFAULT_RUN_CONFIG } from '../common/run-params'
import type { SessionEvent } from '../common/sessions/session-events'
import { pythonTask } from '../main/cloud/payload-cipher'
import { addScriptedConnection } from '../main/config/llm/testing'
import { addSessionEventObserver } from '../main/desktop/session-event-bridge'
import { registerAppLifecycle } from '../main/shell/lifecycle'
import { startServices } from '../main/shell/start-services'
import type { AppBootstrapContext } from '../main/shell/wiring/context'
import { createAppBootstrapContext } from '../main/shell/wiring/create-context'
import { applyAppStorageEnvironment, getAppStorageLayout } from '../main/store/storage-layout'
import {
  type ScriptedMessagesServer,
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { findChrome } from '../platform/chrome/running-chrome'
import { appEntries } from '../platform/cloud/seeds/apps/entries'
import { inputsOf, layOut, outputsOf } from '../platform/cloud/seeds/apps/flow'
import { createInMemoryShell, type InMemoryShell } from '../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../platform/desktop-shell/main'
import { build } from '../scripts/build.mjs'
import { endProcessesIn } from './processes'

// Static imports are evaluated before ordinary module code, so only a hoisted block can set this
// before the imported modules read their environment. A value that is already set is kept.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})

const APP = { wkpCode: 'W1', appCode: 'shop-prices' }

const userData = mkdtempSync(join(tmpdir(), 'korvane-app-conversation-'))
const events: SessionEvent[] = []
const files = new Map<string | undefined, string>()
/** Never answers for a page that it doesn't have. */
const site = createServer((request, response) => {
  // A path without a file leaves its request open, so a page there goes on loading. The second
  // test uses this to hold a run in the middle.
  if (files.has(request.url)) response.setHeader('Content-Type', 'text/html').end(files.get(request.url))
})
/**
 * The port is known only once the site listens, so the address is worked out at each call.
 */
const address = (path: string) => `http://127.0.0.1:${(site.address() as AddressInfo).port}${path}`
let shell: InMemoryShell
let model: ScriptedMessagesServer
let context: AppBootstrapContext

// The services as the program starts them, with the real executor and Chrome, and without a cloud.
beforeAll(async () => {
  await build({ only: ['node', 'agentProgram'] })
  Object.assign(process.env, {
    KORVANE_HEADLESS: '1',
    KORVANE_CLOUD_URL: 'http://127.0.0.1:59',
    KORVANE_ACCOUNT_KEY: 'k'.repeat(32),
    KORVANE_ACCOUNT_IV: 'i'.repeat(16),
    DRELLIS_PYTHON_BASE: process.execPath,
  })
  shell = createInMemoryShell({ userData, appPath: resolve(import.meta.dirname, '..') })
  installDesktopShell(shell)
  applyAppStorageEnvironment(getAppStorageLayout())
  model = await startScriptedMessagesServer()
  context = createAppBootstrapContext()
  await addScriptedConnection(model.url)
  registerAppLifecycle(context)
  await startServices(context)
  // The observer is in place before any run starts, so the first test can count the receipts of
  // its run.
  addSessionEventObserver((_channel, _target, event) => events.push(event))

  // Port 0 lets the system choose a free one. `address()` gives null until the server listens,
  // hence the wait.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  // Only the first entry is used. Its steps are published under the code in `APP`, and `/example`
  // is just the address they are made with.
  const [{ steps } = expect.fail()] = appEntries({ shop: address('/example'), news: '', form: '' })
  const graph = layOut(APP.appCode, steps)
  const flow = {
    graph,
    globalParams: inputsOf(steps, graph),
    outputParameters: outputsOf(graph),
    runConfig: DEFAULT_RUN_CONFIG,
  }
  // The encrypted flow has to be served before `downloadSchema` below asks for it, since the site
  // would leave the request hanging.
  files.set('/flow', pythonTask.encrypt(flow, true))
  files.set(
    '/mine',
    '<article class="product"><h2>Oolong</h2><i class="price">9</i><i class="stock">1</i><a href="/1">more</a></article>',
  )
  // The partner's `ownerDir` is also the name of the folder that holds its Chrome profile, which
  // the first test looks up as `workspaces/sales`.
  await context.workspaceService.syncWorkspaceCacheWorkspaces([{ wkpCode: 'W1', wkpName: 'Sales', ownerDir: 'sales' }])
  await context.workspaceService.syncWorkspaceCacheAppInstances([{ ...APP, appName: 'Prices', source: 1 }])
  await context.schemaService.downloadSchema({ ...APP, version: '1', schemaUrl: address('/flow') })
})
afterAll(async () => {
  shell.app.quit()
  await shell.app.ended
  await model.close()
  // `close` alone refuses new connections but waits for open ones, and the unanswered request for
  // `/endless` would hold it up.
  site.close().closeAllConnections()
  // Processes that still work in the folder could write to it while it is being removed, so they
  // are ended first.
  endProcessesIn(userData)
  rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
})

/**
 * Creates a new session for the app and starts a run in it. The address goes in as a run
 * parameter, in place of the one in the flow.
 */
async function runInNewConversation(path: string, is_close_chrome = 1) {
  const { id: sessionId } = (await context.aiSessionService?.tasks.createLocalProductTaskSession(APP)) ?? expect.fail()
  const request = {
    ...APP,
    sessionId,
    is_close_chrome,
    triggerType: 'agent',
    runParams: { url: address(path) },
  } as const
  return { sessionId, ...(await context.workspaceBridgeService.runApp(request)) }
}

it('gives a conversation the rows of its own address, once, and their file', async () => {
  const { workspaceBridgeService: bridge } = context
  // Requests without tools are left out both when replying and when counting, so only those of the
  // conversation itself matter here.
  const isOfConversation = ({ body }: ScriptedRequest) => Boolean(body.tools?.length)
  // The answer is scripted before the run starts, because the end of the run is what makes the
  // conversation ask the model.
  model.reply({ text: 'One product.', when: isOfConversation })
  const { sessionId, taskId } = await runInNewConversation('/mine', 0)
  await expect.poll(() => events.some(({ type }) => type === 'complete')).toBe(true)

  // An array in `toMatchObject` must also match in length, so a second receipt would fail this.
  expect(events.filter(({ type }) => type === 'tool_receipt')).toMatchObject([
    { sessionId, taskId, status: 'completed' },
  ])
  // Exactly one request may carry the result. Stringified JSON has its line breaks escaped, so
  // `.*` can reach across the whole message.
  expect(model.requests.filter(isOfConversation).map(({ body }) => JSON.stringify(body.messages))).toEqual([
    expect.stringMatching(/<workspace_app_run_result.*Oolong.*applied/),
  ])
  const [file] = (await bridge.getAppRunResult(taskId, sessionId))?.receipt?.stagedOutputs ?? []
  expect(file?.name).toMatch(/\.csv$/)
  // The file of the run and the workset of the session must name the same workset and the same
  // revision.
  expect(context.workspaceContentSessionService?.listWorksets({ workspaceId: 'W1', sessionId })).toMatchObject([
    { worksetId: file?.worksetId, headRevisionId: file?.revisionId, attachedToSession: true },
  ])

  // Chrome was asked to stay, until whoever kept it is done.
  const chrome = () => findChrome(join(userData, 'workspaces/sales/chromeUserData'))
  expect(await chrome()).not.toBeNull()
  expect(await bridge.stopWorkspaceBrowser('W1')).toEqual({ status: 'success' })
  expect(await chrome()).toBeNull()
})

it('stops the run of a conversation that is deleted', async () => {
  // Listens before the run starts, so the request can't be missed. The promise settles only for
  // `/endless`.
  const asked = new Promise(done => site.on('request', ({ url }) => url === '/endless' && done(url)))
  const { sessionId, taskId } = await runInNewConversation('/endless')
  // From here the run is surely loading its page, so the deletion meets a run in progress and not
  // one still being prepared.
  await asked
  await context.aiSessionService?.deleteSession(sessionId)
  // Read without polling: the run has to be cancelled by the time `deleteSession` resolves.
  expect(context.workspaceBridgeService.getAppRunStatus(taskId)).toMatchObject({
    status: 'cancelled',
    runLog: { status: 4 },
  })
})
