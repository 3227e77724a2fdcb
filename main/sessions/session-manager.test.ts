import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { Workspace } from '../../common/config/stored-config'
import type { SessionEvent } from '../../common/sessions/session-events'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import type { AgentEvent } from '../agent/events/agent-event'
import { resolveAgentSessionFolders } from '../config/sessions/agent-session-folders'
import { addWorkspace } from '../config/workspaces'
import { addSessionEventObserver } from '../desktop/session-event-bridge'
import { createAppBootstrapContext } from '../shell/wiring/create-context'
import { applyAppStorageEnvironment, getAppStorageLayout } from '../store/storage-layout'
import { registerGlobalWorkspaceToolCallbacks } from '../tools/workspace-server/workspace-tool-callbacks'
import { EmbeddedServer } from './embedded-server'
import { SessionManager } from './session-manager'
import { answer, hold, ScriptedBackend, type ScriptStep } from './testing/scripted-backend'

vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  process.env.KORVANE_TRACE_OPERATIONS = '0'
})

const environment = process.env
let userData: string
let workspace: Workspace
let manager: SessionManager
let events: SessionEvent[]
let end: () => Promise<void>

beforeAll(() => {
  userData = mkdtempSync(join(tmpdir(), 'korvane-sessions-'))
  process.env = { ...environment }
  installDesktopShell(createInMemoryShell({ userData }))
  applyAppStorageEnvironment(getAppStorageLayout())
  addSessionEventObserver((channel, _target, event) => {
    if (channel === 'session:event') events.push(event)
  })
})
beforeEach(async () => {
  await start()
  const rootPath = mkdtempSync(join(userData, 'partner-'))
  workspace = addWorkspace({ name: 'Sales', rootPath })
})
afterEach(() => end())
afterAll(() => {
  process.env = environment
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
})

/** All of the program's sessions over its database file. Each agent plays the scripts of its turns. */
async function start(...scripts: ScriptStep[][]): Promise<void> {
  events = []
  const { databaseRuntime } = createAppBootstrapContext()
  const createBackend = () => Object.assign(new ScriptedBackend(scripts), { sdkSessionId: 'sdk-1' })
  manager = (await EmbeddedServer.create(new SessionManager(createBackend))).sessionManager
  end = async () => {
    await manager.flushAllSessions()
    manager.cleanup()
    databaseRuntime.close()
  }
}

async function restart(...scripts: ScriptStep[][]): Promise<void> {
  await end()
  await start(...scripts)
}

async function openSession(...scripts: ScriptStep[][]): Promise<string> {
  await restart(...scripts)
  return (await manager.createSession(workspace.id, { name: 'Figures' })).id
}

const messagesOf = async (id: string) => (await manager.getSession(id))?.messages ?? []
const said = async (id: string) => (await messagesOf(id)).map(({ role, content }) => [role, content])
const count = (type: SessionEvent['type']) => events.filter(event => event.type === type).length
const toolCall = (toolName: string, input: Record<string, unknown>): AgentEvent[] => [
  { type: 'tool_start', toolName, toolUseId: toolName, input, turnId: 'msg_1' },
  { type: 'tool_result', toolName, toolUseId: toolName, result: 'ok', isError: false, turnId: 'msg_1' },
]

it('has an answer on disk before the pages see it as finished, and the same conversation after a restart', async () => {
  const id = await openSession([...toolCall('Read', { file_path: '/a' }), ...answer('We sold 42.', 'msg_2')])
  const file = new Database(getAppStorageLayout().databaseFile, { readonly: true })
  const stored = file.prepare('SELECT search_text FROM session_messages WHERE session_id = ?').pluck()
  const seen: unknown[] = []
  const stopWatching = addSessionEventObserver((_channel, _target, event) => {
    if (event?.type === 'text_complete') seen.push(...stored.all(id))
  })
  await manager.sendMessage(id, 'How much?')
  stopWatching()
  file.close()
  expect(seen).toContain('We sold 42.')
  expect(events.map(({ type }) => type)).toEqual([
    ...['session_created', 'user_message', 'tool_start', 'tool_result', 'text_delta', 'text_complete', 'complete'],
  ])
  const before = await messagesOf(id)
  expect(before).toHaveLength(3)
  await restart()
  expect(await messagesOf(id)).toEqual(before)
})

it('sends what waited when the program ended, with the tools that the user chose for it', async () => {
  const working = hold()
  const id = await openSession([working.step])
  const sends = [
    manager.sendMessage(id, 'One'),
    manager.sendMessage(id, 'Draw it', undefined, { selectedOfficialToolSlugs: ['image_generation'] }),
  ]
  await working.reached
  const sent: unknown[] = []
  await restart([backend => sent.push(...backend.turns), ...answer('Drawn')])
  working.release()
  await Promise.all(sends)
  expect(sent).toEqual([])
  await manager.getSession(id)
  await vi.waitFor(() => expect(count('complete')).toBe(1))
  const options = { routingMessage: 'Draw it', selectedOfficialToolSlugs: ['image_generation'] }
  expect(sent).toMatchObject([{ options }])
  expect((await said(id)).slice(-2)).toEqual([
    ['user', 'Draw it'],
    ['assistant', 'Drawn'],
  ])
})

it('carries out a plan that is accepted while the old stream still drains', async () => {
  const planPath = join(userData, 'plan.md')
  writeFileSync(planPath, '# Plan')
  const draining = hold()
  const submit = (backend: ScriptedBackend) => backend.onPlanSubmitted?.(planPath)
  const id = await openSession([submit, draining.step, ...answer('Too late')], answer('Done'))
  const planning = manager.sendMessage(id, 'Plan it')
  await vi.waitFor(() => expect(count('complete')).toBe(1))
  const working = manager.sendMessage(id, 'Go ahead')
  draining.release()
  await Promise.all([planning, working])
  expect(count('complete')).toBe(2)
  expect((await said(id)).at(-1)).toEqual(['assistant', 'Done'])
})

it('keeps a mark on an old message and a new message that come together, also under a branch', async () => {
  const id = await openSession()
  for (const text of ['One', 'Two', 'Three']) await manager.sendMessage(id, text)
  const [, marked] = await messagesOf(id)
  const messageId = marked?.id ?? ''
  const branch = await manager.createSession(workspace.id, { branchFromSessionId: id, branchFromMessageId: messageId })
  manager.annotations.addMessageAnnotation(id, messageId, {
    id: 'mark',
    schemaVersion: 1,
    createdAt: 1,
    intent: 'highlight',
    body: [],
    target: { source: { sessionId: id, messageId }, selectors: [{ type: 'text-position', start: 0, end: 2 }] },
  })
  await manager.sendMessage(id, 'Four')
  await restart()
  const messages = await messagesOf(id)
  expect(messages[1]?.annotations).toMatchObject([{ id: 'mark' }])
  expect(messages.at(-2)?.content).toBe('Four')
  expect(await said(branch.id)).toEqual([
    ['user', 'One'],
    ['assistant', 'OK'],
  ])
})

it('forgets a session for good that is deleted in the middle of a turn', async () => {
  const working = hold()
  const id = await openSession([working.step, ...answer('Late')])
  const running = manager.sendMessage(id, 'Go')
  await working.reached
  await manager.removal.deleteSession(id)
  working.release()
  await running
  await restart()
  expect(await manager.getSession(id)).toBeNull()
})

it('withholds an answer while its file lies where the user never looks', async () => {
  registerGlobalWorkspaceToolCallbacks({})
  const scripts: ScriptStep[][] = [[], [...toolCall('mcp__workspace__present_files', {}), ...answer('Here it is.')]]
  const id = await openSession(...scripts)
  const { dataFolderPath } = resolveAgentSessionFolders({ workspaceId: workspace.id, sessionId: id })
  mkdirSync(dataFolderPath, { recursive: true })
  scripts[0]?.push(...toolCall('Write', { file_path: join(dataFolderPath, 'report.md') }), ...answer('It is written.'))
  await manager.sendMessage(id, 'Write a report')
  await vi.waitFor(() => expect(count('complete')).toBe(1))
  expect(JSON.stringify(events)).not.toContain('It is written.')
  expect((await said(id)).filter(([role]) => role !== 'tool')).toEqual([
    ['user', 'Write a report'],
    ['assistant', 'Here it is.'],
  ])
})
