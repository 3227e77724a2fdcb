import './configuration-folder'
import { join } from 'node:path'
import type { Workspace } from '../../../common/config/stored-config'
import { pushes as channels } from '../../../common/ipc/channels/pushes'
import type { SessionEvent, SessionEventType } from '../../../common/sessions/session-events'
import type { StoredSession } from '../../../common/sessions/session-types'
import type { AgentBackend } from '../../agent/backend/backend-types'
import type { BackendRequest } from '../../agent/creation/backend-config'
import { sessionPersistenceQueue } from '../../config/sessions/persistence-queue'
import { configureSessionStateStore } from '../../config/sessions/session-state-store'
import { configureSourceApplicationPort } from '../../config/sources/source-port'
import { SqliteSourceStore } from '../../config/sources/source-store'
import { SqliteStructuredStateStore } from '../../config/structured-state/sqlite-structured-state-store'
import { configureStructuredStateStore } from '../../config/structured-state/structured-state-store'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import { addWorkspace } from '../../config/workspaces'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../../store/storage-layout'
import { SessionManager } from '../session-manager'
import { SqliteSessionStateStore } from '../store/sqlite-session-state-store'

export interface SessionsOfTest extends ConfigurationOfTest {
  services: SessionManager
  workspace: Workspace
  store: SqliteSessionStateStore
  /** What the pages were told of sessions, in order. */
  events: SessionEvent[]
  eventTypes(): SessionEventType[]
  /** The channels of all other pushes. */
  pushes: string[]
  /** The services of a new start of the program, over the same store. */
  restart(): SessionManager
  /** Keeps a session in the store alone, as after a restart. */
  storeSession(fields?: Partial<StoredSession>): string
}

/** What takes the place of single operations, by their services. */
type StandIns = { [Name in keyof SessionManager]?: { [Operation in keyof SessionManager[Name]]?: unknown } }

/** Sessions over a database in memory, with one workspace. They have no agents, unless a test brings some. */
export function openSessions(
  standIns: StandIns = {},
  createBackend: (request: BackendRequest) => AgentBackend = noBackend,
): SessionsOfTest {
  const configuration = openConfiguration()
  const { folder, database } = configuration
  const home = process.env
  process.env = {
    ...home,
    KORVANE_CONTENT_HOME: join(folder, 'content'),
    KORVANE_RUNTIME_HOME: join(folder, 'run'),
    KORVANE_SECURITY_HOME: join(folder, 'security'),
  }
  const store = new SqliteSessionStateStore(database)
  configureSessionStateStore(store)
  configureStructuredStateStore(new SqliteStructuredStateStore(database))
  const layout = new AppStorageLayout({ userData: folder, home: join(folder, 'home'), logs: join(folder, 'logs') })
  configureSourceApplicationPort(new SqliteSourceStore(database, new FileAssetService(database, layout)))
  const workspace = addWorkspace({ name: 'Sales', rootPath: join(folder, 'Sales') })

  const events: SessionEvent[] = []
  const pushes: string[] = []
  const services = new SessionManager(createBackend)
  services.publisher.setEventSink((channel, _target, ...args) => {
    if (channel === channels.sessionEvent.channel) events.push(args[0])
    else pushes.push(channel)
  })
  replaceOperations(services, standIns)

  return {
    ...configuration,
    services,
    workspace,
    store,
    events,
    pushes,
    eventTypes: () => events.map(({ type }) => type),
    restart: () => new SessionManager(createBackend),
    storeSession(fields = {}) {
      const session: StoredSession = {
        id: `260305-calm-river-${store.listAllSessionIds().length + 1}`,
        workspaceRootPath: workspace.rootPath,
        createdAt: 1,
        lastUsedAt: 1,
        messages: [],
        tokenUsage: { inputTokens: 0, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 },
        ...fields,
      }
      store.persistSession(session)
      return session.id
    },
    close() {
      // The queue lives as long as the process.
      for (const id of store.listAllSessionIds()) sessionPersistenceQueue.cancel(id)
      process.env = home
      configuration.close()
    },
  }
}

const noBackend = (): never => {
  throw new Error('This test has no agents')
}

/** All services that work with an operation find the stand-in, since they share the object that has it. */
function replaceOperations(services: SessionManager, standIns: StandIns): void {
  for (const [name, operations] of Object.entries(standIns)) {
    Object.assign(services[name as keyof SessionManager], operations)
  }
}
