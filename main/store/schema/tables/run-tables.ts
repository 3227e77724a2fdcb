/** Runs of workflows and agents, what partners remember, and the audit trail. */
export const runTables9 = `
  CREATE TABLE workflow_runs (
    id TEXT PRIMARY KEY,
    execution_run_id TEXT NOT NULL UNIQUE,
    workspace_id TEXT NOT NULL,
    session_id TEXT,
    task_id TEXT,
    agent_id TEXT NOT NULL,
    conversation_task_id TEXT NOT NULL,
    idempotency_key TEXT,
    goal TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'cancelled')),
    definition_json TEXT NOT NULL CHECK (json_valid(definition_json)),
    current_step_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    completed_at INTEGER,
    FOREIGN KEY (workspace_id, execution_run_id) REFERENCES execution_runs(workspace_id, id) ON DELETE CASCADE,
    FOREIGN KEY (workspace_id) REFERENCES workspaces(id) ON DELETE CASCADE,
    FOREIGN KEY (session_id) REFERENCES sessions(id) ON DELETE SET NULL,
    FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE SET NULL
  ) STRICT;

  CREATE TABLE workflow_run_steps (
    run_id TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
    step_id TEXT NOT NULL,
    definition_id TEXT NOT NULL,
    step_type TEXT NOT NULL CHECK (step_type IN ('app_run', 'for_each_app_run', 'ai_transform')),
    label TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('pending', 'queued', 'running', 'completed', 'failed', 'skipped')),
    position INTEGER NOT NULL CHECK (position >= 0),
    app_id TEXT REFERENCES apps(id) ON DELETE SET NULL,
    app_name TEXT,
    app_description TEXT,
    app_run_ref TEXT,
    execution_run_id TEXT REFERENCES execution_runs(id) ON DELETE SET NULL,
    inputs_json TEXT CHECK (json_valid(inputs_json)),
    outputs_json TEXT CHECK (json_valid(outputs_json)),
    receipt_json TEXT CHECK (json_valid(receipt_json)),
    error TEXT,
    started_at INTEGER,
    completed_at INTEGER,
    duration_ms INTEGER CHECK (duration_ms >= 0),
    PRIMARY KEY (run_id, step_id),
    UNIQUE (run_id, position)
  ) STRICT;

  CREATE TABLE agent_runs (
    id TEXT PRIMARY KEY,
    execution_run_id TEXT NOT NULL UNIQUE,
    workspace_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    task_id TEXT,
    agent_id TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('queued', 'running', 'submitted', 'completed', 'failed', 'cancelled')),
    input_json TEXT NOT NULL CHECK (json_valid(input_json)),
    output_json TEXT CHECK (json_valid(output_json)),
    error TEXT,
    message_id TEXT,
    turn_id TEXT,
    submitted_message_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    completed_at INTEGER,
    FOREIGN KEY (workspace_id, execution_run_id) REFERENCES execution_runs(workspace_id, id) ON DELETE CASCADE,
    FOREIGN KEY (session_id) REFERENCES sessions(id) ON DELETE CASCADE,
    FOREIGN KEY (workspace_id, task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE SET NULL
  ) STRICT;

  CREATE TABLE memories (
    id TEXT PRIMARY KEY,
    owner_kind TEXT NOT NULL CHECK (owner_kind IN ('workspace', 'digital_human')),
    workspace_id TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    digital_human_id TEXT REFERENCES digital_humans(id) ON DELETE CASCADE,
    role_instance_id TEXT REFERENCES role_instances(id) ON DELETE SET NULL,
    source_session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
    source_task_id TEXT,
    kind TEXT NOT NULL,
    content TEXT NOT NULL,
    sensitivity TEXT NOT NULL CHECK (sensitivity IN ('normal', 'sensitive')),
    retention TEXT NOT NULL CHECK (retention IN ('long_term', 'session')),
    confidence REAL NOT NULL CHECK (confidence BETWEEN 0 AND 1),
    source_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(source_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    CHECK (
      (owner_kind = 'workspace' AND workspace_id IS NOT NULL AND digital_human_id IS NULL)
      OR (owner_kind = 'digital_human' AND digital_human_id IS NOT NULL)
    ),
    FOREIGN KEY (workspace_id, source_task_id) REFERENCES workspace_tasks(workspace_id, id) ON DELETE SET NULL
  ) STRICT;

  CREATE TABLE memory_relations (
    memory_id TEXT NOT NULL REFERENCES memories(id) ON DELETE CASCADE,
    related_memory_id TEXT NOT NULL REFERENCES memories(id) ON DELETE CASCADE,
    relation TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (memory_id, related_memory_id, relation)
  ) STRICT;

  CREATE TABLE task_labels (
    task_id TEXT NOT NULL REFERENCES workspace_tasks(id) ON DELETE CASCADE,
    label_id TEXT NOT NULL REFERENCES labels(id) ON DELETE CASCADE,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (task_id, label_id)
  ) STRICT;

  -- A row outlives what it tells about: the links are cleared, aggregate_id stays. A link that is set agrees with it.
  CREATE TABLE audit_events (
    id TEXT PRIMARY KEY,
    event_type TEXT NOT NULL,
    aggregate_type TEXT NOT NULL,
    aggregate_id TEXT NOT NULL,
    workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL,
    session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
    workset_id TEXT REFERENCES workspace_worksets(id) ON DELETE SET NULL,
    revision_id TEXT REFERENCES workset_revisions(id) ON DELETE SET NULL,
    workspace_task_id TEXT REFERENCES workspace_tasks(id) ON DELETE SET NULL,
    attempt_id TEXT REFERENCES task_attempts(id) ON DELETE SET NULL,
    execution_run_id TEXT REFERENCES execution_runs(id) ON DELETE SET NULL,
    artifact_id TEXT REFERENCES artifacts(id) ON DELETE SET NULL,
    digital_human_id TEXT REFERENCES digital_humans(id) ON DELETE SET NULL,
    role_instance_id TEXT REFERENCES role_instances(id) ON DELETE SET NULL,
    memory_id TEXT,
    status TEXT,
    details_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(details_json)),
    occurred_at INTEGER NOT NULL,
    CHECK (aggregate_type <> 'workset' OR workset_id = aggregate_id),
    CHECK (aggregate_type <> 'workset_revision' OR revision_id = aggregate_id),
    CHECK (aggregate_type <> 'workspace_task' OR workspace_task_id = aggregate_id),
    CHECK (aggregate_type <> 'task_attempt' OR attempt_id = aggregate_id),
    CHECK (aggregate_type <> 'execution_run' OR execution_run_id = aggregate_id),
    CHECK (aggregate_type <> 'artifact' OR artifact_id = aggregate_id)
  ) STRICT;

  CREATE UNIQUE INDEX idx_workflow_runs_idempotency ON workflow_runs (idempotency_key)
    WHERE idempotency_key IS NOT NULL;
  CREATE INDEX idx_workflow_runs_session_updated ON workflow_runs (session_id, updated_at DESC, id DESC);
  CREATE INDEX idx_agent_runs_session_updated ON agent_runs (session_id, updated_at DESC, id DESC);
  CREATE INDEX idx_task_labels_label ON task_labels (label_id, task_id);
  CREATE INDEX idx_audit_events_aggregate_time
    ON audit_events (aggregate_type, aggregate_id, occurred_at DESC, id DESC);
`
