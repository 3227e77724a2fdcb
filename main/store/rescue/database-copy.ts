import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { removeDatabaseFiles } from '../database-file'
import { damageMark } from './open-database'

// A process of its own, because a large database takes seconds: `node database-copy.js <database> <copy>`.

const [database = '', copy = ''] = process.argv.slice(2)
const unfinished = `${copy}.unfinished`

mkdirSync(dirname(copy), { recursive: true, mode: 0o700 })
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
} else {
  // The last sound copy stays, and the next start rescues what it can.
  removeDatabaseFiles(unfinished, true)
  writeFileSync(damageMark(database), String(finding))
  process.exitCode = 1
}
