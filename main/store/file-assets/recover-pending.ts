/*
 * Settles the rows that `interruptedAssetRows` returns, one after another: the file is found in
 * place or moved there from its pending name, digested from disk, and its row completed. The
 * pending name is derived from the place and the id, as the write itself derived it. This must run
 * before new writes start, because it removes temporary files that a running write would still
 * need.
 */
import { existsSync, renameSync } from 'node:fs'
import type { DatabaseRuntime } from '../database-runtime'
import type { AppStorageLayout } from '../storage-layout'
import {
  completeAssetRow,
  type FileAsset,
  findAssetRow,
  interruptedAssetRows,
  markAssetRow,
  toFileAsset,
} from './asset-rows'
import { digestOfFile, removeTemporaryFiles } from './durable-files'
import {
  ensureSafeExistingPath,
  ensureSafeParent,
  type ManagedPlace,
  pendingPath,
  resolveManagedPath,
  validateIdentifier,
} from './managed-paths'

/** Finishes or fails every write that the end of the last process interrupted. */
export function recoverPending(database: DatabaseRuntime, layout: AppStorageLayout): FileAsset[] {
  const recovered: FileAsset[] = []
  for (const { id, storage_area, relative_path } of database.read(interruptedAssetRows)) {
    try {
      const place = resolveManagedPath(layout, storage_area, relative_path)
      settleFile(place, pendingPath(place, validateIdentifier('fileAssetId', id)))
      const digest = digestOfFile(place.path)
      if (database.transaction(connection => completeAssetRow(connection, id, digest, Date.now()))) {
        const row = database.read(connection => findAssetRow(connection, id))
        if (row) recovered.push(toFileAsset(layout, row))
      }
    } catch {
      // A failure costs just this row, such as when no file lies in place, and the loop goes on.
      database.transaction(connection => markAssetRow(connection, id, 'failed'))
    }
  }
  return recovered
}

/** A file under the pending name is complete. Anything else left behind would only fail the next write. */
function settleFile(place: ManagedPlace, pending: string): void {
  try {
    // A file already at the target stays, and the pending one is then dropped.
    if (!existsSync(place.path) && existsSync(pending)) {
      ensureSafeParent(place)
      renameSync(pending, place.path)
    }
    ensureSafeExistingPath(place)
  } finally {
    removeTemporaryFiles(pending)
  }
}
