// Digital humans of a workspace, the policies they follow, and the roles and teams they form in sessions.
export const digitalHumanTables3 = `
  CREATE TABLE digital_humans (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'active'
      CHECK (status IN ('active', 'paused', 'archived', 'disabled', 'deleted')),
    template_id TEXT,
    template_version TEXT,
    role_id TEXT,
    runtime_policy_ref TEXT, -- policy_ref of its rows in digital_human_policies
    python_environment_ref TEXT,
    memory_refs_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(memory_refs_json)),
    runtime_revision TEXT NOT NULL DEFAULT '1',
    metadata_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(metadata_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    deleted_at INTEGER
  ) STRICT;

  -- Rows are only added: the highest revision of a policy_ref is in force.
  CREATE TABLE digital_human_policies (
    id TEXT PRIMARY KEY,
    digital_human_id TEXT NOT NULL REFERENCES digital_humans(id) ON DELETE CASCADE,
    policy_ref TEXT NOT NULL,
    policy_revision INTEGER NOT NULL CHECK (policy_revision > 0),
    prompt_system_asset_id TEXT, -- always NULL, superseded by system_prompt_asset_id
    prompt_role_asset_id TEXT, -- always NULL, superseded by role_prompt_asset_id
    system_prompt_ref TEXT,
    system_prompt_hash TEXT,
    system_prompt_chars INTEGER CHECK (system_prompt_chars >= 0),
    role_prompt_ref TEXT,
    role_prompt_hash TEXT,
    role_prompt_chars INTEGER CHECK (role_prompt_chars >= 0),
    tool_scope_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(tool_scope_json)),
    policy_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(policy_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (policy_ref, policy_revision)
  ) STRICT;

  CREATE TABLE role_instances (
    id TEXT PRIMARY KEY,
    digital_human_id TEXT NOT NULL REFERENCES digital_humans(id) ON DELETE CASCADE,
    session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    team_instance_id TEXT REFERENCES team_instances(id) ON DELETE SET NULL,
    role_key TEXT NOT NULL,
    name TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'active',
    configuration_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(configuration_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (session_id, role_key)
  ) STRICT;

  CREATE TABLE team_instances (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    lead_session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'active',
    configuration_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(configuration_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE team_members (
    team_id TEXT NOT NULL REFERENCES team_instances(id) ON DELETE CASCADE,
    role_instance_id TEXT NOT NULL REFERENCES role_instances(id) ON DELETE CASCADE,
    position INTEGER NOT NULL DEFAULT 0,
    configuration_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(configuration_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (team_id, role_instance_id)
  ) STRICT;

  -- What the context of a role's turn was assembled from.
  CREATE TABLE prompt_snapshots (
    id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    digital_human_id TEXT REFERENCES digital_humans(id) ON DELETE SET NULL,
    role_instance_id TEXT REFERENCES role_instances(id) ON DELETE SET NULL,
    workspace_revision TEXT,
    policy_revision INTEGER,
    tool_revision TEXT,
    tool_snapshot_id TEXT REFERENCES session_tool_snapshots(id) ON DELETE SET NULL,
    context_hash TEXT NOT NULL,
    file_refs_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(file_refs_json)),
    entity_refs_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(entity_refs_json)),
    snapshot_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(snapshot_json)),
    created_at INTEGER NOT NULL
  ) STRICT;

  CREATE INDEX idx_digital_humans_workspace_updated ON digital_humans (workspace_id, updated_at DESC);
  CREATE INDEX idx_digital_human_policies_current ON digital_human_policies (policy_ref, policy_revision DESC);
  CREATE INDEX idx_role_instances_session ON role_instances (session_id, updated_at DESC);
  CREATE INDEX idx_team_instances_lead_session ON team_instances (lead_session_id, updated_at DESC);
  CREATE INDEX idx_prompt_snapshots_session_created ON prompt_snapshots (session_id, created_at DESC);
`

/**
 * Policies that exist already get NULL in both new columns. RESTRICT stops a file_assets row from
 * being deleted while a policy or prompt row names it; deleting the digital human cascades to
 * those rows and so releases the files, but does not delete them. The primary key allows one
 * 'system' and one 'role' row for each digital human, so a changed prompt has to update its row,
 * unlike digital_human_policies, where revisions pile up. The index lets SQLite find the prompt
 * rows that name a file without reading the whole table when that file is deleted.
 */
export const digitalHumanTables6 = `
  ALTER TABLE digital_human_policies ADD COLUMN system_prompt_asset_id TEXT
    REFERENCES file_assets(id) ON DELETE RESTRICT;
  ALTER TABLE digital_human_policies ADD COLUMN role_prompt_asset_id TEXT
    REFERENCES file_assets(id) ON DELETE RESTRICT;

  CREATE TABLE digital_human_prompt_assets (
    digital_human_id TEXT NOT NULL REFERENCES digital_humans(id) ON DELETE CASCADE,
    prompt_kind TEXT NOT NULL CHECK (prompt_kind IN ('system', 'role')),
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    version INTEGER NOT NULL CHECK (version > 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (digital_human_id, prompt_kind)
  ) STRICT;

  CREATE INDEX idx_prompt_assets_file ON digital_human_prompt_assets (file_asset_id);
`
