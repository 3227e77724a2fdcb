import { mkdirSync } from 'node:fs'
import { dirname, isAbsolute, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { DAMAGED, isDamage, markAsDamaged } from './damage'
import { CLEAN_FORMAT_APPLICATION_ID, replaceUnmarkedDatabase } from './database-file'
import { explainFullDisk } from './full-disk'
import { CORE_SCHEMA_TABLES } from './schema/core-tables'
import { LATEST_SCHEMA_VERSION, runSchemaMigrations } from './schema/migrations'

export type Connection = Database.Database

export interface IntegrityResult {
  ok: boolean
  messages: string[]
}

const BUSY_TIMEOUT_MS = 5000

/** So much is read or copied in a moment. A larger file isn't checked at each start; its daily copy is. */
export const SMALL_DATABASE_BYTES = 16 * 1024 * 1024

/** Owns the one connection to the application's database and lends it to operations, which run synchronously. */
export class DatabaseRuntime {
  readonly latestSchemaVersion = LATEST_SCHEMA_VERSION
  private closed = false
  /** A call inside an open transaction becomes a savepoint of it. */
  private readonly inTransaction: Database.Transaction<(operation: (connection: Connection) => unknown) => unknown>

  private constructor(
    readonly filePath: string,
    private readonly connection: Connection,
  ) {
    this.inTransaction = connection.transaction(operation => operation(connection))
  }

  /** Opens the database at an absolute path, or ":memory:", and brings it to the current schema. */
  static open(filePath: string): DatabaseRuntime {
    const path = normalizeDatabasePath(filePath)
    const isFile = path !== ':memory:'
    if (isFile) {
      mkdirSync(dirname(path), { recursive: true })
      replaceUnmarkedDatabase(path)
    }
    const connection = new Database(path, { timeout: BUSY_TIMEOUT_MS })
    try {
      if (isFile) connection.pragma('journal_mode = WAL')
      connection.pragma('foreign_keys = ON')
      connection.pragma(`busy_timeout = ${BUSY_TIMEOUT_MS}`)
      connection.pragma('synchronous = NORMAL')
      runSchemaMigrations(connection)
      const integrity = checkIntegrity(connection, { skipsLargeFile: true })
      if (!integrity.ok) throw new Error(`SQLite integrity check failed: ${integrity.messages.join('; ')}`)
      stampApplicationId(connection)
    } catch (error) {
      connection.close()
      throw error
    }
    return new DatabaseRuntime(path, connection)
  }

  get isOpen(): boolean {
    return !this.closed && this.connection.open
  }

  get schemaVersion(): number {
    return this.openConnection().pragma('user_version', { simple: true }) as number
  }

  /** Runs the operation without a transaction: each statement commits on its own. */
  read<T>(operation: (connection: Connection) => T): T {
    const connection = this.openConnection()
    return this.withPlainFailure(() => operation(connection))
  }

  /** Several reads see one consistent state. */
  readTransaction<T>(operation: (connection: Connection) => T): T {
    this.openConnection()
    return this.withPlainFailure(() => this.inTransaction.deferred(operation) as T)
  }

  /** Commits when the operation returns; undoes all its writes and rethrows when it throws. */
  transaction<T>(operation: (connection: Connection) => T): T {
    this.openConnection()
    return this.withPlainFailure(() => this.inTransaction.immediate(operation) as T)
  }

  checkIntegrity(): IntegrityResult {
    return checkIntegrity(this.openConnection())
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    this.connection.close()
  }

  private openConnection(): Connection {
    if (!this.isOpen) throw new Error('SQLite database is closed')
    return this.connection
  }

  private withPlainFailure<T>(work: () => T): T {
    try {
      return work()
    } catch (error) {
      if (!isDamage(error)) throw explainFullDisk(error)
      markAsDamaged(this.filePath, String(error))
      throw new Error(DAMAGED, { cause: error })
    }
  }
}

function normalizeDatabasePath(filePath: string): string {
  const trimmed = filePath.trim()
  if (trimmed === ':memory:') return trimmed
  if (!isAbsolute(trimmed)) throw new Error('SQLite database path must be absolute')
  return resolve(trimmed)
}

function checkIntegrity(connection: Connection, { skipsLargeFile = false } = {}): IntegrityResult {
  const isSkipped = skipsLargeFile && sizeOf(connection) > SMALL_DATABASE_BYTES
  const rows = isSkipped ? [['ok']] : (connection.prepare('PRAGMA quick_check').raw().all() as unknown[][])
  const findings = rows.flat().map(String)
  const tables = new Set(connection.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all())
  const missing = CORE_SCHEMA_TABLES.filter(name => !tables.has(name)).map(name => `missing table: ${name}`)
  const isSound = findings.length === 1 && findings[0] === 'ok'
  const messages = [...(isSound ? [] : findings), ...missing]
  return { ok: isSound && missing.length === 0, messages: messages.length > 0 ? messages : ['ok'] }
}

const sizeOf = (connection: Connection): number =>
  Number(connection.pragma('page_count', { simple: true })) * Number(connection.pragma('page_size', { simple: true }))

/** Stamped last: a file whose first migrations were interrupted carries no id and is built anew at the next start. */
function stampApplicationId(connection: Connection): void {
  connection.pragma(`application_id = ${CLEAN_FORMAT_APPLICATION_ID}`)
  const stamped = connection.pragma('application_id', { simple: true })
  if (stamped !== CLEAN_FORMAT_APPLICATION_ID) {
    throw new Error(`SQLite application ID verification failed: ${stamped}`)
  }
}
