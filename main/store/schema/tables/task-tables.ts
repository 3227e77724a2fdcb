// A partner's lasting tasks: their steps, the sessions and worksets they use, what they must deliver, the attempts made
// at them and the completions that closed them. Keys repeat the workspace and the task, as in the content tables.
export const taskTables9 = `
CREATE TABLE workspace_tasks (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
  title TEXT NOT NULL,
  goal TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('todo', 'active', 'paused', 'completed', 'archived')),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  completed_at INTEGER,
  archived_at INTEGER,
  UNIQUE (workspace_id, id)
) STRICT;
CREATE INDEX idx_workspace_tasks_workspace_status_updated
  ON workspace_tasks (workspace_id, status, updated_at DESC, id DESC);

CREATE TABLE workspace_task_steps (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  position INTEGER NOT NULL CHECK (position >= 0),
  title TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('todo', 'active', 'completed', 'skipped')),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  completed_at INTEGER,
  UNIQUE (task_id, position),
  FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE CASCADE
) STRICT;

CREATE TABLE workspace_task_sessions (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  UNIQUE (task_id, session_id),
  FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE CASCADE
) STRICT;
CREATE INDEX idx_workspace_task_sessions_session ON workspace_task_sessions (session_id, created_at DESC, task_id);

CREATE TABLE workspace_task_workset_refs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('input', 'working_material', 'output')),
  selected_output_key TEXT,
  created_at INTEGER NOT NULL,
  detached_at INTEGER, -- a detached link stays, because attempts and requirements name it
  UNIQUE (task_id, workset_id, role),
  UNIQUE (workspace_id, task_id, workset_id, id),
  FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, workset_id) REFERENCES workspace_worksets(workspace_id, id),
  FOREIGN KEY (workspace_id, workset_id, selected_output_key)
    REFERENCES workset_outputs(workspace_id, workset_id, output_key)
) STRICT;
CREATE INDEX workspace_task_workset_refs_active
  ON workspace_task_workset_refs (workspace_id, task_id, created_at, id) WHERE detached_at IS NULL;

CREATE TABLE workspace_task_output_requirements (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  task_workset_ref_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  required INTEGER NOT NULL CHECK (required IN (0, 1)),
  policy_manifest TEXT NOT NULL CHECK (json_valid(policy_manifest)),
  policy_fingerprint TEXT NOT NULL,
  contract_version INTEGER NOT NULL CHECK (contract_version >= 1),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  UNIQUE (task_id, task_workset_ref_id, output_key),
  UNIQUE (workspace_id, task_id, workset_id, output_key, id),
  FOREIGN KEY (workspace_id, task_id, workset_id, task_workset_ref_id)
    REFERENCES workspace_task_workset_refs(workspace_id, task_id, workset_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, workset_id, output_key) REFERENCES workset_outputs(workspace_id, workset_id, output_key)
) STRICT;

CREATE TABLE workspace_task_completions (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  completed_by_principal_id TEXT NOT NULL,
  completed_at INTEGER NOT NULL,
  UNIQUE (workspace_id, task_id, id),
  FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id)
) STRICT;

-- The exact delivery that met a requirement, with the requirement's version and policy of that moment.
CREATE TABLE workspace_task_completion_outputs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  completion_id TEXT NOT NULL,
  task_output_requirement_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  output_contract_version INTEGER NOT NULL CHECK (output_contract_version >= 1),
  requirement_fingerprint TEXT NOT NULL,
  derived_file_id TEXT NOT NULL,
  publication_observation_id TEXT NOT NULL,
  artifact_id TEXT NOT NULL,
  content_sha256 TEXT NOT NULL CHECK (length(content_sha256) = 64),
  created_at INTEGER NOT NULL,
  UNIQUE (completion_id, task_output_requirement_id),
  FOREIGN KEY (workspace_id, task_id, completion_id)
    REFERENCES workspace_task_completions(workspace_id, task_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, task_id, workset_id, output_key, task_output_requirement_id)
    REFERENCES workspace_task_output_requirements(workspace_id, task_id, workset_id, output_key, id),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, derived_file_id, content_sha256)
    REFERENCES derived_files(workspace_id, workset_id, revision_id, output_key, id, content_sha256),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, publication_observation_id)
    REFERENCES revision_observations(workspace_id, workset_id, revision_id, output_key, id),
  FOREIGN KEY (workspace_id, workset_id, revision_id, output_key, artifact_id)
    REFERENCES artifacts(workspace_id, workset_id, revision_id, output_key, id)
) STRICT;

CREATE TABLE task_attempts (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  status TEXT NOT NULL CHECK (
    status IN ('queued', 'running', 'waiting_input', 'succeeded', 'failed', 'cancelled', 'interrupted')
  ),
  started_at INTEGER,
  ended_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CHECK ((ended_at IS NOT NULL) = (status IN ('succeeded', 'failed', 'cancelled', 'interrupted'))),
  CHECK (started_at IS NOT NULL OR status IN ('queued', 'cancelled', 'interrupted')),
  UNIQUE (workspace_id, id),
  UNIQUE (workspace_id, task_id, id),
  FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE CASCADE
) STRICT;
CREATE UNIQUE INDEX task_attempts_one_non_terminal_per_task
  ON task_attempts (task_id) WHERE status IN ('queued', 'running', 'waiting_input');
CREATE INDEX idx_task_attempts_task_created ON task_attempts (task_id, created_at DESC, id DESC);

CREATE TABLE attempt_provider_turns (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  attempt_id TEXT NOT NULL,
  root_execution_run_id TEXT NOT NULL,
  provider TEXT NOT NULL,
  provider_session_id TEXT NOT NULL,
  provider_turn_id TEXT NOT NULL,
  sequence INTEGER NOT NULL CHECK (sequence >= 0),
  created_at INTEGER NOT NULL,
  UNIQUE (attempt_id, provider_turn_id),
  UNIQUE (attempt_id, sequence),
  UNIQUE (provider, provider_session_id, provider_turn_id),
  FOREIGN KEY (workspace_id, attempt_id) REFERENCES task_attempts(workspace_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, root_execution_run_id) REFERENCES execution_runs(workspace_id, id)
) STRICT;

-- The revision of each linked workset that an attempt works from.
CREATE TABLE attempt_workset_snapshots (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  attempt_id TEXT NOT NULL,
  task_workset_ref_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  revision_id TEXT NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('input', 'working_material', 'output')),
  output_key TEXT,
  created_at INTEGER NOT NULL,
  UNIQUE (attempt_id, task_workset_ref_id),
  FOREIGN KEY (workspace_id, task_id, attempt_id)
    REFERENCES task_attempts(workspace_id, task_id, id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, task_id, workset_id, task_workset_ref_id)
    REFERENCES workspace_task_workset_refs(workspace_id, task_id, workset_id, id),
  FOREIGN KEY (workspace_id, workset_id, revision_id) REFERENCES workset_revisions(workspace_id, workset_id, id),
  FOREIGN KEY (workspace_id, workset_id, output_key) REFERENCES workset_outputs(workspace_id, workset_id, output_key)
) STRICT;

-- A repeated command gets the stored result instead of running twice.
CREATE TABLE workspace_task_commands (
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
  principal_id TEXT NOT NULL,
  command_kind TEXT NOT NULL CHECK (command_kind IN ('start', 'continue', 'complete')),
  idempotency_key TEXT NOT NULL,
  payload_sha256 TEXT NOT NULL CHECK (length(payload_sha256) = 64),
  result_json TEXT NOT NULL CHECK (json_valid(result_json)),
  created_at INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, principal_id, command_kind, idempotency_key)
) STRICT;
`
