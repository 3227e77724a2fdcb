import { rm } from 'node:fs/promises'
import { SqliteExecutionRunRepository } from '../digital-humans/runs/execution-run-repository'
import { log } from '../logging/product-log'
import type { DatabaseRuntime } from '../store/database-runtime'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import type { AppStorageLayout } from '../store/storage-layout'
import { selectAll } from './rows'
import { SEALED_COPIES_FOLDER } from './staging/staged-execution-store'

/** Ends the runs that the last process left open, and removes the copies that never became part of a revision. */
export async function clearInterruptedWork(
  database: DatabaseRuntime,
  files: FileAssetService,
  storage: AppStorageLayout,
): Promise<void> {
  const select = <T>(query: string) => database.read(connection => selectAll<T>(connection, query))
  // The roots of workflows and tasks go on after a restart; their owners decide.
  const openRuns = select<{ id: string; workspaceId: string }>(
    `SELECT id, workspace_id FROM execution_runs WHERE status IN ('queued', 'running')
     AND (parent_execution_run_id IS NOT NULL OR json_extract(input_json, '$.contentIntent') IS NOT NULL)`,
  )
  const runs = new SqliteExecutionRunRepository(database)
  for (const { id, workspaceId } of openRuns) {
    runs.transition(workspaceId, id, 'interrupted', new Date().toISOString(), { error: { outcome: 'interrupted' } })
  }

  const strayCopies = select<{ id: string }>(
    `SELECT id FROM file_assets AS file
     WHERE storage_area = 'content' AND relative_path GLOB '${SEALED_COPIES_FOLDER}/*' AND status <> 'deleted'
     AND NOT EXISTS (SELECT 1 FROM workset_revision_assets WHERE file_asset_id = file.id)`,
  )
  const removals = await Promise.allSettled([
    ...strayCopies.map(async ({ id }) => files.delete(id)),
    rm(storage.workspaceContentStagingDir, { recursive: true, force: true }),
  ])
  // What can't be removed only takes up room, and is no reason not to start.
  for (const removal of removals) {
    if (removal.status === 'rejected') log.warn('[workspace-content] left behind:', removal.reason)
  }
}
