/*
 * Stands in for the session store by keeping sessions in a map, so that code under test can run
 * without a disk. The constructor hands a partial store to configureSessionStateStore, so it must
 * run before the code that asks for one. Reads, metadata updates and deletions go through one
 * lookup by workspace and id. Writes take a separate path, which can be made to fail.
 */
import type { StoredSession } from '../../../common/sessions/session-types'
import { configureSessionStateStore, type MessageProviderAnchor, type SessionStateStore } from './session-state-store'

/** Keeps sessions in memory and installs itself. Only what this folder calls is there. */
export class SessionsInMemory {
  readonly sessions = new Map<string, StoredSession>()
  readonly deletedIds: string[] = []
  readonly writes: { session: StoredSession; anchors: readonly MessageProviderAnchor[] }[] = []
  /** The next write fails with this error. */
  nextFailure: Error | undefined

  constructor() {
    const store: Partial<SessionStateStore> = {
      // Deleted ids stay in the answer, so an id remains taken after its session is gone. The
      // empty default prefix matches every id.
      listAllSessionIds: (prefix = '') =>
        [...this.sessions.keys(), ...this.deletedIds].filter(id => id.startsWith(prefix)),
      persistSession: (session, anchors = []) => this.persist(session, anchors),
      loadSession: (workspaceRootPath, id) => this.find(workspaceRootPath, id),
      loadSessionConfig: (workspaceRootPath, id) => this.find(workspaceRootPath, id),
      updateSessionMetadata: (workspaceRootPath, id, updates) => {
        const session = this.find(workspaceRootPath, id)
        // A new object goes into the map, so a session already recorded in `writes` keeps the
        // fields it was written with.
        if (session) this.sessions.set(id, { ...session, ...updates })
      },
      deleteSession: (workspaceRootPath, id) => {
        if (!this.find(workspaceRootPath, id)) return false
        this.deletedIds.push(id)
        return this.sessions.delete(id)
      },
      listSessionsWithLeftovers: () => this.deletedIds.map(id => ({ id, conversations: [], isAwaited: false })),
      noteLeftoversRemoved: () => {},
    }
    // Tests of this folder reach no other method.
    configureSessionStateStore(store as SessionStateStore)
  }

  private find(workspaceRootPath: string, id: string): StoredSession | null {
    const session = this.sessions.get(id)
    // A session of another workspace counts as missing, as does an unknown id.
    return session?.workspaceRootPath === workspaceRootPath ? session : null
  }

  private persist(session: StoredSession, anchors: readonly MessageProviderAnchor[]): void {
    // Cleared before it is thrown, so one failure hits one write. The failed write changes neither
    // `writes` nor `sessions`.
    const failure = this.nextFailure
    this.nextFailure = undefined
    if (failure) throw failure
    this.writes.push({ session, anchors })
    this.sessions.set(session.id, session)
  }
}

export function storedSession(fields: Partial<StoredSession> = {}): StoredSession {
  return {
    id: '260305-calm-river',
    workspaceRootPath: '/work/notes',
    createdAt: 1,
    lastUsedAt: 1,
    messages: [],
    tokenUsage: { inputTokens: 0, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 },
    ...fields,
  }
}
