import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { LlmConnection } from '../../../common/config/llm-connection'
import type { Workspace } from '../../../common/config/stored-config'
import { agentProgramPath } from '../../../platform/agent-program/testing/agent-program-path'
import {
  type ScriptedMessagesServer,
  startScriptedMessagesServer,
} from '../../../platform/agent-program/testing/scripted-messages-server'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { resetClaudeConfigCheck } from '../../config/agent-program/program-config-file'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { configureSourceApplicationPort } from '../../config/sources/source-port'
import { SqliteSourceStore } from '../../config/sources/source-store'
import { SqliteStructuredStateStore } from '../../config/structured-state/sqlite-structured-state-store'
import { configureStructuredStateStore } from '../../config/structured-state/structured-state-store'
import { openConfiguration } from '../../config/testing'
import { addWorkspace } from '../../config/workspaces'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../../store/storage-layout'
import type { AgentBackend } from '../backend/backend-types'
import type { CoreBackendConfig } from '../creation/backend-config'
import { createBackendFromConnection } from '../creation/backend-factory'
import type { AgentEvent, AgentEventOf } from '../events/agent-event'

/** A key that must never be seen outside of requests. */
export const SECRET_KEY = 'sk-ant-test-0123456789abcdef0123456789abcdef'

/** Agents as the application makes them, with the real agent program and a model that plays a script. */
export interface AgentBed {
  readonly model: ScriptedMessagesServer
  readonly folder: string
  readonly workspace: Workspace
  /** An agent for the session with this id, ready for its first turn. */
  createAgent(sessionId: string, config?: Partial<CoreBackendConfig>, connectionSlug?: string): Promise<AgentBackend>
  close(): Promise<void>
}

export async function openAgentBed(...script: Parameters<typeof startScriptedMessagesServer>): Promise<AgentBed> {
  const model = await startScriptedMessagesServer(...script)
  const appRootPath = dirname(dirname(await agentProgramPath()))
  const configuration = openConfiguration()
  const { folder, database } = configuration
  const environment = process.env
  process.env = {
    ...environment,
    // No turn of a test runs Python; without these an environment for it would be made.
    DRELLIS_PYTHON: process.execPath,
    DRELLIS_PYTHON_BASE: process.execPath,
    KORVANE_CLAUDE_HOME: join(folder, 'claude'),
    KORVANE_CONTENT_HOME: join(folder, 'content'),
    KORVANE_EXECUTION_ENVS_HOME: join(folder, 'envs'),
    KORVANE_OBSERVABILITY_HOME: join(folder, 'observability'),
    KORVANE_RUNTIME_HOME: join(folder, 'runtime'),
    KORVANE_SDK_HOME: join(folder, 'sdk'),
    KORVANE_SECURITY_HOME: join(folder, 'security'),
  }
  resetClaudeConfigCheck()
  permissionsConfigCache.clear()
  installDesktopShell(createInMemoryShell({ userData: folder, appPath: appRootPath }))
  configureStructuredStateStore(new SqliteStructuredStateStore(database))
  const layout = new AppStorageLayout({ userData: folder, home: join(folder, 'home'), logs: join(folder, 'logs') })
  configureSourceApplicationPort(new SqliteSourceStore(database, new FileAssetService(database, layout)))
  const rootPath = join(folder, 'notes')
  mkdirSync(rootPath)
  const workspace = addWorkspace({ name: 'Notes', rootPath })

  const connection: LlmConnection = {
    slug: 'scripted',
    name: 'Scripted',
    providerType: 'anthropic_compatible',
    authType: 'api_key_with_endpoint',
    baseUrl: model.url,
    managed: true,
    defaultModel: 'claude-sonnet-4-6',
    createdAt: 1,
  }
  addLlmConnection(connection)
  await getCredentialManager().setLlmApiKey(connection.slug, SECRET_KEY)

  const agents: AgentBackend[] = []
  return {
    model,
    folder,
    workspace,
    async createAgent(id, config = {}, connectionSlug = connection.slug) {
      const session = { id, workspaceRootPath: rootPath, sdkCwd: rootPath, ...config.session }
      const hostRuntime = { appRootPath, isPackaged: true, nodeRuntimePath: process.execPath }
      const coreConfig = { workspace, skipConfigWatcher: true, ...config, session }
      const agent = createBackendFromConnection(connectionSlug, coreConfig, hostRuntime)
      agents.push(agent)
      await agent.postInit()
      return agent
    },
    async close() {
      for (const agent of agents) agent.dispose()
      await model.close()
      process.env = environment
      configuration.close()
    },
  }
}

/** All events of a turn, read as the session manager reads them: to the last one and no further. */
export async function readTurn(turn: AsyncIterable<AgentEvent>): Promise<AgentEvent[]> {
  const events: AgentEvent[] = []
  for await (const event of turn) {
    events.push(event)
    if (event.type === 'complete' || event.type === 'source_activated') break
  }
  return events
}

export const ofType = <Type extends AgentEvent['type']>(
  events: readonly AgentEvent[],
  type: Type,
): AgentEventOf<Type>[] => events.filter((event): event is AgentEventOf<Type> => event.type === type)

/** The turn's answer. */
export const answerIn = (events: readonly AgentEvent[]): string | undefined =>
  ofType(events, 'text_complete').findLast(({ lane }) => lane === 'response')?.text
