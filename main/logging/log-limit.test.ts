/*
 * Checks `keepNewest` against real files whose write times are set by hand, so that age depends on
 * the minute given and not on the order of writing. The same folder passes through ever smaller
 * limits.
 */
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { keepNewest } from './log-limit'

it('removes the oldest files of a busy day too, and closes one that grows without end', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'korvane-logs-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const write = async (name: string, bytes: number, minute: number) => {
    const path = join(folder, name)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, Buffer.alloc(bytes))
    await utimes(path, new Date(), new Date(2026, 2, 1, 12, minute))
  }
  await write('2026-03-01/a/events-1.ndjson', 100, 1)
  await write('2026-03-01/b/events-1.ndjson', 100, 3)
  await write('2026-03-01/b/events-2.ndjson', 100, 2)
  await write('2026-03-01/c/events-1.ndjson', 100, 4)
  await write('notes.txt', 1_000, 0)
  const left = async () => (await readdir(folder, { recursive: true })).sort()

  // The four matching files fill the limit exactly, and `notes.txt` does not count although it is
  // the largest and oldest.
  await keepNewest(folder, 400, /\.ndjson$/)
  expect(await left()).toHaveLength(9)
  await keepNewest(folder, 399, /\.ndjson$/)
  expect(await left()).not.toContain('2026-03-01/a')
  // The newest file exceeds 50 bytes alone but stays, under the name with its write time that the
  // pass before gave it.
  await keepNewest(folder, 50, /\.ndjson$/)
  const closedAt = new Date(2026, 2, 1, 12, 4).getTime()
  const closed = `2026-03-01/c/events-1.${closedAt}.ndjson`
  expect(await left()).toEqual(['2026-03-01', '2026-03-01/c', closed, 'notes.txt'])
  await keepNewest(folder, 50, /\.ndjson$/)
  expect(await left()).toContain(closed)
})
