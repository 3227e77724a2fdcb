/*
 * Decides whether an inspected candidate may still be published and, if so, writes its two pending
 * rows. The output's present state and the stored observation are read afresh, then checked in
 * turn for existence, head, candidate, policy and preview, so the first check that fails names the
 * refusal. Nothing is written until the last check has passed, which is why a refusal leaves no
 * rows behind. The comparison of an artifact with a request stands apart: it works on its two
 * arguments alone and reads no database.
 */
import type { Connection } from '../../store/database-runtime'
import { findAssetRow } from '../../store/file-assets/asset-rows'
import { parseJsonRecord } from '../../store/stored-values'
import { readInspectionResult } from '../inspection/observation-rows'
import type { PublicationRequest } from '../ports'
import { insertRow, OF_SUBJECT, selectOne } from '../rows'
import { UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import { policyComplete } from './policy-complete'
import { type Artifact, type Refusal, refusal } from './records'

/**
 * The head comes from the workset and the other fields from its output, as they stand now and not
 * as the observation recorded them.
 */
interface OutputToday {
  headRevisionId?: string
  specificationVersion: number
  basePolicyFingerprint: string
  basePolicyManifest: string
}

/**
 * The revision is compared with both the command's revision and its expected head, so a command in
 * which those two differ matches no artifact. The time of publication is left out: the same
 * request sent later still counts as the same.
 */
export function isSameIntent(artifact: Artifact, request: PublicationRequest): boolean {
  const { context, command, observation } = request
  return (
    artifact.id === request.artifactId &&
    artifact.fileAssetId === request.fileAssetId &&
    artifact.worksetId === command.worksetId &&
    artifact.revisionId === command.revisionId &&
    artifact.revisionId === command.expectedHead &&
    artifact.outputKey === command.outputKey &&
    artifact.sourceDerivedFileId === command.candidateDerivedFileId &&
    artifact.validationObservationId === observation.id &&
    artifact.publishedByPrincipalId === context.principalId &&
    artifact.effectivePolicyManifest.reviewGrantId === command.reviewGrantId
  )
}

/**
 * Writes a pending artifact with its pending file, when the stored candidate, its observation, the head and the
 * output's policy still agree. Call it inside a transaction.
 */
export function insertAuthorizedArtifact(connection: Connection, request: PublicationRequest): Refusal | undefined {
  const { context, command, artifactId, fileAssetId, publishedAt } = request
  const { worksetId, revisionId, outputKey, expectedHead, expectedPreviewId } = command
  const subject = { workspaceId: context.workspaceId, worksetId, revisionId, outputKey }
  // The subselect renames the workset's id so that USING can join on it. An observation of another
  // workspace, workset, revision or output yields no row.
  const output = selectOne<OutputToday>(
    connection,
    `SELECT head_revision_id, specification_version, base_policy_fingerprint, base_policy_manifest
     FROM revision_observations AS observation JOIN workset_outputs USING (workspace_id, workset_id, output_key)
     JOIN (SELECT id AS workset_id, head_revision_id FROM workspace_worksets) USING (workset_id)
     WHERE observation.id = @id AND ${OF_SUBJECT}`,
    { ...subject, id: request.observation.id },
  )
  const { derivedFile: candidate, observation } = readInspectionResult(connection, request.observation.id) ?? {}
  const source = candidate && findAssetRow(connection, candidate.fileAssetId)
  // This compares the hash in the file's row with the one in the candidate's record. A missing
  // output, observation or file and a differing hash all get the same answer.
  if (!output || !observation || source?.status !== 'available' || source.sha256 !== candidate?.contentSha256) {
    return refusal('NOT_FOUND', 'Exact publication target was not found')
  }
  // Both comparisons are needed. With the head at r2, a command for r1 that expects r2 passes the
  // first and is stopped by the second.
  if (output.headRevisionId !== expectedHead || revisionId !== expectedHead) {
    return refusal('HEAD_ADVANCED', 'Workset HEAD no longer matches the requested Revision')
  }
  const hasPassed = observation.purpose === 'publication' && observation.verdict === 'pass'
  if (!hasPassed || candidate.id !== command.candidateDerivedFileId) {
    return refusal('CANDIDATE_MISMATCH', 'Publication Observation does not pass the exact candidate bytes')
  }
  // The observation must have been made under the output's present version and fingerprint. If it
  // was inspected under version 3 and the output is now at 4, the refusal comes before the
  // manifest is even parsed.
  const isPolicyMet =
    observation.worksetOutputSpecVersion === output.specificationVersion &&
    observation.worksetOutputPolicyFingerprint === output.basePolicyFingerprint &&
    policyComplete(connection, observation, parseJsonRecord('Output policy', output.basePolicyManifest))
  if (!isPolicyMet) return refusal('POLICY_MISMATCH', 'Publication policy changed after inspection')
  // Without an expected preview this step passes. With one, the preview must exist and have the
  // same candidate as its subject.
  const preview = expectedPreviewId && readInspectionResult(connection, expectedPreviewId)?.observation
  if (
    expectedPreviewId &&
    !(preview && preview.purpose === 'preview' && preview.subjectDerivedFileId === candidate.id)
  ) {
    return refusal('PREVIEW_MISMATCH', 'Expected preview does not describe the exact candidate bytes')
  }

  const pending = { status: 'pending', createdAt: publishedAt }
  // The row names the place, size and hash of a copy that does not exist yet, hence its pending
  // status. The values are taken from the source file, which the copy has to match.
  insertRow(connection, 'file_assets', {
    id: fileAssetId,
    storageArea: 'delivery',
    relativePath: `published/${artifactId}/${publicationFileName(source.relative_path, candidate.id)}`,
    mimeType: source.mime_type ?? UNKNOWN_MEDIA_TYPE,
    size: source.size,
    sha256: source.sha256,
    ...pending,
    updatedAt: publishedAt,
  })
  // The policy fields come from the observation, so the artifact keeps the policy it was judged
  // by. A delivery path set here means that the user already has the file, and no copy is placed
  // in their folder later.
  insertRow(connection, 'artifacts', {
    id: artifactId,
    ...subject,
    sourceDerivedFileId: candidate.id,
    contentSha256: candidate.contentSha256,
    validationObservationId: observation.id,
    fileAssetId,
    deliveryPath: context.userFilePath,
    publishedByPrincipalId: context.principalId,
    producedByRootExecutionRunId: candidate.producedByRootExecutionRunId,
    producedByExecutionRunId: candidate.producedByExecutionRunId,
    producedByAttemptId: candidate.producedByAttemptId,
    worksetOutputSpecVersion: observation.worksetOutputSpecVersion,
    worksetOutputPolicyFingerprint: observation.worksetOutputPolicyFingerprint,
    effectivePolicyManifest: observation.effectivePolicyManifest,
    effectivePolicyFingerprint: observation.effectivePolicyFingerprint,
    idempotencyKey: command.idempotencyKey,
    ...pending,
    publishedAt,
  })
  return undefined
}

/** A name that every disk takes. The name for people stands in the output's manifest. */
function publicationFileName(sourcePath: string, candidateId: string): string {
  // With candidate c1, "out/c1-Q1 résumé.pdf" becomes "Q1_r_sum_.pdf": folder and id prefix go,
  // and each run of other characters turns into one underscore. NFC comes first so that an accent
  // stored as a separate character gives the same name.
  const name = sourcePath
    .slice(sourcePath.lastIndexOf('/') + 1)
    .replace(`${candidateId}-`, '')
    .normalize('NFC')
    .replace(/[^\w.-]+/g, '_')
    .replace(/^\.+/, '')
    .slice(0, 160)
  // Tested after the cut to 160 characters, since the cut can itself leave a dot at the end.
  // Device names of Windows are refused with an extension too: "con.txt" becomes "artifact.bin",
  // while "console.txt" stays.
  return /^$|\.$|^(con|prn|aux|nul|(com|lpt)[1-9])(\.|$)/i.test(name) ? 'artifact.bin' : name
}
