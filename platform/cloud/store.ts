/*
 * Opens the cloud's SQLite database in a folder, brings its tables up to date and counts downloads
 * in one of them. openStore has to come first, since Downloads works on the store it returns and
 * needs the tables that the steps create.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

export type Store = Database.Database

/** Each step brings the database one version further. */
const STEPS = [
  `
  CREATE TABLE accounts (
    id INTEGER PRIMARY KEY,
    phone TEXT UNIQUE,
    email TEXT UNIQUE COLLATE NOCASE,
    nickname TEXT NOT NULL,
    password TEXT,
    client_id TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE logins (
    token_hash TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    expires_at INTEGER NOT NULL
  );
  CREATE TABLE partners (
    wkp_code TEXT PRIMARY KEY,
    code TEXT NOT NULL UNIQUE,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    name TEXT NOT NULL,
    icon TEXT NOT NULL,
    remark TEXT NOT NULL,
    owner_dir TEXT NOT NULL,
    -- JSON of the role's origin; a workspace whose instance was never made has none.
    instance TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX partners_of_account ON partners (account_id, created_at);
  CREATE TABLE apps (
    code TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    info TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE acquired_apps (
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    app_code TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, app_code)
  );
  CREATE TABLE bindings (
    wkp_code TEXT NOT NULL REFERENCES partners ON DELETE CASCADE,
    app_code TEXT NOT NULL,
    PRIMARY KEY (wkp_code, app_code)
  );
  CREATE TABLE templates (
    id TEXT NOT NULL,
    version TEXT NOT NULL,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    listing TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (id, version)
  );
  CREATE TABLE downloads (
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    count INTEGER NOT NULL,
    PRIMARY KEY (kind, id)
  );
  CREATE TABLE files (
    name TEXT PRIMARY KEY,
    content_type TEXT NOT NULL
  );
  `,
  'ALTER TABLE accounts ADD COLUMN login_period INTEGER NOT NULL DEFAULT 0',
]

export function openStore(folder: string): Store {
  // The mode holds only for folders created here; one that exists already keeps its rights.
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const store = new Database(join(folder, 'cloud.db'))
  store.pragma('journal_mode = WAL')
  // SQLite ignores this setting inside a transaction, so it stands before the one below. Without
  // it ON DELETE CASCADE would depend on the library's default.
  store.pragma('foreign_keys = ON')
  // The number of steps already applied: a new file says 0 and gets both, one at 1 gets only the
  // added column. New steps therefore go at the end, and old ones keep their place.
  const version = Number(store.pragma('user_version', { simple: true }))
  // Steps and version number are committed together; if a step fails, neither stays.
  store.transaction(() => {
    for (const step of STEPS.slice(version)) store.exec(step)
    // A file with a higher version than there are steps runs none of them and keeps its number.
    store.pragma(`user_version = ${Math.max(version, STEPS.length)}`)
  })()
  return store
}

/** How often something of a market was taken. */
export class Downloads {
  constructor(private readonly store: Store) {}

  add(kind: 'app' | 'template' | 'skill', id: string | number): void {
    // The first take inserts 1; a later one meets the primary key of kind and id and adds 1.
    const sql = 'INSERT INTO downloads VALUES (?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1'
    this.store.prepare(sql).run(kind, String(id))
  }

  count(kind: 'app' | 'template' | 'skill', id: string | number): number {
    const sql = 'SELECT count FROM downloads WHERE kind = ? AND id = ?'
    // What was never taken has no row and counts as 0.
    return this.store.prepare<unknown[], { count: number }>(sql).get(kind, String(id))?.count ?? 0
  }
}
