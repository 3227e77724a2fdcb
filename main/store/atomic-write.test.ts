/*
 * Writes real files in a temporary folder to check replacement, file mode and cleanup after a
 * failure.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFileAtomic } from './atomic-write'

it('replaces a file whole and leaves nothing beside it, also when it fails', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-atomic-'))
  try {
    const path = join(folder, 'secrets')
    await writeFileAtomic(path, 'old')
    await writeFileAtomic(path, 'new', { mode: 0o600 })
    expect(readFileSync(path, 'utf8')).toBe('new')
    if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o600)

    // A file can't be renamed onto a folder, so the write fails only once its temporary file
    // exists; the listing below shows that it was removed.
    mkdirSync(join(folder, 'taken'))
    await expect(writeFileAtomic(join(folder, 'taken'), 'text')).rejects.toThrow()
    expect(readdirSync(folder).sort()).toEqual(['secrets', 'taken'])
  } finally {
    rmSync(folder, { recursive: true })
  }
})
