/*
 * Checks the size limit on real files of 100 bytes each, laid out in dated folders of two journal
 * trees, with lower limits in turn on the same home.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { removeOldestJournals } from './journal-limit'

it('removes the oldest days once the journals take too much room, never the newest', async () => {
  const home = await mkdtemp(join(tmpdir(), 'korvane-journals-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const files = [
    'traces/2026-03-01/a/events-1.ndjson',
    'traces/2026-03-02/b/events-1.ndjson',
    'runtime/2026-03-02/events-1.ndjson',
    'traces/2026-03-03/c/events-1.ndjson',
    'runtime/notes/events-1.ndjson',
  ]
  for (const file of files) {
    await mkdir(dirname(join(home, file)), { recursive: true })
    await writeFile(join(home, file), Buffer.alloc(100))
  }
  const left = async () => (await readdir(home, { recursive: true })).filter(name => name.endsWith('.ndjson')).sort()

  await removeOldestJournals(home, 400)
  // All 500 bytes stay under a limit of 400, since the folder without a date doesn't count.
  expect(await left()).toEqual([...files].sort())
  await removeOldestJournals(home, 300)
  expect(await left()).toEqual(files.slice(1).sort())
  await removeOldestJournals(home, 50)
  // The second day goes from both trees; the newest stays, although its 100 bytes exceed the
  // limit.
  expect(await left()).toEqual(files.slice(3).sort())
})
