import { join } from 'node:path'
import type { Workspace } from '../../../common/config/stored-config'
import type { SessionEvent, SessionEventType } from '../../../common/sessions/session-events'
import type { StoredSession } from '../../../common/sessions/session-types'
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
import { ConfigBroadcasts } from '../registry/config-broadcasts'
import { MessageClock } from '../registry/message-clock'
import { SessionEdits } from '../registry/session-edits'
import { SessionPersistence } from '../registry/session-persistence'
import { SessionRegistry } from '../registry/session-registry'
import { SessionRemoval } from '../registry/session-removal'
import { Transcript } from '../registry/transcript'
import { UnreadTracker } from '../registry/unread-tracker'
import type { SessionServices } from '../session-services'
import { SqliteSessionStateStore } from '../store/sqlite-session-state-store'

export interface SessionsOfTest extends ConfigurationOfTest {
  services: SessionServices
  workspace: Workspace
  store: SqliteSessionStateStore
  /** What the pages were told of sessions, in order. */
  events: SessionEvent[]
  eventTypes(): SessionEventType[]
  /** The channels of all other pushes. */
  pushes: string[]
  /** Keeps a session in the store alone, as after a restart. */
  storeSession(fields?: Partial<StoredSession>): string
}

/** Every member is a method that does nothing. */
const quiet = new Proxy({}, { get: () => () => undefined })

/**
 * Sessions over a database in memory, with one workspace. Registry, transcript and persistence are real; of the other
 * services, those that aren't given do nothing.
 */
export function openSessions(given: Partial<SessionServices> = {}): SessionsOfTest {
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
  const publisher: SessionServices['publisher'] = {
    setEventSink: () => {},
    push: channel => void pushes.push(channel),
    publishSessionEvent: event => void events.push(event),
    send: ({ id }, event) => void events.push({ ...event, sessionId: id }),
  }
  const members: Partial<SessionServices> = { publisher }
  // The services find each other here, so the ones that are missing have to be there too.
  const services = new Proxy(members, {
    get: (target, name) => Reflect.get(target, name) ?? quiet,
  }) as SessionServices
  Object.assign(members, {
    clock: new MessageClock(),
    registry: new SessionRegistry(services),
    transcript: new Transcript(services),
    persistence: new SessionPersistence(services),
    broadcasts: new ConfigBroadcasts(services),
    unread: new UnreadTracker(services),
    edits: new SessionEdits(services),
    removal: new SessionRemoval(services),
    ...given,
  } satisfies Partial<SessionServices>)

  return {
    ...configuration,
    services,
    workspace,
    store,
    events,
    pushes,
    eventTypes: () => events.map(({ type }) => type),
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
