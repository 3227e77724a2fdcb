/*
 * Takes, contests and releases the lock within a single process, against a temporary folder.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { lockInstance } from './instance-lock'

it('lets one program at a time into a user-data folder and tells it of the next', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-lock-'))
  // `mkdtempSync` creates the folder with 700 already; widening it first makes the later mode
  // check prove something.
  chmodSync(folder, 0o755)
  let told: () => void = () => {}
  const second = new Promise<void>(resolve => {
    told = resolve
  })
  const lock = lockInstance(folder, told)
  expect(lock).toBeDefined()
  if (process.platform !== 'win32') expect(statSync(folder).mode & 0o777).toBe(0o700)
  expect(lockInstance(folder, () => {})).toBeUndefined()
  // Resolves once the holder's watcher reports the touched file; without that report the test runs
  // into its timeout.
  await second
  const elsewhere = lockInstance(join(folder, 'other user'), () => {})
  expect(elsewhere).toBeDefined()

  lock?.release()
  const next = lockInstance(folder, () => {})
  expect(next).toBeDefined()
  next?.release()
  elsewhere?.release()
  rmSync(folder, { recursive: true })
})
