/*
 * Serves inspections from the database and the file store. A candidate's bytes come from memory or
 * from a stored file, and the candidate is fixed as a file asset before its observation is
 * committed. Commit writes derived file, observation and event in one transaction, and the queries
 * read those records back to answer repeats, reuse visual passes and find what needs repair.
 * Budget requests are only split into their counters here and then passed on.
 */
import { appendDomainEvent } from '../../store/domain-events'
import { isReadable } from '../../store/file-assets/delivery-copies'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { InspectionPort, RepairRequirement } from '../ports'
import { OF_REVISION, OF_WORKSET, SOURCE_PATH, selectOne } from '../rows'
import { reserveBudget } from './inspection-budget'
import { resolveInspectionTarget, type TargetSources } from './inspection-target'
import { insertDerivedFile, insertObservation, readInspectionResult, selectScopes } from './observation-rows'
import { MAX_CANDIDATE_BYTES } from './records'

/** What inspections look at, what they found, and what they may still spend. */
export class SqliteWorkspaceContentInspectionAdapter implements InspectionPort {
  constructor(private readonly sources: TargetSources & { files: FileAssetService }) {}

  findObservation: InspectionPort['findObservation'] = id =>
    this.sources.database.read(connection => readInspectionResult(connection, id))

  resolveTarget: InspectionPort['resolveTarget'] = subject => resolveInspectionTarget(this.sources, subject)

  loadBytes: InspectionPort['loadBytes'] = ({ content }) => {
    if ('bytes' in content) return content.bytes
    const { size, fileAssetId } = content.contentRef
    // The size is checked on the reference, before reading, so a file over the limit is not
    // loaded. The answer without bytes is left for the caller to report.
    return size <= MAX_CANDIDATE_BYTES ? this.sources.files.read(fileAssetId) : undefined
  }

  persistCandidate: InspectionPort['persistCandidate'] = (candidate, { content, displayName, mediaType }) => {
    const { files } = this.sources
    // Content held by reference is not copied. The stored asset itself serves as the candidate,
    // provided that it still has the recorded hash and size and can be read.
    if ('contentRef' in content) {
      const { fileAssetId, sha256, size } = content.contentRef
      const file = files.get(fileAssetId)
      if (file.sha256 !== sha256 || file.size !== size || !isReadable(file)) {
        throw new Error('Immutable Revision asset is unavailable')
      }
      return { fileAssetId, contentSha256: sha256 }
    }
    const { id, workspaceId, worksetId, revisionId, outputKey } = candidate
    // Each run of characters outside letters, digits, underscore, dot and hyphen becomes one
    // underscore: "my report (1).pdf" turns into "my_report_1_.pdf". An empty name becomes
    // "candidate".
    const name = `${id}-${displayName.replace(/[^\w.-]+/g, '_') || 'candidate'}`
    const relativePath = ['workspace-content/derived', workspaceId, worksetId, revisionId, outputKey, name].join('/')
    let file = files.findByPath('content', relativePath)
    // A write that was left pending or failed is done again under the same path, so a repeated
    // inspection can finish it. In any other state the existing file is kept and only checked
    // below.
    if (!file || file.status === 'pending' || file.status === 'failed') {
      const copy = { id: `${id}_asset`, relativePath, data: content.bytes, mimeType: mediaType }
      file = files.write({ ...copy, storageArea: 'content', replace: true })
    }
    // Applies to a file found as well as to one just written. Its path contains an id derived from
    // the content's hash, so different contents there are a conflict and must not be used.
    if (file.status !== 'available' || file.sha256 !== content.sha256) {
      throw new Error('Immutable Derived File asset identity conflict')
    }
    return { fileAssetId: file.id, contentSha256: file.sha256 }
  }

  findReusableScopes: InspectionPort['findReusableScopes'] = query => {
    // The order matters because the map below keeps the last entry for a key: of two passes for
    // the same render, the newer one wins. The hashes travel as one JSON text, which lets a single
    // parameter hold a list of any length.
    const oldestFirst = this.sources.database.read(connection =>
      selectScopes(
        connection,
        `${OF_WORKSET} AND output_key = @outputKey AND required_stage = 'visual' AND verdict = 'pass'
         AND evaluator_fingerprint = @evaluatorFingerprint AND render_sha256 IN (SELECT value FROM json_each(@hashes))
         ORDER BY created_at, id`,
        { ...query, hashes: JSON.stringify(query.renderHashes) },
      ),
    )
    return new Map(oldestFirst.map(scope => [scope.renderSha256 ?? '', scope]))
  }

  commit: InspectionPort['commit'] = (derivedFile, observation) =>
    this.sources.database.transaction(connection => {
      const { id, workspaceId, worksetId, revisionId, outputKey, purpose, verdict, executionRunId } = observation
      // Looked up again inside the transaction, because another run of the same command may have
      // committed since the first lookup. The later one then gets the stored result and adds
      // neither rows nor an event.
      const earlier = readInspectionResult(connection, id)
      if (earlier) return earlier
      insertDerivedFile(connection, derivedFile)
      insertObservation(connection, observation)
      const aggregate = { aggregateType: 'workset_revision', aggregateId: revisionId }
      appendDomainEvent(
        connection,
        'workset.revision.observed',
        { ...aggregate, workspaceId, worksetId, revisionId, executionRunId },
        verdict,
        { observationId: id, worksetId, revisionId, outputKey, purpose, verdict },
        Date.parse(observation.observedAt),
      )
      const stored = readInspectionResult(connection, id)
      if (!stored) throw new Error('Observation was not persisted')
      // The result is read back from the rows, so a first answer is built the same way as a
      // repeated one and only the flag is set here.
      return stored.ok ? { ...stored, replayed: false } : stored
    })

  /**
   * One request costs one unit of requests plus its input and output tokens. The three are
   * reserved as a bundle, so running out of one counter refuses the whole request.
   */
  reserveVisualBudget: InspectionPort['reserveVisualBudget'] = ({ inputTokens, outputTokens, ...request }) =>
    reserveBudget(this.sources.database, request, [
      ['request', 'visual_requests', 1],
      ['input', 'visual_input_tokens', inputTokens],
      ['output', 'visual_output_tokens', outputTokens],
    ])

  reserveRepairBudget: InspectionPort['reserveRepairBudget'] = request =>
    reserveBudget(this.sources.database, request, [['repair', 'repair_rounds', 1]])

  /**
   * Picks the newest failed observation of this root run whose source path is among the touched
   * ones, with the id settling equal times. Observations with the verdict "error" do not count,
   * since they report a broken check and not a defect to repair.
   */
  resolveRepairRequirement: InspectionPort['resolveRepairRequirement'] = query =>
    this.sources.database.read(connection =>
      selectOne<RepairRequirement>(
        connection,
        `SELECT output_key, workset_output_spec_version AS policy_version,
           effective_policy_fingerprint AS policy_fingerprint
         FROM revision_observations JOIN workset_outputs USING (workspace_id, workset_id, output_key)
         WHERE ${OF_REVISION} AND root_execution_run_id = @rootExecutionRunId AND verdict = 'fail'
           AND ${SOURCE_PATH} IN (SELECT value FROM json_each(@paths))
         ORDER BY observed_at DESC, revision_observations.id DESC LIMIT 1`,
        { ...query, paths: JSON.stringify(query.touchedPaths) },
      ),
    )
}
