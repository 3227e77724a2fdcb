import type { Database } from 'better-sqlite3'
import { contentTables9 } from './tables/content-tables'
import { runLedgerTables9 } from './tables/run-ledger-tables'
import { taskTables9 } from './tables/task-tables'
import { contentTriggers9 } from './triggers/content-triggers'
import { taskTriggers9 } from './triggers/task-triggers'

// Tables name each other in their foreign keys, which SQLite resolves only when a row is written.
// Triggers come last because they need the table they watch.
export const WORKSPACE_CONTENT_SCHEMA_SQL = [
  contentTables9,
  taskTables9,
  runLedgerTables9,
  contentTriggers9,
  taskTriggers9,
].join('\n')

export function createWorkspaceContentSchema(connection: Database): void {
  connection.exec(WORKSPACE_CONTENT_SCHEMA_SQL)
}
