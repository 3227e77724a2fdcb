import { makeDatabaseCopy } from './make-database-copy'

// A process of its own, because a large database takes seconds: `node database-copy.js <database> <copy>`.

const [database = '', copy = ''] = process.argv.slice(2)
if (!(await makeDatabaseCopy(database, copy))) process.exitCode = 1
