/*
 * Builds a nested, read-only account of one workset out of flat query results. Separate capped
 * queries fetch outputs, revisions, candidates, observations and scopes. The rows are then put
 * together in memory from the inside out: scopes go into their observations, and observations and
 * candidates into their revisions. The queries for evidence choose their revisions by the same
 * fragment and limit as the revision list, so the two have to change together.
 */
import { posix } from 'node:path'
import { previewKind } from '../../../common/content/preview-kind'
import type {
  HistoryCandidate,
  HistoryObservation,
  HistoryOutput,
  HistoryRevision,
  HistoryScope,
  WorksetHistory,
} from '../../../common/content/worksets'
import { parseJsonTexts } from '../../store/stored-values'
import type { OfWorkset } from '../ports'
import { OF_WORKSET, SOURCE_PATH } from '../rows'
import { UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import type { ContentServices } from './content-services'
import { outputDisplayName } from './file-names'
import { requireWorkset, select } from './worksets'

/**
 * These caps count over all selected revisions together, not for each. Candidates, observations
 * and scopes are read newest first, so a cap drops the oldest, and an old revision may show an
 * empty list although it has rows.
 */
const MAX_HISTORY_OUTPUTS = 64
const MAX_HISTORY_CANDIDATES = 1_600
const MAX_HISTORY_OBSERVATIONS = 2_000
const MAX_HISTORY_SCOPES = 8_000

/**
 * The id settles ties in created_at. Without it, the list and the subquery below could cut at
 * different revisions of the same instant.
 */
const REVISIONS = `FROM workset_revisions WHERE ${OF_WORKSET} ORDER BY created_at DESC, id DESC`
const OF_SELECTED = `${OF_WORKSET} AND revision_id IN (SELECT id ${REVISIONS} LIMIT @limit)`

/**
 * Fractions are cut off before the bounds apply: with a most of 200, 0 gives 1, 2.9 gives 2 and
 * 500 gives 200.
 */
export const clamp = (value: number, most: number): number => Math.min(Math.max(Math.trunc(value), 1), most)

/** The newest revisions, each with what was made of it and found out about it. */
export function getWorksetHistory(services: ContentServices, query: OfWorkset & { maxRevisions?: number }) {
  const limit = clamp(query.maxRevisions ?? 100, 200)
  const { id: worksetId, title, kind, headRevisionId } = requireWorkset(services, query)
  /** One row more than wanted tells whether there are more. */
  function first<T>(count: number, sql: string) {
    // The count becomes part of the SQL text, so it may only be a constant or the clamped limit.
    // For 100 revisions this asks for 101 rows; the last is sliced off and merely sets isCut.
    const rows = select<T>(services, `${sql} LIMIT ${count + 1}`, { ...query, limit })
    return { rows: rows.slice(0, count), isCut: rows.length > count }
  }

  // NULLIF turns an empty source path into NULL, so that COALESCE falls back to the output key
  // here too.
  const outputs = first<HistoryOutput>(
    MAX_HISTORY_OUTPUTS,
    `SELECT output_key, COALESCE(NULLIF(${SOURCE_PATH}, ''), output_key) AS source_path, delivery_profile,
       specification_version
     FROM workset_outputs WHERE ${OF_WORKSET} ORDER BY output_key`,
  )
  const revisions = first<HistoryRevision>(
    limit,
    `SELECT id AS revision_id, parent_revision_id, revision_kind AS kind, created_at ${REVISIONS}`,
  )
  // Both joins are inner: a candidate without its output or file row is left out and doesn't count
  // towards the cap.
  const candidates = first<CandidateRow>(
    MAX_HISTORY_CANDIDATES,
    `SELECT revision_id, candidate.id AS derived_file_id, output_key, parent_derived_file_id, candidate.created_at,
       mime_type, size, relative_path, ${SOURCE_PATH} AS source_path
     FROM derived_files AS candidate JOIN workset_outputs USING (workspace_id, workset_id, output_key)
     JOIN file_assets AS file ON file.id = file_asset_id
     WHERE ${OF_SELECTED} ORDER BY candidate.created_at DESC, candidate.id DESC`,
  )
  const observations = first<HistoryObservation & { revisionId: string }>(
    MAX_HISTORY_OBSERVATIONS,
    `SELECT revision_id, id AS observation_id, subject_derived_file_id AS derived_file_id, output_key, purpose,
       verdict, observed_at
     FROM revision_observations WHERE ${OF_SELECTED} ORDER BY observed_at DESC, id DESC`,
  )
  // Scopes are chosen by revision, not by the observations read above. Those of an observation
  // that its cap has cut are grouped too, but nothing looks them up.
  const scopes = first<ScopeRow>(
    MAX_HISTORY_SCOPES,
    `SELECT observation_id, required_stage AS stage, scope_kind, scope_key, verdict, findings_json, reused_from_scope_id
     FROM observation_scopes WHERE observation_id IN (SELECT id FROM revision_observations WHERE ${OF_SELECTED})
     ORDER BY created_at DESC, observation_id DESC, id`,
  )

  // Keys and raw columns are taken off here, so they don't reach the answer. A NULL
  // reused_from_scope_id has to arrive as undefined, since null would count as reused.
  const scopesOf = grouped(scopes.rows, ({ observationId, findingsJson, reusedFromScopeId, ...scope }) => [
    observationId,
    { ...scope, findings: parseJsonTexts('Findings', findingsJson), reused: reusedFromScopeId !== undefined },
  ])
  const observationsOf = grouped(observations.rows, ({ revisionId, ...observation }) => [
    revisionId,
    { ...observation, scopes: scopesOf(observation.observationId) },
  ])
  const candidatesOf = grouped(candidates.rows, row => [row.revisionId, toCandidate(row)])
  // A cut list of revisions sets only truncated; a cut in any other query sets only
  // evidenceTruncated.
  return {
    worksetId,
    title,
    kind,
    headRevisionId,
    truncated: revisions.isCut,
    evidenceTruncated: [outputs, candidates, observations, scopes].some(({ isCut }) => isCut),
    outputs: outputs.rows.map(output => ({
      ...output,
      displayName: posix.basename(output.sourcePath),
      previewKind: previewKind(null, output.sourcePath),
    })),
    revisions: revisions.rows.map(revision => ({
      ...revision,
      parentRevisionId: revision.parentRevisionId ?? null,
      isHead: revision.revisionId === headRevisionId,
      candidates: candidatesOf(revision.revisionId),
      observations: observationsOf(revision.revisionId),
    })),
  } satisfies WorksetHistory
}

type ScopeRow = HistoryScope & { observationId: string; findingsJson: string; reusedFromScopeId?: string }
type CandidateRow = HistoryCandidate & { revisionId: string; relativePath: string; sourcePath?: string }

/**
 * Names its fields one by one, so that the managed relativePath stays inside. The defaults replace
 * undefined but not null.
 */
function toCandidate(row: CandidateRow): HistoryCandidate {
  const { derivedFileId, outputKey, parentDerivedFileId = null, mimeType = UNKNOWN_MEDIA_TYPE, size, createdAt } = row
  const displayName = outputDisplayName(row.sourcePath, row.relativePath)
  const file = { displayName, mimeType, previewKind: previewKind(mimeType, displayName), size }
  return { derivedFileId, outputKey, parentDerivedFileId, ...file, createdAt }
}

/**
 * Keeps the order of the rows within each group, and answers an unknown key with an empty list.
 */
function grouped<Row, Item>(rows: Row[], entry: (row: Row) => [key: string, Item]): (key: string) => Item[] {
  const groups = new Map<string, Item[]>()
  for (const [key, item] of rows.map(entry)) {
    // push returns the new length, which is at least 1, so the right side runs only for a key
    // without a group.
    if (!groups.get(key)?.push(item)) groups.set(key, [item])
  }
  return key => groups.get(key) ?? []
}
