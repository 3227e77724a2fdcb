import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { configureAppStateStore, SqliteAppStateStore } from '../store/app-state-store'
import { DatabaseRuntime } from '../store/database-runtime'

export interface ConfigurationOfTest {
  /** A temporary folder. */
  folder: string
  database: DatabaseRuntime
  close(): void
}

/** An empty configuration in a database in memory, installed for the code under test. */
export function openConfiguration(): ConfigurationOfTest {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-config-'))
  const database = DatabaseRuntime.open(':memory:')
  configureAppStateStore(new SqliteAppStateStore(database))
  return {
    folder,
    database,
    close() {
      database.close()
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
