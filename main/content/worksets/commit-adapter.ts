/*
 * Reads worksets and revisions, and commits a prepared change to them. A commit first looks for an
 * earlier answer in the command log, then checks that the head is still the one the change was
 * built on. After that it writes the workset if new, then outputs, revision, head, session link,
 * log entry and event. All of this is one transaction, so the steps stand or fall together.
 */
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { type ContentCommandBinding, isSameCommand } from '../commands/command-binding'
import { isNonBlank } from '../commands/field-rules'
import type { CommitApplyInput, CommitApplyOutcome, CommitPort } from '../ports'
import { insertRow, OF_REVISION, OF_WORKSET, selectAll, selectOne } from '../rows'
import { insertDeclaredOutputs, insertRevision } from './insert-revision'
import {
  parseApplySuccess,
  type RevisionAssetRef,
  type StoredRevision,
  type Workset,
  type WorksetRevision,
} from './records'
import { attachWorkset } from './session-refs'

/** The database side of a change: worksets, their revisions, and the log that answers repeated commands. */
export class SqliteWorkspaceContentCommitAdapter implements CommitPort {
  constructor(private readonly database: DatabaseRuntime) {}

  findIdempotency(binding: ContentCommandBinding) {
    // The principal is part of the key, so two principals may use the same idempotency key without
    // meeting each other's results.
    const row = this.find<ContentCommandBinding & { resultJson: string }>(
      `SELECT * FROM workspace_content_commands WHERE workspace_id = @workspaceId AND principal_id = @principalId
       AND command_kind = @commandKind AND idempotency_key = @idempotencyKey`,
      binding,
    )
    return row && { ...row, result: parseApplySuccess(JSON.parse(row.resultJson)) }
  }

  getWorkset(workspaceId: string, worksetId: string): Workset | undefined {
    const row = this.find<Omit<Workset, 'schemaVersion'>>(
      `SELECT id, workspace_id, workset_kind AS kind, title, head_revision_id, created_at, updated_at
       FROM workspace_worksets WHERE workspace_id = @workspaceId AND id = @worksetId`,
      { workspaceId, worksetId },
    )
    // The version is not a column and is added here. Absent columns become null after the spread,
    // so the record has these fields in either case.
    return row && { schemaVersion: 1, ...row, title: row.title ?? null, headRevisionId: row.headRevisionId ?? null }
  }

  getRevision(workspaceId: string, worksetId: string, revisionId: string): StoredRevision | undefined {
    const row = this.find<Omit<WorksetRevision, 'schemaVersion'> & { gitOid?: string }>(
      `SELECT id, workspace_id, workset_id, parent_revision_id, revision_kind AS kind, git_oid, content_fingerprint,
         input_manifest_fingerprint, produced_by_root_execution_run_id, produced_by_execution_run_id,
         produced_by_attempt_id, created_at
       FROM workset_revisions WHERE ${OF_WORKSET} AND id = @revisionId`,
      { workspaceId, worksetId, revisionId },
    )
    if (!row) return undefined
    // `gitOid` is taken out of the row because it stands beside the revision, not in it. Null
    // sends readers to the revision's assets.
    const { gitOid = null, parentRevisionId = null, ...revision } = row
    return { gitOid, revision: { schemaVersion: 1, ...revision, parentRevisionId } }
  }

  /**
   * Gives an empty map, not an error, for a revision without content assets and for an unknown
   * one. Callers that need the difference look the revision up first.
   */
  getRevisionAssets(workspaceId: string, worksetId: string, revisionId: string): Map<string, RevisionAssetRef> {
    const assets = this.database.read(connection =>
      selectAll<RevisionAssetRef>(
        connection,
        `SELECT file_asset_id, sha256, size, media_type, logical_key AS logical_path
         FROM workset_revision_assets WHERE ${OF_REVISION} AND role = 'content'`,
        { workspaceId, worksetId, revisionId },
      ),
    )
    return new Map(assets.map(asset => [asset.logicalPath, asset]))
  }

  /** Looks at the log and the head again: the content was prepared outside the transaction. */
  commitApply(input: CommitApplyInput): CommitApplyOutcome {
    const { context, binding, worksetId, expectedHead } = input
    return this.database.transaction(connection => {
      // Has to come before the head check. Suppose a command expects r1 and moves the head to r2:
      // its repeat still expects r1 and would be told HEAD_ADVANCED instead of getting its first
      // answer.
      const earlier = this.findIdempotency(binding)
      if (earlier) {
        // The key was used before for a different command, whose result must not pass as the
        // answer to this one.
        if (!isSameCommand(earlier, binding)) return { ok: false, code: 'IDEMPOTENCY_CONFLICT' }
        // Taken from the log, so it shows the workset as it was after the first commit, even if
        // the head has moved since.
        return { ok: true, workset: earlier.result.workset, revision: earlier.result.revision, replayed: true }
      }
      const existing = this.getWorkset(context.workspaceId, worksetId)
      // A missing workset and one without a head both count as null, which is what a first
      // revision expects.
      const currentHead = existing?.headRevisionId ?? null
      if (currentHead !== expectedHead) {
        // If r1 was expected and r2 is found, the caller learns of r2. If r1 was expected and
        // nothing is found, there is no head to report, so this is an error.
        if (currentHead === null) throw new Error('Workset is missing an initialized HEAD')
        return { ok: false, code: 'HEAD_ADVANCED', currentHead }
      }

      // The row has to exist before `moveHead`, which only updates.
      if (!existing) insertWorkset(connection, input)
      insertDeclaredOutputs(connection, input)
      insertRevision(connection, input)
      moveHead(connection, input)
      const { workspaceId, sessionId, origin } = context
      // A change by the user links the workset to the session but does not ask to make it the
      // active one.
      const isActive = origin !== 'authenticated_user'
      if (sessionId) attachWorkset(connection, { workspaceId, worksetId, sessionId }, isActive, input.createdAt)
      // Comes after the head has moved, because the workset is read back for the log and has to
      // carry the new head.
      const result = this.logCommand(connection, input)
      announce(connection, input, !existing)
      return result
    })
  }

  private logCommand(connection: Connection, input: CommitApplyInput): CommitApplyOutcome {
    const { binding, worksetId, revisionId, prepared, createdAt } = input
    const workset = this.getWorkset(binding.workspaceId, worksetId)
    const revision = this.getRevision(binding.workspaceId, worksetId, revisionId)?.revision
    const { changes, declaredOutputs } = prepared
    // A result that could not be read back would block its key for good.
    const result = parseApplySuccess({ ok: true, workset, revision, changes, declaredOutputs, replayed: false })
    // The stored result is what `findIdempotency` later parses and replays.
    insertRow(connection, 'workspace_content_commands', { ...binding, resultJson: result, createdAt })
    return result
  }

  private find<T>(query: string, parameters: object): T | undefined {
    return this.database.read(connection => selectOne<T>(connection, query, parameters))
  }
}

function insertWorkset(connection: Connection, { context, command, worksetId, createdAt }: CommitApplyInput): void {
  const { target } = command
  // No row was found, which is right only for a command that asks for a new workset. One that
  // names an existing workset fails here.
  if (target.kind !== 'new') throw new Error(`Workset not found: ${worksetId}`)
  // The head is left out and is set by `moveHead` later in the same transaction. A blank title is
  // stored as null.
  insertRow(connection, 'workspace_worksets', {
    id: worksetId,
    workspaceId: context.workspaceId,
    worksetKind: target.worksetKind,
    title: isNonBlank(target.title) ? target.title : null,
    createdAt,
    updatedAt: createdAt,
  })
}

function moveHead(connection: Connection, input: CommitApplyInput): void {
  const { context, worksetId, revisionId, expectedHead, createdAt } = input
  // `IS` also matches NULL, which a new workset needs: its head and `expectedHead` are both null,
  // and `=` would then update no row.
  const { changes } = connection
    .prepare(
      `UPDATE workspace_worksets SET head_revision_id = ?, updated_at = ?
       WHERE workspace_id = ? AND id = ? AND head_revision_id IS ?`,
    )
    .run(revisionId, Date.parse(createdAt), context.workspaceId, worksetId, expectedHead)
  // No updated row means that the head is not the expected one. The error keeps the revision
  // inserted just before from being committed without a head that points to it.
  if (changes !== 1) throw new Error(`Workset HEAD changed during commit: ${worksetId}`)
}

/**
 * The first commit is announced as an event about the workset, later ones as events about the
 * revision. `parentRevisionId` is the head that was replaced, null for a first revision. Without
 * an execution in the context the attempt and run ids stay undefined.
 */
function announce(connection: Connection, input: CommitApplyInput, isNewWorkset: boolean): void {
  const { worksetId, revisionId, expectedHead } = input
  const { workspaceId, sessionId, execution } = input.context
  appendDomainEvent(
    connection,
    isNewWorkset ? 'workset.created' : 'workset.revision.committed',
    {
      aggregateType: isNewWorkset ? 'workset' : 'workset_revision',
      aggregateId: isNewWorkset ? worksetId : revisionId,
      workspaceId,
      worksetId,
      revisionId,
      sessionId,
      attemptId: execution?.taskAttemptId,
      executionRunId: execution?.executionRunId,
    },
    null,
    { worksetId, revisionId, parentRevisionId: expectedHead },
    Date.parse(input.createdAt),
  )
}
