// Managed files, their links to sessions and messages, and the queue of domain events.
export const fileTables3 = `
  CREATE TABLE file_assets (
    id TEXT PRIMARY KEY,
    storage_area TEXT NOT NULL,
    relative_path TEXT NOT NULL, -- inside the area's folder, with forward slashes
    mime_type TEXT,
    size INTEGER CHECK (size >= 0), -- like sha256, NULL until the content is complete
    sha256 TEXT,
    status TEXT NOT NULL
      CHECK (status IN ('staged', 'pending', 'available', 'failed', 'missing', 'deleted', 'external')),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (storage_area, relative_path)
  ) STRICT;

  CREATE TABLE message_file_refs (
    session_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    relation TEXT NOT NULL DEFAULT 'attachment',
    position INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (session_id, message_id, file_asset_id, relation),
    FOREIGN KEY (session_id, message_id) REFERENCES session_messages(session_id, id) ON DELETE CASCADE
  ) STRICT;
`

/**
 * An event waits here until it is delivered. A new row starts as pending with 0 attempts, and
 * aggregate_id has no foreign key, so the event stays when the thing it tells about is deleted. No
 * CHECK ties delivered_at to delivery_status, so whoever writes one must write the other. The
 * index serves a search for one status with available_at up to now, the earliest due first, with
 * created_at and then id settling ties.
 */
export const fileTables4 = `
  CREATE TABLE outbox_events (
    id TEXT PRIMARY KEY,
    event_type TEXT NOT NULL,
    aggregate_type TEXT NOT NULL,
    aggregate_id TEXT NOT NULL,
    payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
    delivery_status TEXT NOT NULL DEFAULT 'pending' CHECK (delivery_status IN ('pending', 'delivered', 'failed')),
    attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
    available_at INTEGER NOT NULL, -- not before this time is the next delivery tried
    created_at INTEGER NOT NULL,
    delivered_at INTEGER,
    last_error TEXT
  ) STRICT;

  CREATE INDEX idx_outbox_delivery_created ON outbox_events (delivery_status, available_at, created_at, id);
`

/**
 * The kind is part of the key, so one file can be both attachment and download of a session, but a
 * second attachment row for it fails. Deleting the session removes these links and leaves the
 * file_assets rows, while a file still linked here can't be deleted.
 */
export const fileTables6 = `
  CREATE TABLE session_content_assets (
    session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
    file_asset_id TEXT NOT NULL REFERENCES file_assets(id) ON DELETE RESTRICT,
    content_kind TEXT NOT NULL CHECK (content_kind IN ('attachment', 'download', 'large_response')),
    position INTEGER NOT NULL DEFAULT 0 CHECK (position >= 0),
    created_at INTEGER NOT NULL,
    PRIMARY KEY (session_id, file_asset_id, content_kind)
  ) STRICT;

  CREATE INDEX idx_session_content_kind_created
    ON session_content_assets (session_id, content_kind, created_at, file_asset_id);
`
