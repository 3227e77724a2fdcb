import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getFileType, getMimeType, inspectUploadFile, normalizeAttachmentPathCandidate } from './attachment-types'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'korvane-files-'))
  vi.stubEnv('HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

it.each([
  ['photo.JPG', 'image', 'image/jpeg'],
  ['report.pdf', 'pdf', 'application/pdf'],
  ['data.tsv', 'text', 'text/tab-separated-values'],
  ['notes.markdown', 'text', 'text/markdown'],
  ['local.env', 'text', 'text/plain'],
  ['.env', 'text', 'application/octet-stream'],
  ['archive.zip', 'text', 'application/octet-stream'],
])('takes %s for %s, %s', (name, type, mimeType) => {
  expect([getFileType(name), getMimeType(name)]).toEqual([type, mimeType])
})

it.each([
  { typed: ' ~/notes.md:10:2 ', found: 'notes.md' },
  { typed: '~/NOTES.TSX:3', found: 'NOTES.TSX' },
  { typed: '~/taken.md:4', found: 'taken.md:4' },
  { typed: '~/notes.md:x', found: 'notes.md:x' },
  { typed: '~/missing.md:1', found: 'missing.md:1' },
])('finds the file of "$typed"', ({ typed, found }) => {
  for (const name of ['notes.md', 'NOTES.TSX', 'taken.md', 'taken.md:4']) writeFileSync(join(home, name), '')
  expect(normalizeAttachmentPathCandidate(typed)).toBe(join(home, found))
})

it('describes a file and answers nothing for a folder', () => {
  writeFileSync(join(home, 'notes.md'), 'abc')
  mkdirSync(join(home, 'folder.md'))
  expect(inspectUploadFile('~/notes.md')).toEqual({
    type: 'text',
    sourcePath: join(home, 'notes.md'),
    name: 'notes.md',
    mimeType: 'text/markdown',
    size: 3,
  })
  expect(inspectUploadFile('~/folder.md')).toBeNull()
  expect(inspectUploadFile('~/missing.md')).toBeNull()
})
