/*
 * Stores inspection outcomes in three tables and builds results from them again. Reading starts
 * from an observation id, adds the derived file and the scopes, and turns the stored verdict into
 * a success or a failure. None of these functions opens a transaction, so a caller that needs the
 * file, the observation and its scopes stored together must provide one.
 */
import type { Connection } from '../../store/database-runtime'
import { parseJsonRecord, parseJsonTexts } from '../../store/stored-values'
import { insertRow, selectAll, selectOne } from '../rows'
import type { DerivedFile, ObservationScope, RevisionObservation, WorkspaceContentInspectionResult } from './records'

/**
 * Keyed by verdict: whatever isn't 'pass' needs an entry here, because readInspectionResult
 * spreads the entry into its failure.
 */
const FAILURES = {
  fail: {
    status: 'needs_revision',
    code: 'INSPECTION_FAILED',
    message: 'Inspection found content or presentation defects',
  },
  error: { status: 'inspection_error', code: 'INSPECTION_ERROR', message: 'Inspection infrastructure failed' },
} as const

/** A stored outcome; a success counts as replayed. */
export function readInspectionResult(connection: Connection, id: string): WorkspaceContentInspectionResult | undefined {
  const row = selectOne<Omit<RevisionObservation, 'effectivePolicyManifest'> & { effectivePolicyManifest: string }>(
    connection,
    'SELECT 1 AS schema_version, * FROM revision_observations WHERE id = @id',
    { id },
  )
  if (!row) return undefined
  const derivedFile = findDerivedFile(connection, row.subjectDerivedFileId)
  // An unknown observation id is an ordinary undefined, but an observation without its file is
  // broken data and throws.
  if (!derivedFile) throw new Error('Observation subject Derived File is missing')
  // insertObservation gives all scopes of one observation the same created_at, so among them the
  // id decides the order.
  const scopes = selectScopes(connection, 'observation_id = @id ORDER BY created_at, id', { id })
  const effectivePolicyManifest = parseJsonRecord('Effective policy', row.effectivePolicyManifest)
  const observation = { ...row, effectivePolicyManifest, scopes }
  if (row.verdict !== 'pass') return { ok: false, ...FAILURES[row.verdict], derivedFile, observation }
  // A passing deterministic scope that isn't reused enters neither count. With it and three visual
  // scopes, one of them reused, the result says 1 reused and 2 changed.
  return {
    ok: true,
    status: row.purpose === 'preview' ? 'preview_available' : 'publication_ready',
    derivedFile,
    observation,
    reusedScopeCount: scopes.filter(scope => scope.reusedFromScopeId).length,
    changedScopeCount: scopes.filter(scope => scope.requiredStage === 'visual' && !scope.reusedFromScopeId).length,
    replayed: true,
  }
}

/**
 * The condition becomes part of the SQL text, so values belong in the parameters. It may end in
 * ORDER BY; without that the order of the scopes is not fixed.
 */
export function selectScopes(connection: Connection, condition: string, parameters: object): ObservationScope[] {
  const rows = selectAll<ObservationScope & { findingsJson: string; tokenUsageJson: string }>(
    connection,
    `SELECT 1 AS schema_version, id, observation_id, required_stage, evaluator_kind, scope_kind, scope_key, verdict,
       evaluator_fingerprint, render_sha256, reused_from_scope_id, evidence_derived_file_id, reviewed_by_principal_id,
       reviewer_authority, reviewed_subject_sha256, reviewed_evidence_sha256, findings_json, token_usage_json
     FROM observation_scopes WHERE ${condition}`,
    parameters,
  )
  return rows.map(({ findingsJson, tokenUsageJson, ...scope }) => ({
    ...scope,
    findings: parseJsonTexts('Findings', findingsJson),
    tokenUsage: parseJsonRecord('Token usage', tokenUsageJson),
  }))
}

const findDerivedFile = (connection: Connection, id: string) =>
  selectOne<DerivedFile>(connection, 'SELECT 1 AS schema_version, * FROM derived_files WHERE id = @id', { id })

/** All inspections of the same bytes share the row that the first one stored. */
export function insertDerivedFile(connection: Connection, file: DerivedFile): void {
  // A row that exists under this id is kept as it is. Another createdAt or producer is accepted
  // silently, while a difference in one of the identity fields, such as contentSha256, throws.
  const stored = findDerivedFile(connection, file.id)
  const identity = ['workspaceId', 'worksetId', 'revisionId', 'outputKey', 'fileAssetId', 'contentSha256'] as const
  if (!stored) insertRow(connection, 'derived_files', file)
  else if (identity.some(name => stored[name] !== file[name])) throw new Error('Derived File identity conflict')
}

export function insertObservation(connection: Connection, { scopes, ...observation }: RevisionObservation): void {
  insertRow(connection, 'revision_observations', observation)
  const { workspaceId, worksetId, revisionId, outputKey, observedAt: createdAt } = observation
  const shared = { workspaceId, worksetId, revisionId, outputKey, createdAt }
  // Both fields are renamed to fit the columns findings_json and token_usage_json, which
  // selectScopes reads back. The shared values come after the scope's own and win over them.
  for (const { findings: findingsJson, tokenUsage: tokenUsageJson, ...scope } of scopes) {
    insertRow(connection, 'observation_scopes', { ...scope, ...shared, findingsJson, tokenUsageJson })
  }
}
