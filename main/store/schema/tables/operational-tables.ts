/** The one note file of a session. */
export const operationalTables7 = `
  CREATE TABLE session_notes (
    session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE INDEX idx_session_notes_file ON session_notes (file_asset_id);
`

/** The knowledge library that people write themselves. */
export const operationalTables8 = `
  CREATE TABLE workspace_knowledge_folders (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    parent_id TEXT REFERENCES workspace_knowledge_folders(id) ON DELETE RESTRICT,
    position REAL NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE workspace_knowledge_documents (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    title TEXT NOT NULL,
    folder_id TEXT REFERENCES workspace_knowledge_folders(id) ON DELETE RESTRICT,
    position REAL NOT NULL DEFAULT 0,
    status TEXT NOT NULL CHECK (status IN ('draft', 'dirty', 'synced')),
    labels_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(labels_json)),
    tags_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(tags_json)),
    keywords_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(keywords_json)),
    permission_tags_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(permission_tags_json)),
    published_source_id TEXT,
    published_page_id TEXT,
    published_wiki_path TEXT,
    content_hash TEXT,
    last_synced_at INTEGER,
    content_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE INDEX idx_knowledge_folders_workspace_parent_position
    ON workspace_knowledge_folders (workspace_id, parent_id, position, id);
  CREATE INDEX idx_knowledge_documents_workspace_folder_position
    ON workspace_knowledge_documents (workspace_id, folder_id, position, id);
  CREATE INDEX idx_knowledge_documents_asset ON workspace_knowledge_documents (content_asset_id);
`

/**
 * Both arguments go into the SQL as they are, so targetTypes must be a list of quoted words such
 * as 'app', 'prompt'. Versions 9 and 13 share these columns, and the step to 13 copies rows with
 * SELECT *, which matches columns by position. A column added here would also be in the new table
 * but not in a table created earlier, and that copy would fail. The JSON columns may stay NULL, as
 * a CHECK that yields NULL passes. Nothing checks that target_id exists, whereas app_id is cleared
 * when its app is deleted.
 */
const createScheduledTasks = (table: string, targetTypes: string) => `
  CREATE TABLE ${table} (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL DEFAULT '',
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    app_id TEXT REFERENCES apps(id) ON DELETE SET NULL,
    target_type TEXT NOT NULL CHECK (target_type IN (${targetTypes})),
    target_id TEXT NOT NULL,
    target_name TEXT NOT NULL,
    task_name TEXT,
    cron_expr TEXT NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 1 CHECK (enabled IN (0, 1)),
    queue_enabled INTEGER NOT NULL DEFAULT 0 CHECK (queue_enabled IN (0, 1)),
    params_json TEXT CHECK (json_valid(params_json)),
    target_meta_json TEXT CHECK (json_valid(target_meta_json)),
    session_mode TEXT,
    last_session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
    last_run_id TEXT,
    next_run_at INTEGER,
    last_run_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    FOREIGN KEY (workspace_id, last_run_id) REFERENCES execution_runs(workspace_id, id) ON DELETE SET NULL
  ) STRICT;
`

/**
 * These stay apart from the table because an index name can exist only once in a database. While
 * version 13 builds its new table, the old one still holds both names; dropping it frees them, and
 * only after the rename does scheduled_tasks mean the new table. The first index finds enabled
 * tasks by due time: a search for next_run_at up to now passes over rows where it is NULL. The
 * second lists a workspace's tasks newest first, with id settling equal times.
 */
const scheduledTaskIndexes = `
  CREATE INDEX idx_scheduled_tasks_enabled_next ON scheduled_tasks (enabled, next_run_at, id);
  CREATE INDEX idx_scheduled_tasks_workspace_created ON scheduled_tasks (workspace_id, created_at DESC, id DESC);
`

/**
 * The inner quotes belong to the SQL, so the CHECK reads target_type IN ('app', 'agent') and a
 * task for a prompt is refused until version 13 has run. The table has to come before its indexes
 * in the joined text, since CREATE INDEX needs an existing table. Tasks saved here with the target
 * 'agent' don't outlast that later step, which copies rows of type 'app' alone.
 */
export const operationalTables9 = createScheduledTasks('scheduled_tasks', `'app', 'agent'`) + scheduledTaskIndexes

/** One line for each app run, for the run log page. */
export const operationalTables10 = `
  CREATE TABLE run_logs (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL DEFAULT '',
    app_name TEXT NOT NULL,
    -- 0 waiting, 1 running, 2 success, 3 failed, 4 cancelled, 5 stopping
    status INTEGER NOT NULL DEFAULT 0 CHECK (status BETWEEN 0 AND 5),
    trigger_type TEXT NOT NULL DEFAULT 'manual' CHECK (trigger_type IN ('manual', 'agent', 'scheduled')),
    log_path TEXT NOT NULL DEFAULT '',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  CREATE INDEX idx_run_logs_created ON run_logs (created_at DESC, id DESC);
  CREATE INDEX idx_run_logs_trigger_status_created ON run_logs (trigger_type, status, created_at DESC, id DESC);
`

/** The schedule shows how its last run has ended. */
export const operationalTables15 = `
  ALTER TABLE run_logs ADD COLUMN warnings_json TEXT NOT NULL DEFAULT '[]';
  ALTER TABLE run_logs ADD COLUMN scheduled_task_id TEXT;
  CREATE INDEX idx_run_logs_scheduled_task ON run_logs (scheduled_task_id, created_at)
    WHERE scheduled_task_id IS NOT NULL;
`

/** Prompts take the place of agents as targets. SQLite changes a CHECK only by building the table anew. */
export const operationalTables13 = `
  ${createScheduledTasks('scheduled_tasks_v13', `'app', 'prompt'`)}
  INSERT INTO scheduled_tasks_v13 SELECT * FROM scheduled_tasks WHERE target_type = 'app';
  DROP TABLE scheduled_tasks;
  ALTER TABLE scheduled_tasks_v13 RENAME TO scheduled_tasks;
  ${scheduledTaskIndexes}
`
