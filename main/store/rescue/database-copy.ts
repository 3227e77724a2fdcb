import { checkDatabase, makeDatabaseCopy } from './make-database-copy'

// A process of its own, because a large database takes seconds: `node database-copy.js <database> [copy]`. Without a
// place for a copy it only looks whether the database is sound.

const [database = '', copy] = process.argv.slice(2)
const isSound = copy ? await makeDatabaseCopy(database, copy) : checkDatabase(database)
if (!isSound) process.exitCode = 1
