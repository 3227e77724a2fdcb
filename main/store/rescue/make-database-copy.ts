import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { removeDatabaseFiles } from '../database-file'
import { damageMark } from './open-database'

/** Copies a database in use. False when it is damaged: then its last copy stays, and the next start rescues it. */
export async function makeDatabaseCopy(database: string, copy: string): Promise<boolean> {
  const unfinished = `${copy}.unfinished`
  mkdirSync(dirname(copy), { recursive: true })
  removeDatabaseFiles(unfinished, true)
  const source = new Database(database, { readonly: true, fileMustExist: true })
  // In one go: whenever the program writes in between, SQLite begins anew.
  await source.backup(unfinished, { progress: () => Number.MAX_SAFE_INTEGER })
  source.close()

  const copied = new Database(unfinished)
  const finding = copied.pragma('quick_check(1)', { simple: true })
  copied.close()
  if (finding === 'ok') {
    renameSync(unfinished, copy)
    return true
  }
  removeDatabaseFiles(unfinished, true)
  writeFileSync(damageMark(database), String(finding))
  return false
}
