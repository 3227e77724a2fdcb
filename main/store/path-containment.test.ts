/*
 * Checks the path judgements and the guarded reads against real folders, links and a pipe in a
 * temporary directory. One tree is built before all tests and shared by them, and later tests add
 * files to it. The first tests ask where a path leads; the last two open files and expect a
 * refusal when the opened place isn't the permitted one.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import {
  copyJudgedFile,
  isPathWithinDirectoryForCreation,
  isRealPathWithinDirectory,
  readFileInside,
  readJudgedFileSync,
} from './path-containment'

let root: string

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'korvane-containment-'))
  mkdirSync(join(root, 'base/inner'), { recursive: true })
  mkdirSync(join(root, 'outside'))
  writeFileSync(join(root, 'base/file.txt'), '')
  writeFileSync(join(root, 'outside/secret.txt'), '')
  symlinkSync(join(root, 'outside'), join(root, 'base/link-out'))
  symlinkSync(join(root, 'base/inner'), join(root, 'base/link-in'))
  // The target doesn't exist, so a check that stops at the missing file would overlook that
  // writing here creates it outside.
  symlinkSync(join(root, 'outside/new.txt'), join(root, 'base/dangling'))
  symlinkSync('inner/new.txt', join(root, 'base/dangling-in'))
  // The link names itself, so following it never arrives anywhere.
  symlinkSync('loop', join(root, 'base/loop'))
  symlinkSync(join(root, 'base'), join(root, 'base-link'))
})

afterAll(() => rmSync(root, { recursive: true }))

it.each([
  { path: 'base', read: true, create: true },
  { path: 'base/file.txt', read: true, create: true },
  { path: 'base/link-in/new.txt', read: true, create: true },
  { path: 'base/new/deep.txt', read: true, create: true },
  { path: 'base/..notes.txt', read: true, create: true },
  { path: 'base/..', read: false, create: false },
  { path: 'base/../outside/secret.txt', read: false, create: false },
  { path: 'base-link/file.txt', read: false, create: false },
  { path: 'base/link-out/secret.txt', read: false, create: false },
  { path: 'base/link-out/new/deep.txt', read: false, create: false },
  { path: 'base/dangling', read: false, create: false },
  { path: 'base/dangling-in', read: true, create: true },
  { path: 'base/loop', create: false },
])('judges $path', ({ path, read, create }) => {
  const base = join(root, 'base')
  // Built as plain text, because `join` would already turn `base/../outside` into `outside` before
  // the function sees it. The loop has no expected answer for reading and skips this line.
  if (read !== undefined) expect(isRealPathWithinDirectory(`${root}/${path}`, base)).toBe(read)
  expect(isPathWithinDirectoryForCreation(`${root}/${path}`, base)).toBe(create)
})

it('follows a base that is a link itself', () => {
  expect(isRealPathWithinDirectory(join(root, 'base-link/file.txt'), join(root, 'base-link'))).toBe(true)
  expect(isPathWithinDirectoryForCreation(join(root, 'base-link/new.txt'), join(root, 'base-link'))).toBe(true)
})

it('reads files of a folder alone, and waits for no pipe', async () => {
  const base = join(root, 'base')
  writeFileSync(join(base, 'inner/text'), 'text')
  // Opened for reading in the ordinary way, a pipe without a writer would block and the test would
  // hang.
  execFileSync('mkfifo', [join(base, 'pipe')])
  symlinkSync(join(root, 'outside'), join(base, 'exchanged'))
  expect(await readFileInside(base, 'link-in/text')).toBe('text')
  expect(await readFileInside(join(root, 'base-link'), 'inner/text')).toBe('text')
  // These fail for different reasons: the first lies outside, the next two are no regular files,
  // and the last has no real path.
  for (const path of ['link-out/secret.txt', 'inner', 'pipe', 'missing']) {
    await expect(readFileInside(base, path), path).rejects.toThrow()
  }
  // With `base` as root, the folder is expected at `base/exchanged`, while the file really lies in
  // `outside`. Without the third argument the link itself would be followed as root, and the file
  // would pass.
  await expect(readFileInside(join(base, 'exchanged'), 'secret.txt', base)).rejects.toThrow('no file of the folder')
})

it('reads and copies a file only from the place that was judged', async () => {
  // The temporary directory may lie behind a link, and judged reads compare the whole path
  // exactly.
  const base = realpathSync(join(root, 'base'))
  writeFileSync(join(base, 'inner/text'), 'text')
  await copyJudgedFile(join(base, 'inner/text'), join(root, 'copy'))
  expect(readFileSync(join(root, 'copy'), 'utf8')).toBe('text')
  expect(readJudgedFileSync(join(base, 'inner/text')).toString()).toBe('text')
  // `link-in/text` leads to a file inside the folder and is still refused, since its real path is
  // `inner/text`. The pipe comes from the test before.
  for (const path of ['link-out/secret.txt', 'link-in/text', 'inner', 'pipe']) {
    expect(() => readJudgedFileSync(join(base, path)), path).toThrow('was exchanged')
    await expect(copyJudgedFile(join(base, path), join(root, 'copy')), path).rejects.toThrow('was exchanged')
  }
})
