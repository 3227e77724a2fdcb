import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { isPathWithinDirectoryForCreation, isRealPathWithinDirectory } from './path-containment'

let root: string

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'korvane-containment-'))
  mkdirSync(join(root, 'base/inner'), { recursive: true })
  mkdirSync(join(root, 'outside'))
  writeFileSync(join(root, 'base/file.txt'), '')
  writeFileSync(join(root, 'outside/secret.txt'), '')
  symlinkSync(join(root, 'outside'), join(root, 'base/link-out'))
  symlinkSync(join(root, 'base/inner'), join(root, 'base/link-in'))
  symlinkSync(join(root, 'outside/new.txt'), join(root, 'base/dangling'))
  symlinkSync('inner/new.txt', join(root, 'base/dangling-in'))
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
  if (read !== undefined) expect(isRealPathWithinDirectory(`${root}/${path}`, base)).toBe(read)
  expect(isPathWithinDirectoryForCreation(`${root}/${path}`, base)).toBe(create)
})

it('follows a base that is a link itself', () => {
  expect(isRealPathWithinDirectory(join(root, 'base-link/file.txt'), join(root, 'base-link'))).toBe(true)
  expect(isPathWithinDirectoryForCreation(join(root, 'base-link/new.txt'), join(root, 'base-link'))).toBe(true)
})
