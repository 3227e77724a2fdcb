/*
 * Lets pages manage workspace folders and sync cached workspace data. Deleting and moving go
 * through noted, which logs a reported failure and still returns it. The two syncs go through
 * outcomeOf, which also turns a thrown error into a failure.
 */
import { workspaceFolders } from '../../../common/ipc/channels/system'
import type { Failure } from '../../../common/ipc/contract'
import type { WorkspaceService } from '../../apps/workspaces/workspace-service'
import { handleFamily } from '../../desktop/handle-family'
import { log } from '../../logging/product-log'
import { outcomeOf } from '../outcome'

export function registerWorkspaceIpc(service: WorkspaceService): void {
  const { syncWorkspaces, syncAppInstances } = workspaceFolders
  handleFamily(workspaceFolders, {
    createFolder: (_context, { rootPath }) => service.createWorkspaceFolder(rootPath),
    // The label has a closing bracket but no opening one, because noted adds that: the log reads
    // '[workspace-folder] delete error:'.
    deleteFolder: (_context, { ownerDir }) =>
      noted('workspace-folder] delete', service.deleteWorkspaceFolder(ownerDir)),
    changeRoot: (_context, { newRootPath }) =>
      noted('workspace-root] change', service.changeWorkspaceRoot(newRootPath)),
    clearRoot: () => noted('workspace-root] clear', service.clearWorkspaceRootContents()),
    changeDataFolder: (_context, { newDataDir }) => noted('data-dir] change', service.changeDataDir(newDataDir)),
    syncWorkspaces: (_context, cache) =>
      outcomeOf(syncWorkspaces, () => service.syncWorkspaceCacheWorkspaces(cache.workspaces)),
    syncAppInstances: (_context, cache) =>
      outcomeOf(syncAppInstances, () => service.syncWorkspaceCacheAppInstances(cache.appInstances)),
  })
}

/** These touch the user's own files, so the log tells why nothing happened. */
async function noted<T extends { success: true }>(action: string, outcome: Promise<T | Failure>): Promise<T | Failure> {
  // Only failures that come back as a result are logged here. A rejected promise goes on to the
  // caller.
  const result = await outcome
  if (!result.success) log.error(`[${action} error:`, result.error)
  return result
}
