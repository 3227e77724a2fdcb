import type { Database } from 'better-sqlite3'
import { NewerSchemaError } from '../newer-schema-error'
import { appTables1, appTables2, appTables3 } from './tables/app-tables'
import { contentTables11, contentTables12, contentTables14 } from './tables/content-tables'
import { digitalHumanTables3, digitalHumanTables6 } from './tables/digital-human-tables'
import { fileTables3, fileTables4, fileTables6 } from './tables/file-tables'
import {
  operationalTables7,
  operationalTables8,
  operationalTables9,
  operationalTables10,
  operationalTables13,
  operationalTables15,
} from './tables/operational-tables'
import { accountsOfOldRows17, partnerTables6, partnerTables17 } from './tables/partner-tables'
import { runTables9 } from './tables/run-tables'
import { sessionTables3, sessionTables7, sessionTables16 } from './tables/session-tables'
import { workspaceMetadataTables4, workspaceMetadataTables5 } from './tables/workspace-metadata-tables'
import { createWorkspaceContentSchema } from './workspace-content-schema'

export interface Migration {
  /** The position in the list, counted from 1. */
  version: number
  /**
   * A label for people. The database stores only the version number, so nothing here compares
   * names or notices a changed one.
   */
  name: string
  up(connection: Database): void
}

/**
 * The part of a migration that can be reported or checked without being able to run it.
 */
export type AppliedMigration = Pick<Migration, 'version' | 'name'>

/**
 * The first task, run and memory tables, children before parents. Nothing of theirs is carried over, so they exist
 * from versions 4 and 5 to version 9 by name only.
 */
const FIRST_GENERATION_TABLES = [
  'workflow_run_steps',
  'workflow_runs',
  'agent_runs',
  'scheduled_tasks',
  'memory_candidates',
  'task_labels',
  'memory_relations',
  'memories',
  'audit_events',
  'task_artifacts',
  'artifact_relations',
  'artifacts',
  'execution_runs',
  'task_relations',
  'task_sessions',
  'task_steps',
  'tasks',
]

/**
 * Held back from version 4 and created in version 5. Both names must also stand in
 * FIRST_GENERATION_TABLES, because version 9 drops by that list alone.
 */
const FIRST_MEMORY_TABLES = ['memories', 'memory_relations']

/** A released migration never changes: databases in the field have already run it. */
export const migrations: readonly Migration[] = [
  {
    version: 1,
    name: 'core-workspace-app-schema',
    // The script uses plain CREATE TABLE, so it counts on version 0 meaning an empty database. If
    // one of its tables exists already, the step throws and is rolled back.
    up: connection => runAll(connection, appTables1),
  },
  {
    version: 2,
    name: 'workspace-app-configuration-state',
    // Alters workspaces, apps and app_schemas, which version 1 has to have created.
    up: connection => runAll(connection, appTables2),
  },
  {
    version: 3,
    name: 'session-message-digital-human-runtime',
    // The drafts move to a table that points at sessions, so the app tables come last.
    up: connection => runAll(connection, digitalHumanTables3, sessionTables3, fileTables3, appTables3),
  },
  {
    version: 4,
    name: 'task-run-schedule-artifact-outbox',
    up(connection) {
      runAll(connection, workspaceMetadataTables4, fileTables4)
      // Creates 15 of the 17 names; the other two follow in version 5.
      createByName(
        connection,
        FIRST_GENERATION_TABLES.filter(table => !FIRST_MEMORY_TABLES.includes(table)),
      )
    },
  },
  {
    version: 5,
    name: 'memory-permissions-workspace-metadata-automations',
    up(connection) {
      runAll(connection, workspaceMetadataTables5)
      // With these two, all 17 names exist, which the drops in version 9 depend on.
      createByName(connection, FIRST_MEMORY_TABLES)
    },
  },
  {
    version: 6,
    name: 'managed-file-store-and-content-metadata',
    // SQLite looks up the table behind a foreign key when rows are written, not when the column is
    // declared. The references to file_assets in digitalHumanTables6 therefore do not force it to
    // come after fileTables6.
    up: connection => runAll(connection, partnerTables6, digitalHumanTables6, fileTables6),
  },
  {
    version: 7,
    name: 'session-managed-notes-and-memory-distillation-state',
    up: connection => runAll(connection, sessionTables7, operationalTables7),
  },
  {
    version: 8,
    name: 'sqlite-authored-knowledge-catalog',
    up: connection => runAll(connection, operationalTables8),
  },
  {
    version: 9,
    name: 'clean-workspace-content-and-task-model',
    up(connection) {
      // There is no IF EXISTS, so one absent table fails the whole step. The list order matters
      // where foreign keys are on: SQLite empties a table before dropping it, and rows in a child
      // table that still point at it would block that.
      for (const table of FIRST_GENERATION_TABLES) connection.exec(`DROP TABLE ${table}`)
      // Must follow the drops, because old names are used again: contentTables9, for one, creates
      // a new artifacts table. Drops and new tables share one transaction, so a failure here also
      // brings the old tables back.
      createWorkspaceContentSchema(connection)
      runAll(connection, runTables9, operationalTables9)
    },
  },
  {
    version: 10,
    name: 'restore-operational-run-logs',
    up: connection => runAll(connection, operationalTables10),
  },
  {
    version: 11,
    name: 'file-asset-backed-workset-revisions',
    up: connection => runAll(connection, contentTables11),
  },
  {
    version: 12,
    name: 'artifact-user-visible-delivery-path',
    up(connection) {
      // Gives a plain array of column names, as pluck() keeps just the first column of each row. A
      // table that does not exist yields an empty array instead of an error, and the ALTER below
      // would then be what fails.
      const columns = connection.prepare(`SELECT name FROM pragma_table_info('artifacts')`).pluck().all()
      // A table built from contentTables9 has delivery_path already, and adding it twice would be
      // an error. The version moves on to 12 either way.
      if (!columns.includes('delivery_path')) connection.exec(contentTables12)
    },
  },
  {
    version: 13,
    name: 'scheduled-tasks-prompt-target-type',
    up: connection => runAll(connection, operationalTables13),
  },
  {
    version: 14,
    name: 'artifact-written-copy',
    // Builds an index on delivery_path, so it relies on version 12 having made sure that the
    // column exists.
    up: connection => runAll(connection, contentTables14),
  },
  {
    version: 15,
    name: 'run-log-warnings',
    up: connection => runAll(connection, operationalTables15),
  },
  {
    version: 16,
    name: 'leftovers-of-deleted-sessions',
    up: connection => runAll(connection, sessionTables16),
  },
  {
    version: 17,
    name: 'partners-and-agents-of-accounts',
    // Both scripts commit together, so no database stays at a point where the first has run and
    // the second has not.
    up: connection => runAll(connection, partnerTables17, accountsOfOldRows17),
  },
]

// Runs on import, so a wrongly numbered list stops the program before this module touches a
// database. The call can stand above the function because function declarations are hoisted, but
// it has to stay below the list, which is a const.
validateMigrationSequence(migrations)

/**
 * The length equals the last version only because the check above has proved that versions run
 * from 1 without gaps.
 */
export const LATEST_SCHEMA_VERSION = migrations.length

/**
 * Throws at the first version that differs from its position plus one. Versions 1, 2, 4 fail at
 * index 2 with expected 3, received 4; a duplicate as in 1, 2, 2 fails there too, with received 2.
 * An empty list passes.
 */
export function validateMigrationSequence(list: readonly AppliedMigration[]): void {
  for (const [index, { version }] of list.entries()) {
    const expected = index + 1
    if (version !== expected) {
      throw new Error(`Invalid SQLite migration sequence: expected ${expected}, received ${version}`)
    }
  }
}

/**
 * Brings the schema up to date and tells what it ran. Each migration commits together with its version number, so an
 * interrupted upgrade goes on where it stopped.
 */
export function runSchemaMigrations(connection: Database, list = migrations): AppliedMigration[] {
  // SQLite reports 0 for a database where this was never set, so a new file gets the whole list.
  // The simple option returns the bare value instead of an array of rows.
  const current = connection.pragma('user_version', { simple: true })
  // SQLite stores user_version as a signed number, so a negative one is possible. It would make
  // every migration look pending, and the scripts would then run against tables that may exist
  // already.
  if (typeof current !== 'number' || !Number.isInteger(current) || current < 0) {
    throw new Error(`Invalid SQLite schema version: ${current}`)
  }
  // A database at version 18 with a list of 17 is refused before anything is written. Equal
  // numbers pass and leave nothing pending, so the result is an empty array.
  if (current > list.length) throw new NewerSchemaError(current, list.length)
  // At user_version 15 this leaves 16 and 17, in list order. Only the default list is checked at
  // load, so a caller that passes its own has to number it from 1 without gaps.
  const pending = list.filter(migration => migration.version > current)
  for (const migration of pending) {
    // One transaction for each migration, not one around all of them. If step 17 throws after 16
    // has committed, 17 is rolled back, the error reaches the caller, and the next start resumes
    // at 17. The immediate mode takes the write lock at the beginning, so another writer cannot
    // slip in between the statements of a step.
    connection
      .transaction(() => {
        migration.up(connection)
        connection.pragma(`user_version = ${migration.version}`)
      })
      .immediate()
  }
  // Reached only when all pending steps have committed. If one throws, the caller gets the error
  // and no list of the steps that succeeded before it.
  return pending.map(({ version, name }) => ({ version, name }))
}

/**
 * Runs the scripts in argument order, so a script that alters or reads a table belongs after the
 * one that creates it. exec accepts many statements in one string and throws at the first that
 * fails, leaving the rollback to the surrounding transaction.
 */
function runAll(connection: Database, ...scripts: string[]): void {
  for (const script of scripts) connection.exec(script)
}

/**
 * Makes placeholder tables with nothing but an id, enough for a later DROP TABLE to find them.
 * Table names cannot be bound as parameters and go into the SQL as they are, so pass only constant
 * names like the lists above.
 */
function createByName(connection: Database, tables: readonly string[]): void {
  for (const table of tables) connection.exec(`CREATE TABLE ${table} (id TEXT PRIMARY KEY) STRICT`)
}
