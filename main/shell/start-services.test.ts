/*
 * Runs the services as a whole: a real context, database and agent program, with an in-memory
 * desktop and a scripted model in place of the outside world. The set-up starts them once in a
 * temporary folder, and the tests share that one program, its events and its database. Most tests
 * queue the model's answers first, then send a message, then look at the request that the model
 * got or at what was stored. The order of the tests matters, since the last one quits the program
 * for good.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Workspace } from '../../common/config/stored-config'
import { workspaceFolders } from '../../common/ipc/channels/system'
import { workspaceBridge } from '../../common/ipc/channels/workspace-bridge'
import type { SessionEvent } from '../../common/sessions/session-events'
import { BackgroundShells } from '../../platform/agent-program/background-shells'
import { agentProgramPath } from '../../platform/agent-program/testing/agent-program-path'
import {
  type ScriptedAnswer,
  type ScriptedMessagesServer,
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../../platform/agent-program/testing/scripted-messages-server'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { getDrellisClaudeConfigDir } from '../config/agent-program/program-config-file'
import { addScriptedConnection } from '../config/llm/testing'
import { getSessionStateStore } from '../config/sessions/session-state-store'
import { addWorkspace } from '../config/workspaces'
import { resourcesWithGit } from '../content/git/testing/shipped-git'
import { addSessionEventObserver } from '../desktop/session-event-bridge'
import { pageApi } from '../ipc/testing'
import type { SessionManager } from '../sessions/session-manager'
import { defaultSessionRuntimeHooks, sessionRuntimeHooks } from '../sessions/session-runtime-hooks'
import { applyAppStorageEnvironment, getAppStorageLayout } from '../store/storage-layout'
import { getWorkspaceToolCallbacks } from '../tools/workspace-server/workspace-tool-callbacks'
import { registerAppLifecycle } from './lifecycle'
import { startServices } from './start-services'
import type { AppBootstrapContext } from './wiring/context'
import { createAppBootstrapContext } from './wiring/create-context'

// Hoisted above the imports, so modules that read these variables while they load already see
// them.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  process.env.KORVANE_TRACE_OPERATIONS = '0'
})

/**
 * Keeps the original object, because the set-up puts a new one in its place and the end has to
 * restore it.
 */
const environment = process.env
let userData: string
let shell: InMemoryShell
let model: ScriptedMessagesServer
let context: AppBootstrapContext
let sessions: SessionManager
let workspace: Workspace
/**
 * Filled by the observer from the set-up on and not emptied between tests, so a search here also
 * sees the events of earlier ones.
 */
const events: SessionEvent[] = []

// The services as the program starts them, with the real agent program and a model that plays a script.
beforeAll(async () => {
  userData = mkdtempSync(join(tmpdir(), 'korvane-services-'))
  // Without a real Python, no environment is made for it.
  process.env = { ...environment, DRELLIS_PYTHON: process.execPath, DRELLIS_PYTHON_BASE: process.execPath }
  // The app path is the folder two levels above the agent program, so the services find the same
  // program that the tests use.
  const appPath = dirname(dirname(await agentProgramPath()))
  const resourcesPath = await resourcesWithGit()
  shell = createInMemoryShell({ userData, appPath, resourcesPath, isPackaged: true })
  // Has to come before the next line and before the context: both reach the desktop through the
  // installed shell.
  installDesktopShell(shell)
  applyAppStorageEnvironment(getAppStorageLayout())
  model = await startScriptedMessagesServer()
  context = createAppBootstrapContext()
  await addScriptedConnection(model.url)
  // Registered before the services start, as the quit at the end of these tests runs through these
  // handlers.
  registerAppLifecycle(context)
  await startServices(context)
  // The field is empty until `startServices` has filled it, so this check also gives the variable
  // below its definite type.
  if (!context.sessionManager) throw new Error('No sessions')
  sessions = context.sessionManager
  const rootPath = join(userData, 'partner')
  mkdirSync(rootPath)
  workspace = addWorkspace({ name: 'Sales', rootPath })
  addSessionEventObserver((_channel, _target, event) => events.push(event))
})
afterAll(async () => {
  await model.close()
  process.env = environment
  // Retries help where the system still holds a file for a moment after its process has ended.
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
})

const rows = (sql: string) => context.databaseRuntime.read(connection => connection.prepare(sql).raw().all())
// The program also asks beside a conversation, such as for a title; that gets no answer and counts for nothing.
const isOfConversation = ({ body }: ScriptedRequest) => Boolean(body.tools?.length)
/**
 * A plain string is short for an answer of text; an object can also call tools. Both get the
 * condition from above, so a request for a title can't use up an answer that belongs to the
 * conversation.
 */
const reply = (...answers: (string | ScriptedAnswer)[]) =>
  model.reply(
    ...answers.map(answer => ({ ...(typeof answer === 'string' ? { text: answer } : answer), when: isOfConversation })),
  )
/**
 * Takes the whole body as text, so a test can look for a phrase without knowing in which part of
 * the request it stands.
 */
const lastRequest = () => JSON.stringify(model.requests.findLast(isOfConversation)?.body)
const open = async () => (await sessions.createSession(workspace.id, { name: 'Figures' })).id

it('has a handler for every channel, and a service behind every hook and every tool', async () => {
  const folder = join(import.meta.dirname, '../../common/ipc/channels')
  const files = readdirSync(folder).filter(name => name !== 'pushes.ts')
  const modules: Record<string, object>[] = await Promise.all(files.map(name => import(join(folder, name))))
  // Goes from the modules to their exported groups, from those to their rows, and keeps the
  // channel name of each row.
  const channels = modules.flatMap(module => Object.values(module).flatMap(Object.values)).map(row => row.channel)
  // Proves that the collection above found real channels. An empty list would pass the comparison
  // below without checking anything.
  expect(channels).toContain('ai:send-message')
  const handled = shell.channels.names()
  expect(channels.filter(channel => !handled.includes(channel))).toEqual([])

  // Lists the hooks that nobody has replaced: those that are no function, or still the very
  // function of the defaults.
  const atDefault = Object.entries(sessionRuntimeHooks())
    .filter(([name, hook]) => typeof hook !== 'function' || hook === Reflect.get(defaultSessionRuntimeHooks, name))
    .map(([name]) => name)
  // These four may stay at their default. A new hook without a service behind it makes this list
  // longer and the test fail.
  expect(atDefault).toEqual(['updateBadgeCount', 'onSessionStarted', 'onSessionStopped', 'captureException'])

  const callbacks = [
    'presentFiles contentList contentOpen contentRead contentDiff resolveRuntimeScope appCatalog getAppToolSpecs',
    'runAppTool workflowPlan workflowStart workflowStatus scheduleAppTask schedulePromptTask scheduledTaskList',
    'scheduledTaskUpdate scheduledTaskDelete scheduledTaskRun runRunnableAgent readRuntimeMemory writeRuntimeMemory',
    'listRuntimeMemory taskList taskGet materialSearch materialGet getUserProfile',
  ].flatMap(names => names.split(' '))
  // Compares the whole object, so a callback that is missing fails the test, and so does one that
  // isn't named above.
  expect(getWorkspaceToolCallbacks()).toEqual(Object.fromEntries(callbacks.map(name => [name, expect.any(Function)])))
})

it('lets a partner answer in its role, and records the run of a file that it makes', async () => {
  reply('Here is your report.')
  const id = await open()
  await sessions.sendMessage(id, '生成一份报告')
  // `sendMessage` resolves when the turn is over, so the answer can be read at once.
  expect((await sessions.getSession(id))?.messages.at(-1)).toMatchObject({ content: 'Here is your report.' })
  const request = lastRequest()
  expect(request).toContain('<digital_human_role_prompt')
  expect(request).toContain('run-agent')
  // Compares the whole table, so it holds only as long as no earlier test has recorded a run.
  expect(rows(`SELECT session_id, status FROM execution_runs`)).toEqual([[id, 'succeeded']])
})

it("follows a partner's rules, and says when its apps have changed", async () => {
  const { workspaceService, workspaceSessionService: partners, aiSessionService: conversations } = context
  await workspaceService.syncWorkspaceCacheWorkspaces([{ wkpCode: 'W1', wkpName: 'Sales', ownerDir: 'sales' }])
  // Written before the conversation is made, so that its first request can already carry the
  // rules.
  partners?.profiles.writeContextFile('W1', '# House rules')
  const { id = '' } = (await conversations?.tasks.createLocalProductTaskSession({ wkpCode: 'W1' })) ?? {}
  reply('Hello.')
  await sessions.sendMessage(id, 'Hello')
  expect(lastRequest()).toContain('House rules')
  const app = { appCode: 'A1', wkpCode: 'W1', appName: 'Search', source: 0 }
  await workspaceService.syncWorkspaceCacheAppInstances([app])
  const stale = { type: 'app_toolset_stale', sessionId: id, appToolsetRevision: '4f53cda18c2baa0c' }
  // The event isn't tied to the end of the sync call, so the test waits for it. Only the named
  // fields have to match.
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining(stale)))
})

it('runs an agent that a conversation has just made, there and with another partner that gets it', async () => {
  const { workspaceService, workspaceSessionService: partners, aiSessionService: conversations } = context
  const agents = context.runnableAgentService
  // These services are optional in the context. Stopping here gives a clear message, and the lines
  // below can use them without further checks.
  if (!partners || !conversations || !agents) throw new Error('No partners')
  const names = { W1: 'Sales', W2: 'Support' }
  await workspaceService.syncWorkspaceCacheWorkspaces(
    Object.entries(names).map(([wkpCode, wkpName]) => ({ wkpCode, wkpName, ownerDir: wkpName.toLowerCase() })),
  )
  const manifest = {
    schemaVersion: 1,
    slug: 'weekly-report',
    name: 'Weekly report',
    description: 'One page.',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
  }
  const skill = '---\nname: Weekly report\ndescription: One page.\n---\nCount the orders.'
  const { id } = await conversations.tasks.createLocalProductTaskSession({ wkpCode: 'W1' })
  // Two answers for one turn: the model first calls the tool that saves the agent, and after the
  // tool's result it closes with text.
  reply({ tools: [{ name: 'mcp__session__runnable_agent_create', input: { manifest, skill } }] }, 'It is saved.')
  await conversations.sendMessage(id, '[skill:persist-agent] Keep this for next week')
  // Only W1 has made the agent. This gives it to W2, whose conversation runs it in the second
  // round of the loop.
  partners.addEnabledAgent('W2', 'weekly-report')
  const other = await conversations.tasks.createLocalProductTaskSession({ wkpCode: 'W2' })
  // Each round queues one answer for the agent's own run, first in the conversation that made it,
  // then in the other partner's.
  for (const sessionId of [id, other.id]) {
    reply('42 orders')
    const run = await agents.runAgentInSession(sessionId, 'weekly-report', { week: 52 })
    const ended = { status: 'completed', output: '42 orders' }
    // The end is asked for by the id of the run, so it doesn't matter whether the run has already
    // ended when the call returns.
    await expect.poll(() => agents.getRun(run.id)).toMatchObject(ended)
  }
  // By this folder the pages ask.
  expect(agents.listAgentsForWorkspace(partners.getWorkspacePath('W2'))).toMatchObject([{ slug: 'weekly-report' }])

  reply(
    {
      tools: [
        { name: 'mcp__workspace__runnable_agent_run', input: { slug: 'weekly-report', input: {} } },
        { name: 'mcp__workspace__memory_write', input: { kind: 'preference', content: 'Likes short reports' } },
      ],
    },
    'Done.',
  )
  await conversations.sendMessage(id, 'And the week before?')
  expect(lastRequest()).toContain('Count the orders.')
  // The memory is looked up through the conversation that wrote it, and an empty list makes the
  // next check fail instead of throwing here.
  const [memory] = context.digitalHumanRuntimeService?.listRoleMemory(id, { kind: 'preference' }) ?? []
  expect(memory?.content).toBe('Likes short reports')
})

it('finds for a page the apps that it has told of', async () => {
  // These calls go through the page's side of the channels, so they cover the handlers and their
  // checks as well as the services.
  const folders = pageApi(shell.page, workspaceFolders)
  const partners = pageApi(shell.page, workspaceBridge)
  const app = { appCode: 'A1', wkpCode: 'W3', appName: 'Search', source: 0 }
  const workspaces = [{ wkpCode: 'W3', wkpName: 'Buying', ownerDir: 'w3' }]
  expect(await folders.syncWorkspaces({ workspaces })).toEqual({ success: true })
  // A bad row comes back as a failure with its reason; the promise doesn't reject. The valid app
  // follows afterwards.
  expect(await folders.syncAppInstances({ appInstances: [{ ...app, appCode: '' }] })).toEqual({
    success: false,
    error: 'appCode must be a non-empty string',
  })
  await folders.syncAppInstances({ appInstances: [app] })
  // The keyword is in lower case while the app is called `Search`, so the search has to ignore
  // case.
  expect(await partners.searchApps({ wkpCode: 'W3', keyword: 'search' })).toMatchObject({
    success: true,
    apps: [{ appCode: 'A1', executionState: 'idle' }],
  })
  expect(await partners.getWorkspaceStatus({ wkpCode: 'W9' })).toEqual({ success: false, error: '工作区不存在' })
})

it('ends a shell that a turn has left running', async () => {
  const input = { command: 'sleep 600', description: 'Serve', run_in_background: true }
  reply({ tools: [{ name: 'Bash', input }] }, 'It runs.')
  const id = await open()
  await sessions.sendMessage(id, 'Start the server')
  // Takes the first such event of the whole file, which is right only while no earlier test leaves
  // a shell running.
  const shellId = events.find(event => event.type === 'shell_backgrounded')?.shellId ?? ''
  // A second reader on the same folder, so the state is checked without asking the session manager
  // that is under test.
  const shells = new BackgroundShells(getDrellisClaudeConfigDir())
  expect(await shells.find(shellId)).toMatchObject({ isRunning: true })
  expect(await sessions.background.killShell(id, shellId)).toEqual({ success: true })
  expect(await shells.find(shellId)).toMatchObject({ isRunning: false })
})

// Must stay last: after it the sessions refuse messages and the database of the shared context is
// closed.
it('writes what the sessions still hold when the program quits', async () => {
  const id = await open()
  // Adds a message without a turn of the model, so it is the quit that has to bring it to disk.
  await sessions.conversations.appendLocalMessage(id, { role: 'user', content: 'Remember this' })
  shell.app.quit()
  // The in-memory shell reports the exit code here once the whole clean-up has run; 0 means that
  // no recovery asked for the quit.
  expect(await shell.app.ended).toBe(0)
  await expect(sessions.sendMessage(id, 'Too late')).rejects.toThrow('quitting')
  // The clean-up has closed the first database, so a new context opens it again and reads what was
  // really stored.
  const { databaseRuntime } = createAppBootstrapContext()
  const stored = getSessionStateStore().loadSession(workspace.rootPath, id)
  // Closed before the expectation, so a failing check leaves no open database in the folder that
  // is about to be removed.
  databaseRuntime.close()
  expect(stored?.messages.map(({ content }) => content)).toEqual(['Remember this'])
})
