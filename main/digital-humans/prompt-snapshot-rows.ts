/*
 * Records what an assembled prompt was made of, and reads such records back. Writing checks the
 * snapshot, looks up the role's digital human and the tool snapshot in force, fills gaps from the
 * latter, and inserts plain columns beside the whole record as JSON. Reading relies on that JSON
 * alone and puts it through the same guard, so whatever is stored has to keep the guard's shape.
 * Both work on the caller's connection and open no transaction.
 */
import type { Connection } from '../store/database-runtime'
import { isRuntimePromptSnapshot, type RuntimePromptSnapshot } from './runtime-records'
import { parseStoredRecord, toMilliseconds } from './stored-columns'

interface ToolSnapshotRow {
  id: string
  revision: string
  workspace_revision: string | null
  policy_revision: number | null
}

/** Binds the snapshot to the tools that the session had for it. Call it in a transaction. */
export function insertPromptSnapshot(connection: Connection, snapshot: RuntimePromptSnapshot): RuntimePromptSnapshot {
  if (!isRuntimePromptSnapshot(snapshot)) throw new Error('Invalid runtime prompt snapshot')
  const { id, sessionId, roleInstanceId, workspaceTaskId, executorId, memoryRefs = [], entityRefs } = snapshot
  // Matches role and session together, so a role that belongs to another session counts as not
  // found.
  const digitalHumanId = connection
    .prepare<[string, string], string>('SELECT digital_human_id FROM role_instances WHERE id = ? AND session_id = ?')
    .pluck()
    .get(roleInstanceId, sessionId)
  if (!digitalHumanId) throw new Error(`Prompt snapshot role not found: ${roleInstanceId}`)
  const tools = findToolSnapshot(connection, snapshot)
  // The snapshot's own values win; the tool snapshot only fills gaps. `||` turns an empty
  // workspace revision into undefined, as it does null: the guard wants at least one character, so
  // an empty text would make the row unreadable later. JSON.stringify then drops undefined keys.
  const stored: RuntimePromptSnapshot = {
    ...snapshot,
    toolSnapshotId: tools.id,
    workspaceRevision: snapshot.workspaceRevision ?? (tools.workspace_revision || undefined),
    policyRevision: snapshot.policyRevision ?? tools.policy_revision ?? undefined,
    toolRevision: snapshot.toolRevision ?? tools.revision,
  }
  // Lists left out become [], so the entity column holds all three. `memoryIds` and `policyIds`
  // stay in the JSON of the whole snapshot only.
  const { workspaceTaskIds = [], executionRunIds = [], artifactIds = [] } = entityRefs ?? {}
  const entities = { workspaceTaskIds, executionRunIds, artifactIds }
  connection
    .prepare(
      `INSERT INTO prompt_snapshots (id, session_id, digital_human_id, role_instance_id, workspace_revision,
         policy_revision, tool_revision, tool_snapshot_id, context_hash, file_refs_json, entity_refs_json,
         snapshot_json, created_at)
       VALUES (@id, @sessionId, @digitalHumanId, @roleInstanceId, @workspaceRevision, @policyRevision, @toolRevision,
         @toolSnapshotId, @assembledHash, @fileRefs, @entityRefs, @json, @createdAt)`,
    )
    .run({
      id,
      sessionId,
      digitalHumanId,
      roleInstanceId,
      workspaceRevision: stored.workspaceRevision ?? null,
      policyRevision: stored.policyRevision ?? null,
      toolRevision: stored.toolRevision,
      toolSnapshotId: tools.id,
      assembledHash: snapshot.assembledHash,
      fileRefs: JSON.stringify(snapshot.fileRefs ?? []),
      entityRefs: JSON.stringify({ roleInstanceId, workspaceTaskId, executorId, memoryRefs, ...entities }),
      json: JSON.stringify(stored),
      createdAt: toMilliseconds(snapshot.createdAt),
    })
  return stored
}

/** The session's snapshots, or the one with this id, newest first. */
export function readPromptSnapshots(connection: Connection, sessionId: string, id?: string): RuntimePromptSnapshot[] {
  // A null id switches its filter off. One corrupt row fails the whole call instead of being left
  // out.
  return connection
    .prepare<{ sessionId: string; id: string | null }, string>(
      `SELECT snapshot_json FROM prompt_snapshots
       WHERE session_id = @sessionId AND (@id IS NULL OR id = @id) ORDER BY created_at DESC, id DESC`,
    )
    .pluck()
    .all({ sessionId, id: id ?? null })
    .map(json => {
      const snapshot: unknown = parseStoredRecord('prompt snapshot', json)
      if (!isRuntimePromptSnapshot(snapshot)) throw new Error('Corrupt prompt snapshot JSON in SQLite')
      return snapshot
    })
}

/** One that the snapshot names has to be in force still. */
function findToolSnapshot(
  connection: Connection,
  { sessionId, toolSnapshotId }: RuntimePromptSnapshot,
): ToolSnapshotRow {
  // Without a named id, the row updated last wins, and the higher id on a tie.
  const row = connection
    .prepare<{ sessionId: string; id: string | null }, ToolSnapshotRow>(
      `SELECT id, revision, workspace_revision, policy_revision FROM session_tool_snapshots
       WHERE session_id = @sessionId AND stale = 0 AND (@id IS NULL OR id = @id)
       ORDER BY updated_at DESC, id DESC LIMIT 1`,
    )
    .get({ sessionId, id: toolSnapshotId ?? null })
  if (!row) throw new Error(`Active tool snapshot not found: ${sessionId}`)
  return row
}
