// Every run that can produce or judge workspace content, what its tree may spend on inspections, and the content
// commands already carried out.
export const runLedgerTables9 = `
-- A root run names itself as root and has no parent. The key of a child's parent keeps it in the same tree.
CREATE TABLE execution_runs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  attempt_id TEXT,
  session_id TEXT,
  root_execution_run_id TEXT NOT NULL,
  parent_execution_run_id TEXT,
  kind TEXT NOT NULL CHECK (kind IN ('agent', 'workflow', 'app', 'script', 'renderer', 'validator', 'other')),
  status TEXT NOT NULL CHECK (status IN ('queued', 'running', 'succeeded', 'failed', 'cancelled', 'interrupted')),
  input_json TEXT NOT NULL CHECK (json_valid(input_json)),
  output_json TEXT CHECK (json_valid(output_json)),
  error_json TEXT CHECK (json_valid(error_json)),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  started_at INTEGER,
  ended_at INTEGER,
  CHECK ((id = root_execution_run_id) = (parent_execution_run_id IS NULL)),
  CHECK ((ended_at IS NOT NULL) = (status IN ('succeeded', 'failed', 'cancelled', 'interrupted'))),
  CHECK (started_at IS NOT NULL OR status IN ('queued', 'cancelled', 'interrupted')),
  UNIQUE (workspace_id, id),
  UNIQUE (workspace_id, id, root_execution_run_id),
  FOREIGN KEY (workspace_id) REFERENCES workspaces(id) ON DELETE CASCADE,
  FOREIGN KEY (workspace_id, attempt_id) REFERENCES task_attempts(workspace_id, id),
  FOREIGN KEY (session_id) REFERENCES sessions(id),
  FOREIGN KEY (workspace_id, root_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, parent_execution_run_id, root_execution_run_id)
    REFERENCES execution_runs(workspace_id, id, root_execution_run_id)
) STRICT;
CREATE INDEX idx_execution_runs_workspace_created ON execution_runs (workspace_id, created_at DESC, id DESC);
CREATE INDEX idx_execution_runs_attempt_created
  ON execution_runs (attempt_id, created_at DESC, id DESC) WHERE attempt_id IS NOT NULL;
CREATE INDEX idx_execution_runs_session_created
  ON execution_runs (session_id, created_at DESC, id DESC) WHERE session_id IS NOT NULL;

CREATE TABLE execution_run_output_budgets (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  root_execution_run_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  repair_round_limit INTEGER NOT NULL CHECK (repair_round_limit >= 0),
  repair_rounds_used INTEGER NOT NULL DEFAULT 0 CHECK (repair_rounds_used >= 0),
  visual_request_limit INTEGER NOT NULL CHECK (visual_request_limit >= 0),
  visual_requests_used INTEGER NOT NULL DEFAULT 0 CHECK (visual_requests_used >= 0),
  visual_input_token_limit INTEGER NOT NULL CHECK (visual_input_token_limit >= 0),
  visual_input_tokens_used INTEGER NOT NULL DEFAULT 0 CHECK (visual_input_tokens_used >= 0),
  visual_output_token_limit INTEGER NOT NULL CHECK (visual_output_token_limit >= 0),
  visual_output_tokens_used INTEGER NOT NULL DEFAULT 0 CHECK (visual_output_tokens_used >= 0),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CHECK (repair_rounds_used <= repair_round_limit),
  CHECK (visual_requests_used <= visual_request_limit),
  CHECK (visual_input_tokens_used <= visual_input_token_limit),
  CHECK (visual_output_tokens_used <= visual_output_token_limit),
  UNIQUE (root_execution_run_id, workset_id, output_key),
  UNIQUE (workspace_id, root_execution_run_id, workset_id, output_key),
  FOREIGN KEY (workspace_id, root_execution_run_id) REFERENCES execution_runs(workspace_id, id),
  FOREIGN KEY (workspace_id, workset_id, output_key) REFERENCES workset_outputs(workspace_id, workset_id, output_key)
) STRICT;

-- One row for each spending; its key keeps a repeated request from spending twice.
CREATE TABLE execution_run_budget_reservations (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  root_execution_run_id TEXT NOT NULL,
  workset_id TEXT NOT NULL,
  output_key TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  operation_kind TEXT NOT NULL CHECK (
    operation_kind IN ('repair_rounds', 'visual_requests', 'visual_input_tokens', 'visual_output_tokens')
  ),
  units INTEGER NOT NULL CHECK (units > 0),
  payload_sha256 TEXT NOT NULL CHECK (length(payload_sha256) = 64),
  policy_version INTEGER NOT NULL CHECK (policy_version >= 1),
  policy_fingerprint TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  UNIQUE (root_execution_run_id, workset_id, output_key, idempotency_key),
  FOREIGN KEY (workspace_id, root_execution_run_id, workset_id, output_key)
    REFERENCES execution_run_output_budgets(workspace_id, root_execution_run_id, workset_id, output_key)
    ON DELETE CASCADE
) STRICT;

-- A repeated command gets the stored result instead of running twice.
CREATE TABLE workspace_content_commands (
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
  principal_id TEXT NOT NULL,
  command_kind TEXT NOT NULL CHECK (command_kind = 'apply'),
  idempotency_key TEXT NOT NULL,
  target_key TEXT NOT NULL, -- the workset
  payload_sha256 TEXT NOT NULL CHECK (length(payload_sha256) = 64),
  result_json TEXT NOT NULL CHECK (json_valid(result_json)),
  created_at INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, principal_id, command_kind, idempotency_key)
) STRICT;
CREATE INDEX idx_workspace_content_commands_created
  ON workspace_content_commands (workspace_id, created_at DESC, idempotency_key);
`
