// Agent sessions, their messages with the full-text index, forks, and the tool scopes they were given.
export const sessionTables3 = `
  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    digital_human_id TEXT REFERENCES digital_humans(id) ON DELETE SET NULL,
    sdk_session_id TEXT,
    name TEXT,
    session_status TEXT, -- id of a row in workspace_statuses
    is_flagged INTEGER NOT NULL DEFAULT 0 CHECK (is_flagged IN (0, 1)),
    permission_mode TEXT,
    previous_permission_mode TEXT,
    last_read_message_id TEXT,
    has_unread INTEGER NOT NULL DEFAULT 0 CHECK (has_unread IN (0, 1)),
    working_directory TEXT,
    sdk_cwd TEXT, -- where the agent's own session was started; resuming needs the same folder
    model TEXT,
    llm_connection TEXT,
    connection_locked INTEGER NOT NULL DEFAULT 0 CHECK (connection_locked IN (0, 1)),
    thinking_level TEXT,
    business_workspace_code TEXT,
    agent_id TEXT,
    app_toolset_revision TEXT,
    app_toolset_stale INTEGER NOT NULL DEFAULT 0 CHECK (app_toolset_stale IN (0, 1)),
    app_toolset_stale_reason TEXT,
    app_toolset_stale_at INTEGER,
    source TEXT,
    hidden INTEGER NOT NULL DEFAULT 0 CHECK (hidden IN (0, 1)),
    is_archived INTEGER NOT NULL DEFAULT 0 CHECK (is_archived IN (0, 1)),
    archived_at INTEGER,
    labels_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(labels_json)),
    enabled_source_slugs_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(enabled_source_slugs_json)),
    token_usage_json TEXT NOT NULL CHECK (json_valid(token_usage_json)),
    additional_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(additional_json)),
    message_count INTEGER NOT NULL DEFAULT 0 CHECK (message_count >= 0),
    last_message_role TEXT,
    preview TEXT,
    last_final_message_id TEXT,
    created_at INTEGER NOT NULL,
    last_used_at INTEGER NOT NULL,
    last_message_at INTEGER,
    runtime_status TEXT, -- of the digital human's binding; NULL reads as 'active'
    deleted_at INTEGER
  ) STRICT;

  CREATE TABLE session_messages (
    id TEXT NOT NULL,
    session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    sequence INTEGER NOT NULL CHECK (sequence >= 0),
    role TEXT NOT NULL,
    message_type TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'complete',
    is_intermediate INTEGER NOT NULL DEFAULT 0 CHECK (is_intermediate IN (0, 1)),
    provider_message_id TEXT,
    created_at INTEGER NOT NULL,
    completed_at INTEGER,
    search_text TEXT NOT NULL DEFAULT '',
    payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
    PRIMARY KEY (session_id, id),
    UNIQUE (session_id, sequence)
  ) STRICT;

  CREATE VIRTUAL TABLE session_messages_fts USING fts5 (
    session_id UNINDEXED,
    message_id UNINDEXED,
    content,
    tokenize = 'unicode61'
  );

  -- An entry has the row id of its message: finding it by its unindexed columns would read the whole index.
  CREATE TRIGGER session_messages_fts_insert AFTER INSERT ON session_messages BEGIN
    INSERT INTO session_messages_fts (rowid, session_id, message_id, content)
    VALUES (new.rowid, new.session_id, new.id, new.search_text);
  END;

  CREATE TRIGGER session_messages_fts_update AFTER UPDATE OF search_text ON session_messages BEGIN
    DELETE FROM session_messages_fts WHERE rowid = old.rowid;
    INSERT INTO session_messages_fts (rowid, session_id, message_id, content)
    VALUES (new.rowid, new.session_id, new.id, new.search_text);
  END;

  CREATE TRIGGER session_messages_fts_delete AFTER DELETE ON session_messages BEGIN
    DELETE FROM session_messages_fts WHERE rowid = old.rowid;
  END;

  CREATE TABLE session_branches (
    child_session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
    parent_session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE RESTRICT,
    parent_message_id TEXT NOT NULL,
    provider_anchor TEXT,
    parent_sdk_session_id TEXT,
    parent_sdk_cwd TEXT,
    created_at INTEGER NOT NULL,
    FOREIGN KEY (parent_session_id, parent_message_id) REFERENCES session_messages(session_id, id) ON DELETE RESTRICT
  ) STRICT;

  CREATE TABLE message_provider_anchors (
    session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    message_id TEXT NOT NULL,
    provider_kind TEXT NOT NULL,
    anchor_id TEXT NOT NULL,
    sdk_session_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (session_id, message_id, provider_kind),
    FOREIGN KEY (session_id, message_id) REFERENCES session_messages(session_id, id) ON DELETE CASCADE
  ) STRICT;

  -- The row with stale = 0 is the session's current scope.
  CREATE TABLE session_tool_snapshots (
    id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    revision TEXT NOT NULL,
    workspace_revision TEXT NOT NULL DEFAULT '',
    policy_revision INTEGER NOT NULL DEFAULT 0 CHECK (policy_revision >= 0),
    app_scope_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(app_scope_json)),
    agent_scope_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(agent_scope_json)),
    source_scope_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(source_scope_json)),
    skill_scope_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(skill_scope_json)),
    permission_scope_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(permission_scope_json)),
    stale INTEGER NOT NULL DEFAULT 0 CHECK (stale IN (0, 1)),
    stale_reason TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (session_id, revision)
  ) STRICT;

  CREATE INDEX idx_sessions_workspace_last_used ON sessions (workspace_id, last_used_at DESC, id DESC)
    WHERE deleted_at IS NULL;
  CREATE INDEX idx_sessions_workspace_last_message ON sessions (workspace_id, last_message_at DESC, id DESC)
    WHERE deleted_at IS NULL;
  CREATE INDEX idx_session_messages_session_sequence ON session_messages (session_id, sequence);
  CREATE INDEX idx_session_messages_session_created ON session_messages (session_id, created_at, id);
  CREATE INDEX idx_session_tool_snapshots_stale ON session_tool_snapshots (session_id, stale, updated_at DESC);
`

/**
 * Existing rows get NULL in both columns, since ADD COLUMN without a default fills nothing in. The
 * message id has no foreign key, so deleting that message neither fails nor clears the column, and
 * a reader has to cope with an id that finds no row. Message ids are unique only within a session:
 * two sessions may both have a message 'm', so a lookup needs this row's id as session_id too. No
 * constraint ties the two columns together either, so code that sets one must set the other
 * itself. The statements need the sessions table to exist and fail if run a second time.
 */
export const sessionTables7 = `
  ALTER TABLE sessions ADD COLUMN memory_distilled_message_id TEXT;
  ALTER TABLE sessions ADD COLUMN memory_distilled_at INTEGER;
`

/**
 * SQLite adds a NOT NULL column to a table with rows only if it has a default that is not NULL.
 * That default is 1, so every session already stored, live or deleted, starts out marked. The flag
 * matters to the index only once deleted_at is set: a live session with 1 has no entry, setting
 * deleted_at adds one, and setting has_leftovers to 0 takes it out again. The index therefore
 * stays as small as the work still to do. A query has to state both conditions for SQLite to use
 * it, and then reads the ids in order.
 */
export const sessionTables16 = `
  -- Of a deleted session: its files and transcripts may still be there.
  ALTER TABLE sessions ADD COLUMN has_leftovers INTEGER NOT NULL DEFAULT 1 CHECK (has_leftovers IN (0, 1));
  CREATE INDEX idx_sessions_leftovers ON sessions (id) WHERE deleted_at IS NOT NULL AND has_leftovers = 1;
`
