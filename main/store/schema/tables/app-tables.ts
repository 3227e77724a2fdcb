// Key-value records, workspaces, and the automation apps installed in them.
// Everywhere in the schema a CHECK that yields NULL passes, so json_valid() also suits nullable columns.
export const appTables1 = `
  CREATE TABLE app_meta (
    key TEXT PRIMARY KEY,
    value_json TEXT NOT NULL CHECK (json_valid(value_json)),
    updated_at INTEGER NOT NULL
  ) STRICT;

  INSERT INTO app_meta (key, value_json, updated_at)
  VALUES ('schema_generation', '1', CAST(unixepoch('subsec') * 1000 AS INTEGER));

  CREATE TABLE app_settings (
    key TEXT PRIMARY KEY,
    value_json TEXT NOT NULL CHECK (json_valid(value_json)),
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE user_preferences (
    key TEXT PRIMARY KEY,
    value_json TEXT NOT NULL CHECK (json_valid(value_json)),
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE workspaces (
    id TEXT PRIMARY KEY,
    business_code TEXT UNIQUE, -- the cloud's workspace code; NULL for a local workspace
    name TEXT NOT NULL,
    slug TEXT NOT NULL UNIQUE,
    status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'archived', 'deleted')),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    last_accessed_at INTEGER,
    deleted_at INTEGER
  ) STRICT;

  CREATE TABLE workspace_settings (
    workspace_id TEXT PRIMARY KEY REFERENCES workspaces(id) ON DELETE CASCADE,
    default_model TEXT,
    thinking_level TEXT,
    default_llm_connection TEXT,
    permission_mode TEXT NOT NULL DEFAULT 'allow-all',
    file_permission_mode TEXT NOT NULL DEFAULT 'default',
    cyclable_permission_modes_json TEXT NOT NULL DEFAULT '["safe","ask","allow-all"]'
      CHECK (json_valid(cyclable_permission_modes_json)),
    working_directory TEXT,
    local_mcp_enabled INTEGER NOT NULL DEFAULT 1 CHECK (local_mcp_enabled IN (0, 1)),
    color_theme TEXT,
    trusted_directories_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(trusted_directories_json)),
    additional_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(additional_json)),
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE apps (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    version TEXT,
    source TEXT NOT NULL DEFAULT 'local',
    manifest_json TEXT CHECK (json_valid(manifest_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE app_instances (
    id TEXT PRIMARY KEY, -- '<workspace code>:<app code>'
    app_id TEXT NOT NULL REFERENCES apps(id) ON DELETE CASCADE,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    status TEXT NOT NULL DEFAULT 'available' CHECK (status IN ('available', 'disabled', 'missing')),
    source INTEGER NOT NULL DEFAULT 0, -- the cloud's origin code; 1 is the app market
    configuration_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(configuration_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (app_id, workspace_id)
  ) STRICT;

  CREATE TABLE workspace_app_bindings (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    app_id TEXT NOT NULL REFERENCES apps(id) ON DELETE CASCADE,
    enabled INTEGER NOT NULL DEFAULT 1 CHECK (enabled IN (0, 1)),
    capability_revision TEXT NOT NULL,
    configuration_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(configuration_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, app_id)
  ) STRICT;

  CREATE TABLE app_schemas (
    app_id TEXT PRIMARY KEY REFERENCES apps(id) ON DELETE CASCADE,
    version TEXT NOT NULL,
    schema_url TEXT,
    local_schema_asset_id TEXT, -- reserved, always NULL
    manifest_json TEXT CHECK (json_valid(manifest_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE app_run_params (
    app_id TEXT NOT NULL REFERENCES apps(id) ON DELETE CASCADE,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    params_json TEXT NOT NULL CHECK (json_valid(params_json)),
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (app_id, workspace_id)
  ) STRICT;

  CREATE INDEX idx_workspaces_status_updated ON workspaces (status, updated_at DESC);
  CREATE INDEX idx_app_instances_workspace_status ON app_instances (workspace_id, status);
  CREATE INDEX idx_workspace_app_bindings_enabled ON workspace_app_bindings (workspace_id, enabled);
`

/**
 * Existing workspaces become 'local', since SQLite adds a NOT NULL column only with a default; the
 * nullable columns start as NULL. The unique index on root_path looks at deleted_at, not at
 * status: while one row holds '/a' with deleted_at NULL, a second '/a' fails, and it succeeds once
 * the first has a deleted_at. Clearing deleted_at later fails if the folder has been taken
 * meanwhile. Any number of rows may have no root_path. Drafts carry no foreign key yet, because
 * sessions is created only in version 3, where appTables3 rebuilds this table and drops drafts
 * without a session.
 */
export const appTables2 = `
  ALTER TABLE workspaces ADD COLUMN workspace_kind TEXT NOT NULL DEFAULT 'local'
    CHECK (workspace_kind IN ('local', 'business'));
  ALTER TABLE workspaces ADD COLUMN root_path TEXT;
  ALTER TABLE workspaces ADD COLUMN owner_dir TEXT;
  ALTER TABLE workspaces ADD COLUMN icon_url TEXT;
  ALTER TABLE workspaces ADD COLUMN mcp_url TEXT;
  ALTER TABLE workspaces ADD COLUMN mcp_auth_type TEXT;
  ALTER TABLE workspaces ADD COLUMN remote_server_json TEXT CHECK (json_valid(remote_server_json));
  ALTER TABLE workspaces ADD COLUMN remote_debug_port INTEGER CHECK (remote_debug_port > 0);

  ALTER TABLE apps ADD COLUMN icon_url TEXT;
  ALTER TABLE app_schemas ADD COLUMN local_schema_path TEXT;

  CREATE TABLE session_drafts (
    session_id TEXT PRIMARY KEY,
    text TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  -- No two live workspaces share a folder; a deleted one frees it.
  CREATE UNIQUE INDEX idx_workspaces_active_root_path ON workspaces (root_path)
    WHERE root_path IS NOT NULL AND deleted_at IS NULL;
  CREATE INDEX idx_workspaces_kind_status_updated ON workspaces (workspace_kind, status, updated_at DESC);
  CREATE INDEX idx_workspaces_remote_debug_port ON workspaces (remote_debug_port)
    WHERE remote_debug_port IS NOT NULL;
`

// Ties drafts to their sessions. Runs after sessionTables3, which creates sessions.
export const appTables3 = `
  CREATE TABLE session_drafts_v3 (
    session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
    text TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  INSERT INTO session_drafts_v3 (session_id, text, updated_at)
  SELECT session_id, text, updated_at FROM session_drafts
  WHERE session_id IN (SELECT id FROM sessions);

  DROP TABLE session_drafts;
  ALTER TABLE session_drafts_v3 RENAME TO session_drafts;
`
