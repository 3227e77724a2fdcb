import type { StoredSession } from '../../../common/sessions/session-types'
import { debug } from '../../logging/debug-logger'
import { log } from '../../logging/product-log'
import { isFullDisk, saveOnceThereIsRoom } from '../../store/full-disk'
import { getSessionStateStore, type MessageProviderAnchor } from './session-state-store'

const DEBOUNCE_MS = 500

interface PendingWrite {
  session: StoredSession
  anchors: readonly MessageProviderAnchor[]
  /** Unknown when one of the changes didn't tell. */
  changedMessageIds?: readonly string[]
  timer?: NodeJS.Timeout
}

/** Turns the many changes of a session during a turn into one write of its newest state every half second. */
export class SessionPersistenceQueue {
  private readonly pending = new Map<string, PendingWrite>()
  private readonly waitingForRoom = new Set<string>()

  constructor(private readonly debounceMs = DEBOUNCE_MS) {}

  enqueue(
    session: StoredSession,
    anchors: readonly MessageProviderAnchor[] = [],
    changedMessageIds?: readonly string[],
  ): void {
    const earlier = this.pending.get(session.id)
    const earlierIds = earlier ? earlier.changedMessageIds : []
    this.pending.set(session.id, {
      session,
      anchors: [...(earlier?.anchors ?? []), ...anchors],
      changedMessageIds: earlierIds && changedMessageIds && [...earlierIds, ...changedMessageIds],
      // Started anew by each change, it would never run out in a busy turn.
      timer: earlier?.timer ?? setTimeout(() => this.writeInBackground(session.id), this.debounceMs),
    })
  }

  /** Writes what is pending of the session, and fails when that fails. */
  async flush(sessionId: string): Promise<void> {
    this.write(sessionId)
  }

  /** Every session gets its try; the first failure is reported afterwards. */
  async flushAll(): Promise<void> {
    const results = await Promise.allSettled([...this.pending.keys()].map(sessionId => this.flush(sessionId)))
    const failed = results.find(result => result.status === 'rejected')
    if (failed) throw failed.reason
  }

  /** Drops what is pending of the session. */
  cancel(sessionId: string): void {
    clearTimeout(this.pending.get(sessionId)?.timer)
    this.pending.delete(sessionId)
  }

  private writeInBackground(sessionId: string): void {
    try {
      this.write(sessionId)
    } catch {
      // Logged where it happened; the next change or flush of the session writes it.
    }
  }

  private writeOnceThereIsRoom(sessionId: string): void {
    if (this.waitingForRoom.has(sessionId)) return
    this.waitingForRoom.add(sessionId)
    saveOnceThereIsRoom(() => this.write(sessionId))
      // Logged where it happened.
      .catch(() => {})
      .finally(() => this.waitingForRoom.delete(sessionId))
  }

  /** A write that fails stays pending, without a timer, so that neither the messages nor their anchors are lost. */
  private write(sessionId: string): void {
    const entry = this.pending.get(sessionId)
    if (!entry) return
    clearTimeout(entry.timer)
    entry.timer = undefined
    try {
      getSessionStateStore().persistSession(entry.session, entry.anchors, entry.changedMessageIds)
    } catch (error) {
      log.error(`[PersistenceQueue] Failed to persist session ${sessionId}:`, error)
      if (isFullDisk(error)) this.writeOnceThereIsRoom(sessionId)
      throw error
    }
    this.pending.delete(sessionId)
    debug(`[PersistenceQueue] Persisted session ${sessionId} in SQLite`)
  }
}

export const sessionPersistenceQueue = new SessionPersistenceQueue()
