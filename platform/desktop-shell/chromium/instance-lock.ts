import { appendFileSync, chmodSync, mkdirSync, utimesSync, watch } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

export interface InstanceLock {
  release(): void
}

/**
 * One process at a time works in a user-data folder. The lock is the write lock of an empty SQLite file: taken at
 * once, and let go by the system however the process ends. Who finds it taken touches a file that the holder watches.
 */
export function lockInstance(userData: string, onSecondInstance: () => void): InstanceLock | undefined {
  mkdirSync(userData, { recursive: true })
  // Conversations are nobody else's business, whoever made the folder.
  chmodSync(userData, 0o700)
  const call = join(userData, 'instance.call')
  // Before the lock, or who finds it taken in the same moment would miss the file.
  appendFileSync(call, '')
  const database = new Database(join(userData, 'instance.lock'), { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    database.close()
    if (!(error instanceof Database.SqliteError && error.code.startsWith('SQLITE_BUSY'))) throw error
    utimesSync(call, new Date(), new Date())
    return undefined
  }
  const watcher = watch(call, { persistent: false }, onSecondInstance)
  return {
    release() {
      watcher.close()
      database.close()
    },
  }
}
