import { join } from 'node:path'
import { configureManagedSessionContentStore } from '../config/sessions/session-content-store'
import { configureSourceApplicationPort } from '../config/sources/source-port'
import { SqliteSourceStore } from '../config/sources/source-store'
import { createFileAssetFixture } from '../store/file-assets/testing'
import { upsertWorkspace } from '../store/workspace-rows'

/**
 * A workspace with one session, over folders and a database of its own and installed for the code under test.
 * Secrets are written to the folder that KORVANE_SECURITY_HOME is set to until `remove`.
 */
export function openSourceWorkspace() {
  const { folder, database, files, remove } = createFileAssetFixture()
  const root = join(folder, 'workspace')
  database.transaction(connection => {
    upsertWorkspace(connection, { id: 'w1', name: 'Work', slug: 'work', rootPath: root, createdAt: 1 })
    connection.exec(
      `INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
       VALUES ('s1', 'w1', '{}', 1, 1)`,
    )
  })
  const store = new SqliteSourceStore(database, files)
  configureSourceApplicationPort(store)
  configureManagedSessionContentStore({
    write(file) {
      const { id, absolutePath } = files.writeSessionContent(file)
      return { fileAssetId: id, absolutePath }
    },
    read: address => files.readSessionContent(address),
    delete: id => files.delete(id),
  })
  const previousSecurityHome = process.env.KORVANE_SECURITY_HOME
  process.env.KORVANE_SECURITY_HOME = join(folder, 'security')
  return {
    folder,
    root,
    database,
    files,
    store,
    sessionPath: files.resolve('content', 'sessions/s1'),
    remove() {
      if (previousSecurityHome === undefined) delete process.env.KORVANE_SECURITY_HOME
      else process.env.KORVANE_SECURITY_HOME = previousSecurityHome
      remove()
    },
  }
}
