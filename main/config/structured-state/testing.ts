import { DatabaseRuntime } from '../../store/database-runtime'
import { upsertWorkspace } from '../../store/workspace-rows'
import { SqliteStructuredStateStore } from './sqlite-structured-state-store'
import { configureStructuredStateStore } from './structured-state-store'

/** Installs a store over a database of its own, in which each root path is a workspace with the path as its id. */
export function installStructuredStateStore(...rootPaths: string[]) {
  const database = DatabaseRuntime.open(':memory:')
  const store = new SqliteStructuredStateStore(database)
  configureStructuredStateStore(store)
  database.transaction(connection => {
    for (const [index, rootPath] of rootPaths.entries()) {
      upsertWorkspace(connection, { id: rootPath, name: rootPath, slug: `workspace-${index}`, rootPath, createdAt: 1 })
    }
  })
  return { database, store }
}
