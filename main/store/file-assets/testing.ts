/*
 * Builds a file service on a fresh temporary folder and an in-memory database, so that no two
 * fixtures share state; whoever creates one must call `remove`, or the folder stays on disk.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseRuntime } from '../database-runtime'
import { AppStorageLayout } from '../storage-layout'
import { FileAssetService } from './file-asset-service'

/** A service over folders and a database of its own; `remove` ends it. */
export function createFileAssetFixture() {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-files-'))
  const layout = new AppStorageLayout({ userData: folder, home: join(folder, 'home'), logs: join(folder, 'logs') })
  const database = DatabaseRuntime.open(':memory:')
  return {
    folder,
    layout,
    database,
    files: new FileAssetService(database, layout),
    remove() {
      database.close()
      // With `force`, a folder that is already gone raises no error.
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
