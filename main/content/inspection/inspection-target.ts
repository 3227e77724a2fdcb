/*
 * Gathers what an inspection must know about one output of one revision: its stored policy, an
 * optional task requirement, an earlier derived file and the content itself. The database is asked
 * first and the content last, so a subject that matches no output costs no file read. Any required
 * part that is absent ends the search with undefined. Content comes as bytes from a Git commit or
 * as a mere reference to a managed file.
 */
import { posix } from 'node:path'
import { typeAmong } from '../../../common/file-kinds'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { parseJsonRecord } from '../../store/stored-values'
import type { CommitPort, RevisionStore } from '../ports'
import { OF_WORKSET, selectOne } from '../rows'
import { type InspectionSubject, type InspectionTarget, MAX_CANDIDATE_BYTES } from './records'

export interface TargetSources {
  database: DatabaseRuntime
  commit: CommitPort
  revisions: RevisionStore
}

const OF_OUTPUT = `${OF_WORKSET} AND output_key = @outputKey`

/** Of other files only their emptiness is checked. */
const inspectedMediaType = typeAmong('md mdx html htm json pdf png jpg jpeg webp gif svg')

export async function resolveInspectionTarget(
  sources: TargetSources,
  subject: InspectionSubject & { taskRequirementId?: string },
): Promise<InspectionTarget | undefined> {
  const find = <T>(query: string) => sources.database.read(connection => selectOne<T>(connection, query, subject))
  const row = find<Omit<InspectionTarget['output'], 'basePolicyManifest'> & { basePolicyManifest: string }>(
    `SELECT * FROM workset_outputs WHERE ${OF_OUTPUT}`,
  )
  if (!row) return undefined
  const manifest = parseJsonRecord('Output policy', row.basePolicyManifest)
  const { sourcePath, mediaType } = manifest
  if (typeof sourcePath !== 'string' || !sourcePath) return undefined

  // The requirement must belong to this same output, and its task must still hold a reference to
  // the workset that is not detached. One that was asked for and doesn't match ends the search; it
  // is not ignored.
  const requirement = subject.taskRequirementId
    ? find<{ policyManifest: string; policyFingerprint: string }>(
        `SELECT policy_manifest, policy_fingerprint FROM workspace_task_output_requirements
         WHERE id = @taskRequirementId AND ${OF_OUTPUT}
         AND task_id IN (SELECT task_id FROM workspace_task_workset_refs WHERE ${OF_WORKSET} AND detached_at IS NULL)`,
      )
    : undefined
  if (subject.taskRequirementId && !requirement) return undefined
  // The newest derived file of this output from another revision; on equal times the higher id
  // wins. A first revision simply has no parent.
  const parent = find<{ id: string }>(
    `SELECT id FROM derived_files WHERE ${OF_OUTPUT} AND revision_id <> @revisionId
     ORDER BY created_at DESC, id DESC LIMIT 1`,
  )
  const content = await findContent(sources, subject, sourcePath)
  if (!content) return undefined
  return {
    output: { ...row, basePolicyManifest: manifest },
    sourcePath,
    displayName: posix.basename(sourcePath),
    mediaType: typeof mediaType === 'string' ? mediaType : inspectedMediaType(sourcePath),
    content,
    parentDerivedFileId: parent?.id,
    taskRequirementManifest: requirement && parseJsonRecord('Task requirement', requirement.policyManifest),
    taskRequirementFingerprint: requirement?.policyFingerprint,
  }
}

async function findContent(
  { commit, revisions }: TargetSources,
  { workspaceId, worksetId, revisionId }: InspectionSubject,
  path: string,
): Promise<InspectionTarget['content'] | undefined> {
  // With a Git commit only that commit is asked: a path it lacks gives undefined, without a look
  // at the managed assets.
  const gitOid = commit.getRevision(workspaceId, worksetId, revisionId)?.gitOid
  if (gitOid) return revisions.readFile({ workspaceId, worksetId, gitOid, path, maxBytes: MAX_CANDIDATE_BYTES })
  const contentRef = commit.getRevisionAssets(workspaceId, worksetId, revisionId).get(path)
  return contentRef && { contentRef }
}
