/*
 * Runs the session measurements as one test with 200 seconds to finish, and writes the result to
 * stderr as JSON.
 */
import { it } from 'vitest'
import { measureSessions } from '../../../bench/sessions'
it('bench', async () => { process.stderr.write(JSON.stringify(await measureSessions(), null, 1)) }, 200000)
