/*
 * Opens a test session whose turns take the program's own path down to the agent, where scripted
 * backends take the place of a model. It builds on `openSessions`, then replaces the two
 * operations that hand out and drop agents, so that they work with the given backends. The stored
 * session is loaded through the registry, and `said` reads its messages afresh at each call.
 */
import type { SessionMessage } from '../../../common/sessions/session-types'
import { configureSourceApplicationPort } from '../../config/sources/source-port'
import { SqliteSourceStore } from '../../config/sources/source-store'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../../store/storage-layout'
import type { AgentFields } from '../agents/agent-fields'
import type { SessionAgents } from '../agents/session-agents'
import type { ManagedSession } from '../records/managed-session'
import { openSessions, type SessionsOfTest } from './open-sessions'
import type { ScriptedBackend } from './scripted-backend'

export interface TurnsOfTest extends SessionsOfTest {
  session: ManagedSession
  /** The transcript without its times and ids. */
  said(): [role: SessionMessage['role'], content: string][]
}

/**
 * One session whose turns run for real, with scripted agents. The session gets the first of them, and the next one each
 * time its agent was dropped.
 */
export function openTurns(...backends: ScriptedBackend[]): TurnsOfTest {
  const sessions = openSessions()
  const { services, database, folder } = sessions
  // Set after `openSessions` has put its own object into `process.env`, so `close()` drops it by
  // putting the old object back.
  process.env.KORVANE_TRACE_OPERATIONS = '0'
  const layout = new AppStorageLayout({ userData: folder, home: folder, logs: folder })
  configureSourceApplicationPort(new SqliteSourceStore(database, new FileAssetService(database, layout)))
  const agents: Partial<SessionAgents> = {
    async getOrCreateAgent(session) {
      const fields: AgentFields = session
      // An agent in place is kept, and an empty slot takes the next backend. With two backends,
      // the first serves until `dropAgent` clears it, then the second; after one more drop the
      // next request throws.
      fields.agent ??= backends.shift() ?? null
      if (!fields.agent) throw new Error('No agent is left')
      return fields.agent
    },
    async dropAgent(session) {
      const fields: AgentFields = session
      fields.agent?.dispose()
      fields.agent = null
    },
  }
  Object.assign(services.agents, agents)
  const session = services.registry.load(sessions.storeSession({ name: 'Sales figures' }))
  if (!session) throw new Error('The session was not stored')
  return {
    ...sessions,
    session,
    said: () => session.messages.map(({ role, content }) => [role, content]),
  }
}
