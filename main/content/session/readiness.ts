/*
 * Tells whether one output of one revision can be published, from stored rows alone and without
 * starting an inspection. The stages required by the output's policy and by an optional task
 * requirement are joined first. A revision that is no longer the head is settled next, and only
 * then does the newest matching observation decide. The checks return early, so their order
 * determines which status wins.
 */
import type { PublicationReadiness, Verdict } from '../../../common/content/worksets'
import { parseJsonRecord } from '../../store/stored-values'
import { selectScopes } from '../inspection/observation-rows'
import type { InspectionSubject } from '../inspection/records'
import { stageList, stageUnion } from '../policy/inspection-policy'
import { OF_SUBJECT, OF_WORKSET } from '../rows'
import type { ContentServices } from './content-services'
import { requireWorkset, select } from './worksets'

/**
 * The lookup below has no fallback, so a further verdict needs an entry here.
 */
const STATUS_OF_VERDICT = { pass: 'ready', fail: 'needs_revision', error: 'inspection_error' } as const

/** What stands between an output and its publication, by the newest inspection under today's rules. */
export function getPublicationReadiness(
  services: ContentServices,
  query: InspectionSubject & { taskRequirementId?: string },
): PublicationReadiness {
  const { workspaceId, worksetId, revisionId, outputKey } = query
  const [output] = select<{ basePolicyManifest: string; basePolicyFingerprint: string; specificationVersion: number }>(
    services,
    `SELECT * FROM workset_outputs WHERE ${OF_WORKSET} AND output_key = @outputKey`,
    query,
  )
  // An unknown output or revision is an error of the caller and gets no status.
  if (!output || !services.commit.getRevision(workspaceId, worksetId, revisionId)) {
    throw new Error('Exact Workset output Revision was not found')
  }
  const requirement = query.taskRequirementId ? requireTaskRequirement(services, query) : undefined
  // Without a task requirement the manifest is undefined, and the default gives the parser an
  // empty record to read.
  const stagesOf = (manifest = '{}') => parseJsonRecord('Policy', manifest).requiredStages
  const named = stageUnion(stagesOf(output.basePolicyManifest), stagesOf(requirement?.policyManifest))
  const requiredStages = stageList(named, ['deterministic'])
  const { headRevisionId } = requireWorkset(services, query)
  const answer = { worksetId, revisionId, outputKey, headRevisionId, requiredStages, findings: [] }
  // Comes before the search for observations: an old revision is stale even if its inspection
  // passed.
  if (revisionId !== headRevisionId) return { ...answer, status: 'stale_revision' }

  // Version and fingerprint are the output's present ones, so an inspection made under earlier
  // rules isn't found and the output counts as not inspected. IS is needed because the requirement
  // may be null, and in SQL NULL = NULL is not true. An inspection made for a task requirement
  // therefore doesn't answer a question asked without one.
  const [newest] = select<{ observationId: string; derivedFileId: string; verdict: Verdict }>(
    services,
    `SELECT id AS observation_id, subject_derived_file_id AS derived_file_id, verdict FROM revision_observations
     WHERE ${OF_SUBJECT} AND purpose = 'publication' AND workset_output_spec_version = @specificationVersion
       AND workset_output_policy_fingerprint = @basePolicyFingerprint
       AND json_extract(effective_policy_manifest, '$.taskRequirementFingerprint') IS @requirement
     ORDER BY observed_at DESC, id DESC LIMIT 1`,
    { ...output, ...query, requirement: requirement?.policyFingerprint ?? null },
  )
  if (!newest) return { ...answer, status: requiredStages.includes('approval') ? 'needs_review' : 'needs_inspection' }
  const { verdict, ...ids } = newest
  const scopes = services.database.read(connection =>
    selectScopes(connection, 'observation_id = @observationId ORDER BY created_at, id', ids),
  )
  // Adds the ids of the observation and its file, and replaces the empty findings with those of
  // all its scopes, oldest scope first.
  return { ...answer, ...ids, status: STATUS_OF_VERDICT[verdict], findings: scopes.flatMap(scope => scope.findings) }
}

/**
 * The id alone isn't enough: a requirement that belongs to another workset or output is reported
 * as not found.
 */
function requireTaskRequirement(services: ContentServices, query: object) {
  const [requirement] = select<{ policyManifest: string; policyFingerprint: string }>(
    services,
    `SELECT policy_manifest, policy_fingerprint FROM workspace_task_output_requirements
     WHERE id = @taskRequirementId AND ${OF_WORKSET} AND output_key = @outputKey`,
    query,
  )
  if (!requirement) throw new Error('Task output requirement not found')
  return requirement
}
