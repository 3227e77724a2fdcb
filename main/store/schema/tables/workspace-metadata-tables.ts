// What a workspace defines for itself: labels, statuses, views, automations and permission rules.
export const workspaceMetadataTables4 = `
  CREATE TABLE labels (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    name TEXT NOT NULL COLLATE NOCASE,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (workspace_id, name)
  ) STRICT;
`

/**
 * The check on permission_rule_sets ties the nullable columns to the scope: 'user' has neither,
 * 'workspace' only workspace_id, 'source' both. SQLite tests uniqueness row by row, so swapping
 * rules at positions 0 and 1 must pass through a free position; the same holds for automations of
 * one event. Labels, statuses and views may share a position, and their indexes end in id to
 * settle ties. A label with a NULL parent_id skips the parent check, and deleting a label deletes
 * everything below it. Deleting a session removes its permission state but leaves automation runs
 * and events, with session_id set to NULL.
 */
export const workspaceMetadataTables5 = `
  CREATE TABLE workspace_policies (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    policy_kind TEXT NOT NULL, -- 'metadata:labels', 'metadata:statuses', 'metadata:views' or 'metadata:automations'
    revision INTEGER NOT NULL DEFAULT 1 CHECK (revision > 0),
    policy_json TEXT NOT NULL CHECK (json_valid(policy_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, policy_kind)
  ) STRICT;

  CREATE TABLE permission_rule_sets (
    id TEXT PRIMARY KEY, -- 'user', 'workspace:<workspace id>' or 'source:<workspace id>:<source slug>'
    scope_type TEXT NOT NULL CHECK (scope_type IN ('user', 'workspace', 'source')),
    workspace_id TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    source_slug TEXT,
    version TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    CHECK (
      (workspace_id IS NOT NULL) = (scope_type IN ('workspace', 'source'))
      AND (source_slug IS NOT NULL) = (scope_type = 'source')
    )
  ) STRICT;

  CREATE TABLE permission_rules (
    id TEXT PRIMARY KEY,
    rule_set_id TEXT NOT NULL REFERENCES permission_rule_sets(id) ON DELETE CASCADE,
    rule_kind TEXT NOT NULL CHECK (rule_kind IN (
      'allowed_bash_pattern', 'allowed_mcp_pattern', 'allowed_api_endpoint', 'allowed_write_path',
      'blocked_command_hint'
    )),
    position INTEGER NOT NULL CHECK (position >= 0),
    rule_json TEXT NOT NULL CHECK (json_valid(rule_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (rule_set_id, rule_kind, position)
  ) STRICT;

  CREATE TABLE session_permission_state (
    session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
    permission_mode TEXT NOT NULL,
    previous_permission_mode TEXT,
    mode_version INTEGER NOT NULL DEFAULT 0 CHECK (mode_version >= 0),
    last_changed_at INTEGER NOT NULL,
    last_changed_by TEXT NOT NULL,
    last_user_signal_consumed_version INTEGER,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE workspace_labels (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    parent_id TEXT,
    position INTEGER NOT NULL CHECK (position >= 0),
    definition_json TEXT NOT NULL CHECK (json_valid(definition_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, id),
    FOREIGN KEY (workspace_id, parent_id) REFERENCES workspace_labels(workspace_id, id) ON DELETE CASCADE
  ) STRICT;

  CREATE TABLE workspace_statuses (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    position INTEGER NOT NULL CHECK (position >= 0),
    definition_json TEXT NOT NULL CHECK (json_valid(definition_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, id)
  ) STRICT;

  CREATE TABLE workspace_views (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    position INTEGER NOT NULL CHECK (position >= 0),
    definition_json TEXT NOT NULL CHECK (json_valid(definition_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, id)
  ) STRICT;

  CREATE TABLE automations (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    event_name TEXT NOT NULL,
    position INTEGER NOT NULL CHECK (position >= 0),
    enabled INTEGER NOT NULL DEFAULT 1 CHECK (enabled IN (0, 1)),
    matcher_json TEXT NOT NULL CHECK (json_valid(matcher_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, id),
    UNIQUE (workspace_id, event_name, position)
  ) STRICT;

  -- automation_id has no foreign key here and in the retry queue: history outlives its automation.
  CREATE TABLE automation_runs (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    automation_id TEXT NOT NULL,
    succeeded INTEGER NOT NULL CHECK (succeeded IN (0, 1)),
    session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
    occurred_at INTEGER NOT NULL,
    payload_json TEXT NOT NULL CHECK (json_valid(payload_json))
  ) STRICT;

  CREATE TABLE automation_events (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    event_type TEXT NOT NULL,
    session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
    occurred_at INTEGER NOT NULL,
    duration_ms INTEGER NOT NULL DEFAULT 0 CHECK (duration_ms >= 0),
    payload_json TEXT NOT NULL CHECK (json_valid(payload_json))
  ) STRICT;

  CREATE TABLE automation_retry_queue (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    automation_id TEXT NOT NULL,
    deferred_attempt INTEGER NOT NULL DEFAULT 0 CHECK (deferred_attempt >= 0),
    next_retry_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    payload_json TEXT NOT NULL CHECK (json_valid(payload_json))
  ) STRICT;

  CREATE INDEX idx_permission_rules_set_kind ON permission_rules (rule_set_id, rule_kind, position);
  CREATE INDEX idx_workspace_labels_parent_position ON workspace_labels (workspace_id, parent_id, position, id);
  CREATE INDEX idx_workspace_statuses_position ON workspace_statuses (workspace_id, position, id);
  CREATE INDEX idx_workspace_views_position ON workspace_views (workspace_id, position, id);
  CREATE INDEX idx_automations_event_position ON automations (workspace_id, event_name, position, id);
  CREATE INDEX idx_automation_runs_matcher_time
    ON automation_runs (workspace_id, automation_id, occurred_at DESC, id DESC);
  CREATE INDEX idx_automation_events_workspace_time ON automation_events (workspace_id, occurred_at DESC, id DESC);
  CREATE INDEX idx_automation_retry_due ON automation_retry_queue (workspace_id, next_retry_at, id);
`
