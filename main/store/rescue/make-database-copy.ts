import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { isDamage, isRefusedStatement, markAsDamaged } from '../damage'
import { removeDatabaseFiles } from '../database-file'

/** The last copy but one: some damage is seen by no check, and only noticed days later. */
export const copyBefore = (copy: string): string => `${copy}.before`

/** Copies a database in use. False when it is damaged: then its last copy stays, and the next start rescues it. */
export async function makeDatabaseCopy(database: string, copy: string): Promise<boolean> {
  const unfinished = `${copy}.unfinished`
  mkdirSync(dirname(copy), { recursive: true })
  removeDatabaseFiles(unfinished, true)
  const source = new Database(database, { readonly: true, fileMustExist: true })
  try {
    // In one go: whenever the program writes in between, SQLite begins anew.
    await source.backup(unfinished, { progress: () => Number.MAX_SAFE_INTEGER })
  } catch (error) {
    if (!isDamage(error)) throw error
    markAsDamaged(database, String(error))
    return false
  } finally {
    source.close()
  }
  return replaceCopy(database, copy, unfinished)
}

/** Only a sound copy takes the place of the last one. */
export function replaceCopy(database: string, copy: string, unfinished: string): boolean {
  if (!checkDatabase(unfinished, database)) {
    removeDatabaseFiles(unfinished, true)
    return false
  }
  if (existsSync(copy)) renameSync(copy, copyBefore(copy))
  renameSync(unfinished, copy)
  return true
}

/** Answers whether the file is sound. When it isn't, the database that it shows is marked. */
export function checkDatabase(file: string, database = file): boolean {
  const connection = new Database(file, { fileMustExist: true })
  try {
    const finding = connection.pragma('integrity_check(1)', { simple: true })
    if (finding === 'ok') return true
    markAsDamaged(database, String(finding))
  } catch (error) {
    // No check is refused by a sound schema.
    if (!isDamage(error) && !isRefusedStatement(error)) throw error
    markAsDamaged(database, String(error))
  } finally {
    connection.close()
  }
  return false
}
