/*
 * Keeps the artifacts and leads them through their delivery states. A publication is authorized
 * first and then completed or failed, which is possible only from 'pending'. These changes of
 * state, and the one to 'missing', pass through one private method that updates the file row,
 * updates the artifact row and appends the event in one transaction. A second group of methods
 * records where copies lie and touches nothing but artifact rows. Methods that return a changed
 * artifact read it again from the database.
 */
import type { DeliveryStatus } from '../../../common/content/delivery'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { findAssetRow, markAssetRow } from '../../store/file-assets/asset-rows'
import type { ContentDigest } from '../../store/file-assets/durable-files'
import { parseJsonRecord, requireText } from '../../store/stored-values'
import type { PublicationRequest } from '../ports'
import { OF_WORKSET, selectAll } from '../rows'
import { insertAuthorizedArtifact, isSameIntent } from './authorize-publication'
import { type Artifact, type Published, type Refusal, refusal } from './records'

/**
 * The stored form: the manifest is still JSON text, and the idempotency key is there for lookups
 * but is dropped before an artifact is handed out.
 */
type ArtifactRow = Omit<Artifact, 'effectivePolicyManifest'> & {
  effectivePolicyManifest: string
  idempotencyKey: string
}

/** The artifacts. Each change of one is stored together with that of its file and with its domain event. */
export class SqliteArtifactRepository {
  constructor(private readonly database: DatabaseRuntime) {}

  /** A repeated request gets its artifact even after the head has moved. */
  authorizePublication(request: PublicationRequest): Published | Refusal {
    const { workspaceId } = request.context
    const { idempotencyKey } = request.command
    return this.database.transaction(connection => {
      // This lookup has to come before the authorization, whose checks a repeated request might no
      // longer pass.
      const [earlier] = this.select('workspace_id = @workspaceId AND idempotency_key = @idempotencyKey', {
        workspaceId,
        idempotencyKey,
      })
      if (earlier) {
        // The key alone is not enough. The same key with another intent is refused, so a caller
        // never receives the artifact of a different publication.
        if (isSameIntent(earlier, request)) return { ok: true, artifact: earlier, replayed: true }
        return refusal('IDEMPOTENCY_CONFLICT', 'Artifact idempotency key is bound to another publication intent')
      }
      const refused = insertAuthorizedArtifact(connection, request)
      // A refusal leaves before the announcement, so an event is appended only for an artifact
      // that was inserted.
      if (refused) return refused
      const artifact = this.require(workspaceId, request.artifactId)
      const { worksetId, revisionId, outputKey } = artifact
      const details = { worksetId, revisionId, outputKey }
      announce(connection, 'artifact.publication.authorized', artifact, details, request.publishedAt)
      return { ok: true, artifact, replayed: false }
    })
  }

  /**
   * Takes the digest of the finished copy and checks its hash against the artifact and its size
   * against the file row. Only then does the artifact become available.
   */
  completePublication(workspaceId: string, artifactId: string, copy: ContentDigest, at: string): Artifact {
    return this.database.transaction(connection => {
      const artifact = this.require(workspaceId, artifactId)
      const hasHash = artifact.contentSha256 === copy.sha256
      // Comes before the check for 'pending', so that completing twice with the same hash returns
      // the artifact without a second event. Another hash throws, as does completion of a failed
      // or missing artifact.
      if (artifact.status === 'available') {
        if (hasHash) return artifact
        throw new Error('ARTIFACT_HASH_MISMATCH')
      }
      if (artifact.status !== 'pending' || !hasHash) throw new Error('ARTIFACT_COMPLETION_CONFLICT')
      const file = findAssetRow(connection, artifact.fileAssetId)
      // A file row that doesn't exist fails the first comparison through `?.` and throws the same
      // error as a wrong area, status or size.
      if (file?.storage_area !== 'delivery' || file.status !== 'pending' || file.size !== copy.size) {
        throw new Error('ARTIFACT_FILE_INTENT_MISMATCH')
      }
      return this.move(artifact, 'available', at)
    })
  }

  /**
   * Repeating a failure is harmless and appends no further event. An artifact that is already
   * available can't be turned into a failed one by a late report.
   */
  failPublication(workspaceId: string, artifactId: string, at: string): Artifact {
    const artifact = this.require(workspaceId, artifactId)
    if (artifact.status === 'failed') return artifact
    if (artifact.status !== 'pending') throw new Error('ARTIFACT_FAILURE_CONFLICT')
    return this.move(artifact, 'failed', at)
  }

  /** The managed file of an available artifact is gone. */
  markMissing(artifact: Artifact, at: string): Artifact {
    return this.move(artifact, 'missing', at)
  }

  /** Oldest first, each with the file that it is a copy of. */
  listPendingMaterializations(limit: number): (Artifact & { sourceFileAssetId: string })[] {
    // Going by workspaces lets the index find them.
    const condition = `workspace_id IN (SELECT id FROM workspaces WHERE status <> 'deleted') AND status = 'pending'
      ORDER BY created_at, id LIMIT @limit`
    // Runs one query for each listed artifact, so the limit also bounds the number of these
    // lookups. With pluck the answer is the bare column value instead of a row.
    const sourceOf = ({ sourceDerivedFileId: id }: Artifact) =>
      this.database.read(connection =>
        connection.prepare('SELECT file_asset_id FROM derived_files WHERE id = ?').pluck().get(id),
      )
    return this.select(condition, { limit }).map(artifact => ({
      ...artifact,
      sourceFileAssetId: String(sourceOf(artifact)),
    }))
  }

  get(workspaceId: string, artifactId: string): Artifact | undefined {
    // The id is looked up together with its workspace, so an artifact of another workspace is not
    // found.
    const ids = { workspaceId: requireText('workspaceId', workspaceId), id: requireText('artifactId', artifactId) }
    return this.select('workspace_id = @workspaceId AND id = @id', ids)[0]
  }

  /** The user has the delivered file here. */
  setDeliveryPath({ workspaceId, id }: Artifact, deliveryPath: string): Artifact {
    // The artifact passed in keeps its old path; callers should go on with the returned one.
    this.database.transaction(connection =>
      connection.prepare('UPDATE artifacts SET delivery_path = ? WHERE id = ?').run(deliveryPath, id),
    )
    return this.require(workspaceId, id)
  }

  /** The program is about to write its copy here. */
  noteWrittenCopy({ id }: Artifact, path: string): void {
    // Leaves delivery_path alone, since a planned copy is not yet a delivered one. setPlacedCopy
    // records the delivery.
    this.database.transaction(connection =>
      connection.prepare('UPDATE artifacts SET written_path = ? WHERE id = ?').run(path, id),
    )
  }

  /** The user has changed the copy of this output that lay here. */
  forgetWrittenCopies(artifact: Artifact, path: string): void {
    // Covers all artifacts of the output whose note names this path, not just the one passed in.
    // Their delivery_path stays.
    this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE artifacts SET written_path = NULL
           WHERE ${OF_WORKSET} AND output_key = @outputKey AND written_path = @path`,
        )
        .run({ ...artifact, path }),
    )
  }

  /** The copy lies here, so whatever else was delivered to this place is gone from it. */
  setPlacedCopy(artifact: Artifact, path: string): Artifact {
    // One transaction for all three updates, so no state is stored in which two outputs claim the
    // same place.
    return this.database.transaction(connection => {
      const place = { ...artifact, path }
      const isOfOutput = `${OF_WORKSET} AND output_key = @outputKey`
      // If output A was delivered to "out/report.pdf" and a copy of output B now lies there, the
      // rows of A with that delivery path lose both of their paths. Other artifacts of B are
      // spared here.
      connection
        .prepare(
          `UPDATE artifacts SET delivery_path = NULL, written_path = NULL
           WHERE delivery_path = @path AND NOT (${isOfOutput})`,
        )
        .run(place)
      // Within the same output, older content noted at this path loses its note. Rows with the
      // same hash keep it, this artifact included, because their bytes are what lies there.
      connection
        .prepare(
          `UPDATE artifacts SET written_path = NULL
           WHERE ${isOfOutput} AND written_path = @path AND content_sha256 <> @contentSha256`,
        )
        .run(place)
      return this.setDeliveryPath(artifact, path)
    })
  }

  /**
   * Does not check whether the step is allowed; that is up to the callers. The event's `from` is
   * the status of the artifact handed in, which is why callers should pass a freshly read one.
   */
  private move({ id, workspaceId, fileAssetId, status: from }: Artifact, to: DeliveryStatus, at: string): Artifact {
    return this.database.transaction(connection => {
      // The store lets an artifact follow its file, never go ahead of it.
      markAssetRow(connection, fileAssetId, to)
      // The time is set once, when the artifact first becomes available, in milliseconds since
      // 1970. Later moves pass null and COALESCE keeps the stored value: available at 1000 and
      // then missing still says 1000. An artifact that fails while pending stays without a time.
      connection
        .prepare('UPDATE artifacts SET status = ?, available_at = COALESCE(available_at, ?) WHERE id = ?')
        .run(to, to === 'available' ? Date.parse(at) : null, id)
      // Read after the update, so that both the event and the result show the new status.
      const moved = this.require(workspaceId, id)
      announce(connection, `artifact.${to}`, moved, { from, to }, at)
      return moved
    })
  }

  /**
   * For places where the artifact has to exist: it throws where `get` would answer undefined.
   */
  private require(workspaceId: string, artifactId: string): Artifact {
    const artifact = this.get(workspaceId, artifactId)
    if (!artifact) throw new Error(`Artifact not found: ${artifactId}`)
    return artifact
  }

  /**
   * The condition is put into the SQL text unchanged, so callers write it as fixed text and pass
   * values as parameters. It may carry its own ORDER BY and LIMIT.
   */
  private select(condition: string, parameters: object = {}): Artifact[] {
    const query = `SELECT 1 AS schema_version, * FROM artifacts WHERE ${condition}`
    return this.database
      .read(connection => selectAll<ArtifactRow>(connection, query, parameters))
      .map(({ idempotencyKey: _, ...row }) => ({
        ...row,
        effectivePolicyManifest: parseJsonRecord('Effective policy', row.effectivePolicyManifest),
      }))
  }
}

/**
 * Status and hash in the event come from the artifact as passed, so it must be read after the
 * change that is announced. The details add what is particular to the event, such as `from` and
 * `to`.
 */
function announce(connection: Connection, eventType: string, artifact: Artifact, details: object, at: string): void {
  const { id: artifactId, workspaceId, worksetId, revisionId, status, contentSha256 } = artifact
  const identity = {
    aggregateType: 'artifact',
    aggregateId: artifactId,
    workspaceId,
    worksetId,
    revisionId,
    artifactId,
    attemptId: artifact.producedByAttemptId,
    executionRunId: artifact.producedByExecutionRunId,
  }
  appendDomainEvent(connection, eventType, identity, status, { artifactId, ...details, contentSha256 }, Date.parse(at))
}
