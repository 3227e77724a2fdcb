/*
 * Builds SQL text for worksets, their revisions, and the checked and published files, without
 * running any of it. contentTables9 holds the complete set of tables, while the later scripts
 * bring existing databases forward. The asset table and the file indexes are shared fragments,
 * inserted into both script 9 and script 11, so either route ends with the same definitions; an
 * edit to a fragment changes both scripts. The fragments are plain constants and have to be
 * declared above the templates that use them. Within each script, tables come before the indexes
 * and triggers that name them.
 */
import { contentTriggers11 } from '../triggers/content-triggers'

// What a workspace produces: worksets move by revisions that never change. A file made from a revision is judged in
// observations, and published as an artifact only after it passed.
//
// Keys between these tables repeat the workspace, and the workset, revision and output where both sides have them, so
// that no reference can cross one of these borders.

const revisionAssets = `workset_revision_assets (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('content', 'input')),
  logical_key TEXT NOT NULL, -- the file's path inside the revision
  file_asset_id TEXT NOT NULL REFERENCES file_assets(id),
  sha256 TEXT NOT NULL CHECK (length(sha256) = 64),
  size INTEGER NOT NULL CHECK (size >= 0),
  media_type TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  UNIQUE (revision_id, role, logical_key),
  FOREIGN KEY (workspace_id, workset_id, revision_id)
    REFERENCES workset_revisions(workspace_id, workset_id, id) ON DELETE CASCADE
) STRICT;
`

// Each write of any managed file asks these tables whether they name it. Without an index, that reads them whole.
const fileAssetIndexes = ['workset_revision_inputs', 'workset_revision_assets', 'derived_files', 'artifacts']
  .map(table => `CREATE INDEX IF NOT EXISTS idx_${table}_file_asset ON ${table} (file_asset_id);`)
  .join('\n')

/**
 * The wide UNIQUE lists look redundant beside the primary keys, but a composite foreign key needs
 * a unique key on exactly its target columns; without it, writes fail with a mismatch. Including
 * content_sha256 ties observations, grants and artifacts to the exact bytes. Worksets and
 * revisions point at each other: insert the workset with a NULL head, which SQLite leaves
 * unchecked, then the revision, then set the head. An editable revision needs a git_oid, and the
 * other kind must have none. An artifact has available_at exactly when 'available' or 'missing',
 * so leaving 'pending' for 'available' must set both together.
 */
export const contentTables9 = `
CREATE TABLE workspace_worksets (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
  workset_kind TEXT NOT NULL,
  title TEXT,
  head_revision_id TEXT, -- NULL only until the first revision is written
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  UNIQUE (workspace_id, id),
  FOREIGN KEY (workspace_id, id, head_revision_id) REFERENCES workset_revisions(workspace_id, workset_id, id)
) STRICT;
CREATE INDEX idx_workspace_worksets_workspace_updated ON workspace_worksets (workspace_id, updated_at DESC, id DESC);

CREATE TABLE workset_session_refs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  is_active INTEGER NOT NULL DEFAULT 0 CHECK (is_active IN (0, 1)),
  created_at INTEGER NOT NULL,
  UNIQUE (workset_id, session_id),
  FOREIGN KEY (workspace_id, workset_id) REFERENCES workspace_worksets(workspace_id, id) ON DELETE CASCADE
) STRICT;
CREATE INDEX idx_workset_session_refs_session ON workset_session_refs (session_id, created_at DESC, workset_id);
CREATE UNIQUE INDEX idx_workset_session_refs_one_active ON workset_session_refs (session_id) WHERE is_active = 1;

CREATE TABLE workset_outputs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  media_intent TEXT NOT NULL,
  delivery_intent TEXT NOT NULL,
  delivery_profile TEXT NOT NULL CHECK (delivery_profile IN (
    'semantic-data', 'raw-workbook', 'rendered-document', 'formatted-workbook', 'plain-markdown', 'rich-markdown',
    'reference-image', 'designed-image', 'user-reviewed-export'
  )),
  base_policy_manifest TEXT NOT NULL CHECK (json_valid(base_policy_manifest)),
  base_policy_fingerprint TEXT NOT NULL,
  specification_version INTEGER NOT NULL CHECK (specification_version >= 1),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  UNIQUE (workset_id, output_key),
  UNIQUE (workspace_id, workset_id, output_key),
  FOREIGN KEY (workspace_id, workset_id) REFERENCES workspace_worksets(workspace_id, id) ON DELETE CASCADE
) STRICT;

CREATE TABLE workset_revisions (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  parent_revision_id TEXT,
  revision_kind TEXT NOT NULL CHECK (revision_kind IN ('editable', 'file_asset_only')),
  git_oid TEXT, -- the commit in the workset's own repository
  content_fingerprint TEXT NOT NULL,
  input_manifest_fingerprint TEXT NOT NULL,
  produced_by_root_execution_run_id TEXT,
  produced_by_execution_run_id TEXT,
  produced_by_attempt_id TEXT,
  created_at INTEGER NOT NULL,
  CHECK ((revision_kind = 'editable') = (git_oid IS NOT NULL)),
  UNIQUE (workspace_id, workset_id, id),
  FOREIGN KEY (workspace_id, workset_id) REFERENCES workspace_worksets(workspace_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, workset_id, parent_revision_id) REFERENCES workset_revisions(workspace_id, workset_id, id),
  FOREIGN KEY (workspace_id, produced_by_root_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, produced_by_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, produced_by_attempt_id) REFERENCES task_attempts(workspace_id, id)
) STRICT;
CREATE INDEX idx_workset_revisions_workset_created ON workset_revisions (workset_id, created_at DESC, id DESC);

CREATE TABLE workset_revision_inputs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  input_key TEXT NOT NULL,
  file_asset_id TEXT NOT NULL REFERENCES file_assets(id),
  sha256 TEXT NOT NULL CHECK (length(sha256) = 64),
  created_at INTEGER NOT NULL,
  UNIQUE (revision_id, input_key),
  FOREIGN KEY (workspace_id, workset_id, revision_id)
    REFERENCES workset_revisions(workspace_id, workset_id, id) ON DELETE CASCADE
) STRICT;

CREATE TABLE ${revisionAssets}
-- Candidates for publication.
CREATE TABLE derived_files (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  file_asset_id TEXT NOT NULL,
  content_sha256 TEXT NOT NULL CHECK (length(content_sha256) = 64),
  parent_derived_file_id TEXT, -- an earlier candidate of the same output, in any revision
  produced_by_root_execution_run_id TEXT,
  produced_by_execution_run_id TEXT,
  produced_by_attempt_id TEXT,
  producer_fingerprint TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  UNIQUE (workspace_id, workset_id, revision_id, output_key, id),
  UNIQUE (workspace_id, workset_id, revision_id, output_key, id, content_sha256),
  UNIQUE (workspace_id, workset_id, output_key, id),
  FOREIGN KEY (workspace_id, workset_id, revision_id)
    REFERENCES workset_revisions(workspace_id, workset_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, workset_id, output_key) REFERENCES workset_outputs(workspace_id, workset_id, output_key),
  FOREIGN KEY (file_asset_id) REFERENCES file_assets(id),
  FOREIGN KEY (workspace_id, workset_id, output_key, parent_derived_file_id)
    REFERENCES derived_files(workspace_id, workset_id, output_key, id),
  FOREIGN KEY (workspace_id, produced_by_root_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, produced_by_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, produced_by_attempt_id) REFERENCES task_attempts(workspace_id, id)
) STRICT;
CREATE INDEX idx_derived_files_revision_output
  ON derived_files (workset_id, revision_id, output_key, created_at DESC, id DESC);

CREATE TABLE revision_observations (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  subject_derived_file_id TEXT NOT NULL,
  subject_sha256 TEXT NOT NULL CHECK (length(subject_sha256) = 64),
  purpose TEXT NOT NULL CHECK (purpose IN ('preview', 'publication')),
  verdict TEXT NOT NULL CHECK (verdict IN ('pass', 'fail', 'error')),
  root_execution_run_id TEXT,
  execution_run_id TEXT,
  task_attempt_id TEXT,
  workset_output_spec_version INTEGER NOT NULL CHECK (workset_output_spec_version >= 1),
  workset_output_policy_fingerprint TEXT NOT NULL,
  effective_policy_manifest TEXT NOT NULL CHECK (json_valid(effective_policy_manifest)),
  effective_policy_fingerprint TEXT NOT NULL,
  observed_at INTEGER NOT NULL,
  UNIQUE (workspace_id, workset_id, revision_id, output_key, id),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, subject_derived_file_id, subject_sha256)
    REFERENCES derived_files(workspace_id, workset_id, revision_id, output_key, id, content_sha256),
  FOREIGN KEY (workspace_id, root_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, task_attempt_id) REFERENCES task_attempts(workspace_id, id)
) STRICT;
CREATE INDEX idx_revision_observations_revision_output
  ON revision_observations (workset_id, revision_id, output_key, purpose, observed_at DESC, id DESC);

CREATE TABLE observation_scopes (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  observation_id TEXT NOT NULL,
  required_stage TEXT NOT NULL CHECK (required_stage IN ('deterministic', 'render', 'visual', 'approval')),
  evaluator_kind TEXT NOT NULL CHECK (evaluator_kind IN ('deterministic', 'renderer', 'model', 'human')),
  scope_kind TEXT NOT NULL,
  scope_key TEXT NOT NULL,
  verdict TEXT NOT NULL CHECK (verdict IN ('pass', 'fail', 'error')),
  render_sha256 TEXT CHECK (length(render_sha256) = 64),
  evidence_derived_file_id TEXT,
  evaluator_fingerprint TEXT NOT NULL,
  reviewed_by_principal_id TEXT,
  reviewer_authority TEXT,
  reviewed_subject_sha256 TEXT CHECK (length(reviewed_subject_sha256) = 64),
  reviewed_evidence_sha256 TEXT CHECK (length(reviewed_evidence_sha256) = 64),
  reused_from_scope_id TEXT, -- the earlier scope whose result was taken over
  findings_json TEXT NOT NULL CHECK (json_valid(findings_json)),
  token_usage_json TEXT NOT NULL CHECK (json_valid(token_usage_json)),
  created_at INTEGER NOT NULL,
  CHECK (
    CASE evaluator_kind WHEN 'human' THEN
      reviewed_by_principal_id IS NOT NULL AND reviewer_authority IS NOT NULL
      AND reviewed_subject_sha256 IS NOT NULL AND reviewed_evidence_sha256 IS NOT NULL
      AND evidence_derived_file_id IS NOT NULL
    ELSE
      COALESCE(
        reviewed_by_principal_id, reviewer_authority, reviewed_subject_sha256, reviewed_evidence_sha256
      ) IS NULL
    END
  ),
  UNIQUE (observation_id, scope_key),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, observation_id)
    REFERENCES revision_observations(workspace_id, workset_id, revision_id, output_key, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, evidence_derived_file_id)
    REFERENCES derived_files(workspace_id, workset_id, revision_id, output_key, id),
  FOREIGN KEY (reused_from_scope_id) REFERENCES observation_scopes(id)
) STRICT;

-- A user's approval of exactly the file that a preview showed.
CREATE TABLE review_grants (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  subject_derived_file_id TEXT NOT NULL,
  subject_sha256 TEXT NOT NULL CHECK (length(subject_sha256) = 64),
  evidence_derived_file_id TEXT NOT NULL,
  evidence_sha256 TEXT NOT NULL CHECK (length(evidence_sha256) = 64),
  preview_observation_id TEXT NOT NULL,
  issued_by_principal_id TEXT NOT NULL,
  reviewer_authority TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  UNIQUE (workspace_id, id),
  UNIQUE (workspace_id, issued_by_principal_id, idempotency_key),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, subject_derived_file_id, subject_sha256)
    REFERENCES derived_files(workspace_id, workset_id, revision_id, output_key, id, content_sha256),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, evidence_derived_file_id, evidence_sha256)
    REFERENCES derived_files(workspace_id, workset_id, revision_id, output_key, id, content_sha256),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, preview_observation_id)
    REFERENCES revision_observations(workspace_id, workset_id, revision_id, output_key, id)
) STRICT;
CREATE INDEX idx_review_grants_subject
  ON review_grants (workset_id, revision_id, output_key, subject_derived_file_id, created_at DESC);

CREATE TABLE artifacts (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  source_derived_file_id TEXT NOT NULL,
  content_sha256 TEXT NOT NULL CHECK (length(content_sha256) = 64),
  validation_observation_id TEXT NOT NULL,
  file_asset_id TEXT NOT NULL, -- the delivered copy
  delivery_path TEXT, -- where the user finds it, once known
  published_by_principal_id TEXT NOT NULL,
  produced_by_root_execution_run_id TEXT,
  produced_by_execution_run_id TEXT,
  produced_by_attempt_id TEXT,
  workset_output_spec_version INTEGER NOT NULL CHECK (workset_output_spec_version >= 1),
  workset_output_policy_fingerprint TEXT NOT NULL,
  effective_policy_manifest TEXT NOT NULL CHECK (json_valid(effective_policy_manifest)),
  effective_policy_fingerprint TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('pending', 'available', 'failed', 'missing')),
  created_at INTEGER NOT NULL,
  published_at INTEGER,
  available_at INTEGER,
  CHECK (published_at IS NOT NULL AND (available_at IS NOT NULL) = (status IN ('available', 'missing'))),
  UNIQUE (workspace_id, idempotency_key),
  UNIQUE (workspace_id, workset_id, revision_id, output_key, id),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, source_derived_file_id, content_sha256)
    REFERENCES derived_files(workspace_id, workset_id, revision_id, output_key, id, content_sha256),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, validation_observation_id)
    REFERENCES revision_observations(workspace_id, workset_id, revision_id, output_key, id),
  FOREIGN KEY (file_asset_id) REFERENCES file_assets(id),
  FOREIGN KEY (workspace_id, produced_by_root_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, produced_by_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, produced_by_attempt_id) REFERENCES task_attempts(workspace_id, id)
) STRICT;
CREATE INDEX idx_artifacts_workspace_status_created ON artifacts (workspace_id, status, created_at DESC, id DESC);
CREATE INDEX idx_artifacts_workset_output_created ON artifacts (workset_id, output_key, created_at DESC, id DESC);

${fileAssetIndexes}
`

/**
 * Databases that ran migration 9 before revisions could hold managed files get the table and its guards here; all
 * others have them already. The guards come before the copy, which has to pass them.
 */
export const contentTables11 = `
CREATE TABLE IF NOT EXISTS ${revisionAssets}
${fileAssetIndexes}
${contentTriggers11}

INSERT INTO workset_revision_assets (
  id, workspace_id, workset_id, revision_id, role, logical_key, file_asset_id, sha256, size, media_type, created_at
)
SELECT
  input.id, input.workspace_id, input.workset_id, input.revision_id, 'content', input.input_key, input.file_asset_id,
  input.sha256, COALESCE(file.size, 0), COALESCE(file.mime_type, 'application/octet-stream'), input.created_at
FROM workset_revision_inputs AS input
JOIN file_assets AS file ON file.id = input.file_asset_id
WHERE TRUE -- without it, SQLite reads the next ON as part of the join
ON CONFLICT DO NOTHING;
`

/** Only for an `artifacts` table without the column: SQLite cannot add one "if it does not exist". */
export const contentTables12 = 'ALTER TABLE artifacts ADD COLUMN delivery_path TEXT'

/** Of a delivery from before this column nobody knows who wrote the file, so it counts as the user's. */
export const contentTables14 = `
ALTER TABLE artifacts ADD COLUMN written_path TEXT; -- the copy that the program itself wrote, with the artifact's hash
CREATE INDEX idx_artifacts_delivery_path ON artifacts (delivery_path) WHERE delivery_path IS NOT NULL;
`
