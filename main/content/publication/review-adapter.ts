/*
 * Stores approvals of previewed bytes and finds them again. Issuing runs in one transaction: it
 * looks for an earlier grant with the same id, then for a passing preview of the candidate, and
 * then writes the grant together with its event. Lookups share one query helper, so a grant has
 * the same shape whether it is replayed, read through the port or used in a policy check.
 */
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import type { GrantQuery, ReviewPort, ReviewRequest } from '../ports'
import { insertRow, OF_SUBJECT, selectOne } from '../rows'
import { type ReviewGrant, type ReviewResult, refusal } from './records'

export class SqliteWorkspaceContentReviewAdapter implements ReviewPort {
  constructor(private readonly database: DatabaseRuntime) {}

  issue({ context, command, grantId: id, reviewerAuthority, createdAt }: ReviewRequest): ReviewResult {
    const { workspaceId, principalId } = context
    const { worksetId, revisionId, outputKey, previewObservationId, idempotencyKey } = command
    const subjectDerivedFileId = command.candidateDerivedFileId
    const subject = { workspaceId, worksetId, revisionId, outputKey, subjectDerivedFileId, previewObservationId }
    return this.database.transaction(connection => {
      // The id stands for workspace, principal and key.
      const earlier = selectGrant(connection, 'id = @id', { id })
      if (earlier) {
        // Output, candidate and preview must all be as before. The creation time is not compared,
        // so a later repeat gets the first grant back with its old time, and no second event is
        // written.
        const isSame = Object.entries(subject).every(([name, value]) => Reflect.get(earlier, name) === value)
        if (isSame) return { ok: true, grant: earlier, replayed: true }
        return refusal('IDEMPOTENCY_CONFLICT', 'Review idempotency key is bound to another exact subject')
      }
      // The preview alone is not enough: the candidate's file must still be available with the
      // hash that the preview recorded. If the preview saw hash A and the file's row now says B,
      // no row comes back.
      const preview = selectOne<{ subjectSha256: string }>(
        connection,
        `SELECT subject_sha256 FROM revision_observations
         WHERE id = @previewObservationId AND ${OF_SUBJECT} AND subject_derived_file_id = @subjectDerivedFileId
           AND purpose = 'preview' AND verdict = 'pass' AND EXISTS (
             SELECT 1 FROM derived_files JOIN file_assets AS file ON file.id = file_asset_id
             WHERE derived_files.id = @subjectDerivedFileId AND file.status = 'available' AND file.sha256 = subject_sha256
           )`,
        subject,
      )
      if (!preview)
        return refusal('NOT_FOUND', 'Review requires a passing retained preview of the exact candidate bytes')

      // Subject and evidence are the same file with the same hash here, and the hash comes from
      // the stored preview, not from the command.
      const grant: ReviewGrant = {
        schemaVersion: 1,
        id,
        ...subject,
        subjectSha256: preview.subjectSha256,
        evidenceDerivedFileId: subjectDerivedFileId,
        evidenceSha256: preview.subjectSha256,
        issuedByPrincipalId: principalId,
        reviewerAuthority,
        createdAt,
      }
      insertRow(connection, 'review_grants', { ...grant, idempotencyKey })
      // Written on the same connection as the grant, so that neither is stored without the other.
      // The event takes its time in milliseconds, hence the parsing.
      appendDomainEvent(
        connection,
        'workset.output.review_granted',
        { aggregateType: 'workset_revision', aggregateId: revisionId, workspaceId, worksetId, revisionId },
        'approved',
        { reviewGrantId: id, outputKey, previewObservationId },
        Date.parse(createdAt),
      )
      return { ok: true, grant, replayed: false }
    })
  }

  get(query: GrantQuery): ReviewGrant | undefined {
    return this.database.read(connection => findGrant(connection, query))
  }
}

/**
 * The id by itself does not suffice. A grant for the same output but other bytes has another hash
 * and is not found.
 */
export const findGrant = (connection: Connection, query: GrantQuery): ReviewGrant | undefined =>
  selectGrant(
    connection,
    `id = @grantId AND ${OF_SUBJECT} AND subject_derived_file_id = @subjectDerivedFileId
     AND subject_sha256 = @subjectSha256`,
    query,
  )

/**
 * The condition becomes part of the SQL text, so callers must pass fixed text there and give
 * values as parameters.
 */
function selectGrant(connection: Connection, condition: string, parameters: object): ReviewGrant | undefined {
  // The constant supplies the schemaVersion that the type demands.
  const query = `SELECT 1 AS schema_version, * FROM review_grants WHERE ${condition}`
  const row = selectOne<ReviewGrant & { idempotencyKey: string }>(connection, query, parameters)
  if (!row) return undefined
  // The key is stored with the row but is no part of a grant, so it is taken off before the grant
  // leaves.
  const { idempotencyKey: _, ...grant } = row
  return grant
}
