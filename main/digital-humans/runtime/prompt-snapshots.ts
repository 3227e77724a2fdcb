/*
 * Keeps prompt snapshots in memory, up to a fixed number, and forgets the oldest when more are
 * saved. The map's insertion order serves as the age of the records. Copies go in and come out, so
 * a caller that changes its object leaves the record as it was.
 */
import type { RuntimePromptSnapshot } from '../runtime-records'

const MAX_SNAPSHOTS = 500

/** Oldest first. */
const snapshots = new Map<string, RuntimePromptSnapshot>()

/** What the latest prompts of this process were made of. All instances share the records. */
export class RuntimePromptSnapshotRepository {
  save(snapshot: RuntimePromptSnapshot): RuntimePromptSnapshot {
    // Setting an existing key would keep its old place; deleting it first moves the snapshot to
    // the newest end.
    snapshots.delete(snapshot.id)
    snapshots.set(snapshot.id, structuredClone(snapshot))
    for (const oldest of snapshots.keys()) {
      if (snapshots.size <= MAX_SNAPSHOTS) break
      snapshots.delete(oldest)
    }
    return snapshot
  }

  get(sessionId: string, snapshotId: string): RuntimePromptSnapshot | null {
    const snapshot = snapshots.get(snapshotId)
    return snapshot?.sessionId === sessionId ? structuredClone(snapshot) : null
  }

  /** Newest first. */
  listBySession(sessionId: string): RuntimePromptSnapshot[] {
    return [...snapshots.values()]
      .filter(snapshot => snapshot.sessionId === sessionId)
      .sort((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
      .map(snapshot => structuredClone(snapshot))
  }
}
