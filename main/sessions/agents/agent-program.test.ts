/*
 * Runs one turn from end to end: the real agent program talks to a scripted model server on this
 * machine, reads a file with its tool, and the outcome is read back from the store. The
 * environment, the desktop shell and the source port have to be in place before the message is
 * sent, because the agent is created on its way. Only the model's answers are made up.
 */
import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { agentProgramPath } from '../../../platform/agent-program/testing/agent-program-path'
import { startScriptedMessagesServer } from '../../../platform/agent-program/testing/scripted-messages-server'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { createBackendFromResolvedContext } from '../../agent/creation/backend-factory'
import { resetClaudeConfigCheck } from '../../config/agent-program/program-config-file'
import { addScriptedConnection } from '../../config/llm/testing'
import { configureSourceApplicationPort, type SourceApplicationPort } from '../../config/sources/source-port'
import type { ManagedSession } from '../records/managed-session'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'

// Hoisted above the imports, so that modules which read the variable while they load find it. A
// value that is already set is kept.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})

let sessions: SessionsOfTest
let session: ManagedSession
/**
 * Does nothing until a server runs, so the cleanup also works when the test fails before that.
 */
let closeModel = async () => {}
afterEach(async () => {
  // The agent goes first, while the server that it talks to and the folders that it uses are still
  // there.
  await sessions.services.agents.dropAgent(session)
  await closeModel()
  sessions.close()
})

it('answers a message with the real agent program, and the conversation is there after a restart', async () => {
  // The second argument is the factory that makes real backends. The distillation is replaced by a
  // function that does nothing, so the scripted server isn't asked for it.
  sessions = openSessions(
    { distillation: { scheduleSessionMemoryDistillation: () => {} } },
    createBackendFromResolvedContext,
  )
  const { folder, services, store, workspace } = sessions
  session =
    services.registry.load(sessions.storeSession({ name: 'Sales figures' })) ?? expect.fail('It was not stored.')
  const file = join(workspace.rootPath, 'sales.txt')
  // The first answer asks for the tool, so the program runs it and asks the model again; the
  // second answer ends the turn.
  const model = await startScriptedMessagesServer(
    { text: 'Let me look.', tools: [{ name: 'Read', input: { file_path: file } }] },
    'We sold 42.',
  )
  closeModel = model.close
  writeFileSync(file, 'Sold: 42')
  for (const [name, value] of Object.entries({
    // Nothing here runs Python; without these an environment for it would be made.
    DRELLIS_PYTHON: process.execPath,
    DRELLIS_PYTHON_BASE: process.execPath,
    KORVANE_CLAUDE_HOME: join(folder, 'claude'),
    KORVANE_EXECUTION_ENVS_HOME: join(folder, 'envs'),
    KORVANE_OBSERVABILITY_HOME: join(folder, 'observability'),
    KORVANE_SDK_HOME: join(folder, 'sdk'),
  })) {
    process.env[name] = value
  }
  resetClaudeConfigCheck()
  // Two levels up from the program's path: "/a/b/c" would give "/a".
  const appPath = dirname(dirname(await agentProgramPath()))
  installDesktopShell(createInMemoryShell({ userData: folder, appPath, isPackaged: true }))
  // Only the two methods that are needed here are given, hence the cast. The workspace then has no
  // sources.
  const noSources: Partial<SourceApplicationPort> = { listConfigs: () => [], loadConfig: () => null }
  configureSourceApplicationPort(noSources as SourceApplicationPort)
  await addScriptedConnection(model.url)

  await services.turnRunner.sendMessage(session.id, 'How much did we sell?')
  await vi.waitFor(() => expect(sessions.eventTypes()).toContain('complete'))
  // The store reads what is on the disk, so pending writes have to be out first.
  await services.persistence.flushSession(session.id)
  const stored = store.loadSession(workspace.rootPath, session.id)
  // For a tool the result is compared, for the others the text. The tool's row stands before the
  // text that the model said ahead of it.
  expect(stored?.messages.map(({ type, content, toolResult }) => [type, toolResult ?? content])).toEqual([
    ['user', 'How much did we sell?'],
    ['tool', expect.stringContaining('Sold: 42')],
    ['assistant', 'Let me look.'],
    ['assistant', 'We sold 42.'],
  ])
  expect(stored?.sdkSessionId).toBe(session.sdkSessionId)
  // Shows that the usage reported by the server has found its way to the session.
  expect(session.tokenUsage?.inputTokens).toBeGreaterThan(0)
})
