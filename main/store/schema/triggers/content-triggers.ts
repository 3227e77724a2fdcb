/*
 * Builds SQL text for triggers that guard worksets, their outputs and revisions, derived files,
 * observations and artifacts; nothing is run here. Each condition is a string that SQLite
 * evaluates against NEW, and for updates OLD, before the write, and the writers from guard-text
 * wrap it into a trigger that aborts with a message. The smaller exported list is embedded in the
 * larger one, so a database that receives both meets the same trigger names twice, which IF NOT
 * EXISTS in the trigger text makes harmless. Rows looked up by a guard must be stored before the
 * row that names them.
 */
import { changed, columnsFixed, exists, neverChanges, refuseUnless, refuseWhen, same } from './guard-text'

/**
 * The bare column names resolve to the table inside the surrounding EXISTS, so this fragment only
 * works in a lookup on a table that has all four columns. It uses plain equality, so a NULL on
 * either side finds no row and the write is refused.
 */
const sameOutput = same('workspace_id', 'workset_id', 'revision_id', 'output_key')

/**
 * Provenance is all or nothing: a row names no run at all, or the root of a tree and a run of that tree which serves
 * exactly the named attempt.
 */
function oneTree(root: string, run: string, attempt: string): string {
  // A root run names itself as root and has no parent. When the new row gives no root, the test
  // becomes id = NULL, which is true for no run, so a half-filled provenance can't pass here.
  const isRoot = `id = NEW.${root} AND root_execution_run_id = id AND parent_execution_run_id IS NULL`
  // The producer may be the root itself, since a root's own root id is its id. IS compares the
  // attempt so that NULL equals NULL: a run without an attempt matches a row that names none,
  // while a run serving 'attempt' refuses a row that leaves the attempt NULL.
  const isProducer = `id = NEW.${run} AND root_execution_run_id = NEW.${root} AND attempt_id IS NEW.${attempt}`
  // COALESCE is NULL only when all three ids are NULL. AND binds tighter than OR, so this reads as
  // "no ids, or root and producer both found", and refuseUnless puts the whole text in parentheses
  // before negating it. With only the run given, COALESCE yields that run, the root lookup finds
  // nothing, and the insert is refused.
  return `COALESCE(NEW.${root}, NEW.${run}, NEW.${attempt}) IS NULL
  OR ${exists('execution_runs', same('workspace_id'), isRoot)}
  AND ${exists('execution_runs', same('workspace_id'), isProducer)}`
}

/**
 * Revisions, derived files and artifacts share these column names and so this text. Observations
 * name their columns differently and call oneTree themselves.
 */
const producedInOneTree = oneTree(
  'produced_by_root_execution_run_id',
  'produced_by_execution_run_id',
  'produced_by_attempt_id',
)

// An artifact's status has the name of the file status that it goes with.
const artifactMatchesFile = exists(
  'file_assets',
  'id = NEW.file_asset_id',
  'sha256 = NEW.content_sha256',
  'status = NEW.status',
)

/** The guards of revisions whose content lies in managed files. */
export const contentTriggers11 = [
  refuseUnless(
    'workset_revision_assets_asset_guard',
    'INSERT ON workset_revision_assets',
    exists('file_assets', 'id = NEW.file_asset_id', 'sha256 = NEW.sha256', 'COALESCE(size, 0) = NEW.size'),
    'revision asset metadata must match its FileAsset',
  ),
  neverChanges('workset_revision_assets_immutable', 'workset_revision_assets', 'workset revision assets are immutable'),
  refuseWhen(
    'referenced_file_asset_identity_immutable',
    'UPDATE OF storage_area, relative_path, size, sha256 ON file_assets',
    `${changed('storage_area', 'relative_path', 'size', 'sha256')} AND (
  ${['workset_revision_inputs', 'workset_revision_assets', 'derived_files', 'artifacts']
    .map(table => exists(table, 'file_asset_id = OLD.id'))
    .join('\n  OR ')})`,
    'referenced FileAsset identity is immutable',
  ),
].join('\n')

/**
 * Any update of workset_outputs must raise specification_version by exactly one and move
 * updated_at forward: from version 1 at time 1, setting version 2 alone is refused, but version 2
 * with time 2 passes. An artifact goes from pending to available or failed, and from available to
 * missing. The file lookup runs before the write, so the file must get its new status first and
 * the artifact second. published_at is among the fixed columns, so a pending artifact keeps the
 * value it was inserted with, and available_at can change only together with the status.
 */
export const contentTriggers9 = [
  refuseUnless(
    'workset_session_refs_workspace_guard',
    'INSERT ON workset_session_refs',
    exists('sessions', 'id = NEW.session_id', same('workspace_id')),
    'session must belong to the same workspace',
  ),
  columnsFixed(
    'workspace_worksets_identity_immutable',
    'workspace_worksets',
    ['id', 'workspace_id', 'workset_kind', 'created_at'],
    'workset identity and kind are immutable',
  ),
  refuseWhen(
    'workset_outputs_identity_and_version_guard',
    'UPDATE ON workset_outputs',
    `${changed('id', 'workspace_id', 'workset_id', 'output_key', 'created_at')}
  OR NEW.specification_version <> OLD.specification_version + 1
  OR NEW.updated_at <= OLD.updated_at`,
    'workset output identity is immutable and specification version must advance',
  ),

  neverChanges('workset_revisions_immutable', 'workset_revisions', 'workset revisions are immutable'),
  refuseUnless(
    'workset_revisions_root_provenance_guard',
    'INSERT ON workset_revisions',
    producedInOneTree,
    'revision provenance must reference one execution tree and attempt',
  ),
  refuseUnless(
    'workset_revision_inputs_asset_hash_guard',
    'INSERT ON workset_revision_inputs',
    exists('file_assets', 'id = NEW.file_asset_id', 'sha256 = NEW.sha256'),
    'revision input hash must match FileAsset',
  ),
  neverChanges('workset_revision_inputs_immutable', 'workset_revision_inputs', 'workset revision inputs are immutable'),
  contentTriggers11,

  refuseUnless(
    'derived_files_asset_hash_guard',
    'INSERT ON derived_files',
    exists('file_assets', 'id = NEW.file_asset_id', 'sha256 = NEW.content_sha256'),
    'derived file hash must match FileAsset',
  ),
  neverChanges('derived_files_immutable', 'derived_files', 'derived files are immutable'),
  refuseUnless(
    'derived_files_root_provenance_guard',
    'INSERT ON derived_files',
    producedInOneTree,
    'derived file provenance must reference one execution tree and attempt',
  ),

  neverChanges('revision_observations_immutable', 'revision_observations', 'revision observations are immutable'),
  refuseUnless(
    'revision_observations_root_provenance_guard',
    'INSERT ON revision_observations',
    oneTree('root_execution_run_id', 'execution_run_id', 'task_attempt_id'),
    'observation provenance must reference one execution tree and attempt',
  ),
  neverChanges('observation_scopes_immutable', 'observation_scopes', 'observation scopes are immutable'),
  refuseUnless(
    'observation_scopes_human_evidence_guard',
    'INSERT ON observation_scopes',
    `NEW.evaluator_kind <> 'human'
  OR ${exists(
    'revision_observations',
    'id = NEW.observation_id',
    sameOutput,
    'subject_sha256 = NEW.reviewed_subject_sha256',
  )}
  AND ${exists(
    'derived_files',
    'id = NEW.evidence_derived_file_id',
    sameOutput,
    'content_sha256 = NEW.reviewed_evidence_sha256',
  )}`,
    'human review must bind exact subject and evidence hashes',
  ),
  neverChanges('review_grants_immutable', 'review_grants', 'review grants are immutable'),

  refuseUnless(
    'artifacts_publication_guard',
    'INSERT ON artifacts',
    `${exists('derived_files', 'id = NEW.source_derived_file_id', sameOutput, same('content_sha256'))}
  AND ${artifactMatchesFile}
  AND ${exists(
    'revision_observations',
    'id = NEW.validation_observation_id',
    sameOutput,
    'subject_derived_file_id = NEW.source_derived_file_id',
    'subject_sha256 = NEW.content_sha256',
    "purpose = 'publication'",
    "verdict = 'pass'",
    same(
      'workset_output_spec_version',
      'workset_output_policy_fingerprint',
      'effective_policy_manifest',
      'effective_policy_fingerprint',
    ),
  )}`,
    'artifact requires exact passed publication observation and FileAsset',
  ),
  columnsFixed(
    'artifacts_binding_immutable',
    'artifacts',
    [
      'id',
      'workspace_id',
      'workset_id',
      'revision_id',
      'output_key',
      'source_derived_file_id',
      'content_sha256',
      'validation_observation_id',
      'file_asset_id',
      'published_by_principal_id',
      'produced_by_root_execution_run_id',
      'produced_by_execution_run_id',
      'produced_by_attempt_id',
      'workset_output_spec_version',
      'workset_output_policy_fingerprint',
      'effective_policy_manifest',
      'effective_policy_fingerprint',
      'idempotency_key',
      'created_at',
      'published_at',
    ],
    'artifact publication binding is immutable',
  ),
  refuseUnless(
    'artifacts_status_transition_guard',
    'UPDATE OF status, published_at, available_at ON artifacts',
    `OLD.status = 'pending' AND NEW.status IN ('available', 'failed')
  OR OLD.status = 'available' AND NEW.status = 'missing'
  OR NEW.status = OLD.status AND NOT ${changed('published_at', 'available_at')}`,
    'invalid artifact lifecycle transition',
  ),
  refuseUnless(
    'artifacts_status_asset_guard',
    'UPDATE OF status ON artifacts',
    artifactMatchesFile,
    'artifact lifecycle must match exact FileAsset state',
  ),
  refuseUnless(
    'artifacts_root_provenance_guard',
    'INSERT ON artifacts',
    producedInOneTree,
    'artifact provenance must reference one execution tree and attempt',
  ),

  neverChanges(
    'workspace_content_commands_immutable_update',
    'workspace_content_commands',
    'workspace content commands are immutable',
  ),
].join('\n')
