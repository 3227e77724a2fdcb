import { basename, dirname, join, resolve } from 'node:path'
import { configureManagedKnowledgeRootResolver } from '../../knowledge/knowledge-root'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { AppStorageLayout } from '../../store/storage-layout'
import { findLiveWorkspace } from '../../store/workspace-lookup'

/** A workspace's knowledge lies in its content folder, whether it is named by folder, id, code or that folder itself. */
export function installKnowledgeRootResolver(database: DatabaseRuntime, storage: AppStorageLayout): void {
  configureManagedKnowledgeRootResolver(path => {
    const isContentFolder = dirname(resolve(path)) === join(storage.contentDir, 'workspaces')
    const workspace = database.read(connection =>
      isContentFolder ? findLiveWorkspace(connection, basename(path), ['id']) : findLiveWorkspace(connection, path),
    )
    if (!workspace) throw new Error(`Workspace not found for managed Knowledge: ${path}`)
    return storage.workspaceContentDir(workspace.id)
  })
}
