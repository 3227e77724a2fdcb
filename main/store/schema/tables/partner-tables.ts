// What a workspace's partner is made of: profile, agents, apps, channels, sources, skills, knowledge and materials.
export const partnerTables6 = `
  CREATE TABLE workspace_session_profiles (
    workspace_id TEXT PRIMARY KEY REFERENCES workspaces(id) ON DELETE CASCADE,
    llm_connection_slug TEXT,
    system_prompt_append TEXT NOT NULL DEFAULT '',
    digital_human_ref_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(digital_human_ref_json)),
    digital_human_template_ref_json TEXT CHECK (json_valid(digital_human_template_ref_json)),
    digital_human_role_profile_json TEXT CHECK (json_valid(digital_human_role_profile_json)),
    digital_human_overrides_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(digital_human_overrides_json)),
    knowledge_settings_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(knowledge_settings_json)),
    agents_md_asset_id TEXT REFERENCES file_assets(id) ON DELETE SET NULL,
    app_scope_configured INTEGER NOT NULL DEFAULT 0 CHECK (app_scope_configured IN (0, 1)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE workspace_agent_bindings (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    agent_slug TEXT NOT NULL,
    position INTEGER NOT NULL CHECK (position >= 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, agent_slug)
  ) STRICT;

  CREATE TABLE workspace_session_app_bindings (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    app_id TEXT NOT NULL REFERENCES apps(id) ON DELETE CASCADE,
    position INTEGER NOT NULL CHECK (position >= 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, app_id)
  ) STRICT;

  CREATE TABLE workspace_channel_configs (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    channel_type TEXT NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 0 CHECK (enabled IN (0, 1)),
    configuration_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(configuration_json)),
    credential_asset_id TEXT REFERENCES file_assets(id) ON DELETE SET NULL, -- the secret itself stays in this file
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, channel_type)
  ) STRICT;

  CREATE TABLE workspace_sources (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    slug TEXT NOT NULL,
    name TEXT NOT NULL,
    source_type TEXT NOT NULL CHECK (source_type IN ('mcp', 'api', 'local')),
    enabled INTEGER NOT NULL DEFAULT 1 CHECK (enabled IN (0, 1)),
    status TEXT NOT NULL DEFAULT 'available' CHECK (status IN ('available', 'disabled', 'missing', 'deleted')),
    configuration_json TEXT NOT NULL CHECK (json_valid(configuration_json)),
    guide_asset_id TEXT REFERENCES file_assets(id) ON DELETE SET NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (workspace_id, slug)
  ) STRICT;

  CREATE TABLE skills (
    id TEXT PRIMARY KEY,
    slug TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    version TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('available', 'disabled', 'missing', 'deleted')),
    manifest_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(manifest_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE skill_files (
    skill_id TEXT NOT NULL REFERENCES skills(id) ON DELETE CASCADE,
    relative_path TEXT NOT NULL,
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    file_kind TEXT NOT NULL DEFAULT 'content',
    version INTEGER NOT NULL CHECK (version > 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (skill_id, relative_path)
  ) STRICT;

  CREATE TABLE workspace_skills (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    skill_id TEXT NOT NULL REFERENCES skills(id) ON DELETE CASCADE,
    position INTEGER NOT NULL CHECK (position >= 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, skill_id)
  ) STRICT;

  CREATE TABLE runnable_agents (
    id TEXT PRIMARY KEY,
    slug TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    version TEXT NOT NULL, -- as its manifest says; current_version counts what was saved here
    current_version INTEGER CHECK (current_version > 0),
    status TEXT NOT NULL CHECK (status IN ('available', 'disabled', 'missing', 'deleted')),
    manifest_json TEXT NOT NULL CHECK (json_valid(manifest_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE runnable_agent_files (
    agent_id TEXT NOT NULL REFERENCES runnable_agents(id) ON DELETE CASCADE,
    relative_path TEXT NOT NULL,
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    file_kind TEXT NOT NULL DEFAULT 'content',
    version INTEGER NOT NULL CHECK (version > 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (agent_id, relative_path)
  ) STRICT;

  -- Rows of kind 'import' are import tasks and have no file.
  CREATE TABLE workspace_knowledge_assets (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    asset_kind TEXT NOT NULL
      CHECK (asset_kind IN ('source', 'raw', 'extracted', 'wiki', 'authored', 'index', 'import')),
    title TEXT NOT NULL,
    status TEXT NOT NULL
      CHECK (status IN ('pending', 'processing', 'available', 'failed', 'missing', 'deleted')),
    file_asset_id TEXT REFERENCES file_assets(id) ON DELETE RESTRICT,
    metadata_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(metadata_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE workspace_material_assets (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    title TEXT NOT NULL,
    material_type TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('available', 'missing', 'deleted')),
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    thumbnail_asset_id TEXT REFERENCES file_assets(id) ON DELETE SET NULL,
    metadata_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(metadata_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE INDEX idx_workspace_agent_bindings_position
    ON workspace_agent_bindings (workspace_id, position, agent_slug);
  CREATE INDEX idx_workspace_session_app_bindings_position
    ON workspace_session_app_bindings (workspace_id, position, app_id);
  CREATE INDEX idx_workspace_sources_status_updated ON workspace_sources (workspace_id, status, updated_at DESC, id);
  CREATE INDEX idx_skills_status_updated ON skills (status, updated_at DESC, id);
  CREATE INDEX idx_workspace_skills_position ON workspace_skills (workspace_id, position, skill_id);
  CREATE INDEX idx_runnable_agents_status_updated ON runnable_agents (status, updated_at DESC, id);
  CREATE INDEX idx_knowledge_workspace_kind_updated
    ON workspace_knowledge_assets (workspace_id, asset_kind, status, updated_at DESC, id);
  CREATE INDEX idx_materials_workspace_updated
    ON workspace_material_assets (workspace_id, status, updated_at DESC, id);
`

/** An account has its own agents, and partners whose account isn't known yet wait for the list in which they stand. */
export const partnerTables17 = `
  ALTER TABLE workspaces ADD COLUMN account_id TEXT; -- of a partner: in whose list it stood last

  CREATE TABLE runnable_agents_v17 (
    id TEXT PRIMARY KEY,
    slug TEXT NOT NULL,
    name TEXT NOT NULL,
    version TEXT NOT NULL, -- as its manifest says; current_version counts what was saved here
    current_version INTEGER CHECK (current_version > 0),
    status TEXT NOT NULL CHECK (status IN ('available', 'disabled', 'missing', 'deleted')),
    manifest_json TEXT NOT NULL CHECK (json_valid(manifest_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    account_id TEXT, -- empty until the account is known whose partners use the agent
    UNIQUE (account_id, slug)
  ) STRICT;
  INSERT INTO runnable_agents_v17
    SELECT id, slug, name, version, current_version, status, manifest_json, created_at, updated_at, NULL
    FROM runnable_agents;

  CREATE TABLE runnable_agent_files_v17 (
    agent_id TEXT NOT NULL REFERENCES runnable_agents_v17(id) ON DELETE CASCADE,
    relative_path TEXT NOT NULL,
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    file_kind TEXT NOT NULL DEFAULT 'content',
    version INTEGER NOT NULL CHECK (version > 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (agent_id, relative_path)
  ) STRICT;
  INSERT INTO runnable_agent_files_v17 SELECT * FROM runnable_agent_files
    WHERE agent_id IN (SELECT id FROM runnable_agents_v17) AND file_asset_id IN (SELECT id FROM file_assets);

  -- The files go first: dropping a table deletes its rows, and theirs with them.
  DROP TABLE runnable_agent_files;
  DROP TABLE runnable_agents;
  ALTER TABLE runnable_agents_v17 RENAME TO runnable_agents;
  ALTER TABLE runnable_agent_files_v17 RENAME TO runnable_agent_files;
  CREATE INDEX idx_runnable_agents_account_status_updated
    ON runnable_agents (account_id, status, updated_at DESC, slug);
`

/** Whose the rows of older versions are. A rescue needs it too, as it brings such rows into new tables. */
export const accountsOfOldRows17 = `
  UPDATE workspaces SET account_id = (
    SELECT json_extract(value_json, '$') FROM app_meta WHERE key = 'business_workspace_list_owner'
  ) WHERE workspace_kind = 'business' AND status <> 'deleted' AND account_id IS NULL;
  UPDATE workspaces SET account_id = (
    SELECT account FROM (
      SELECT workspace_id, user_id AS account, created_at FROM scheduled_tasks
      UNION ALL SELECT workspace_id, published_by_principal_id, created_at FROM artifacts
      UNION ALL SELECT workspace_id, principal_id, created_at FROM workspace_content_commands
      UNION ALL SELECT workspace_id, principal_id, created_at FROM workspace_task_commands
    ) WHERE workspace_id = workspaces.id AND account NOT IN ('', 'local-user') ORDER BY created_at DESC LIMIT 1
  ) WHERE workspace_kind = 'business' AND account_id IS NULL;

  -- A new agent of the same name is another one.
  DELETE FROM workspace_agent_bindings
    WHERE agent_slug IN (SELECT slug FROM runnable_agents WHERE status = 'deleted' AND account_id IS NULL);
`
