/*
 * Takes a session from the store and its folder into a bundle and back to files, then feeds
 * damaged bundles to the checks. Each test has a temporary home of its own, with a folder for the
 * session's files and an in-memory store that holds the session. The checks are split:
 * validateBundle looks at the shape of the bundle, restoreFiles at the path, size and content of
 * each file.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { restoreFiles, serializeSession, validateBundle } from './session-bundle'
import { SessionsInMemory, storedSession } from './testing'

const session = storedSession({ name: 'Trip', messages: [{ id: 'm1', type: 'user', content: 'Hello' }] })
let home: string
let folder: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'korvane-bundle-'))
  vi.stubEnv('KORVANE_CONTENT_HOME', home)
  folder = join(home, 'sessions', session.id)
  mkdirSync(folder, { recursive: true })
  // The store isn't passed on to serializeSession, so creating it and adding the session is all
  // the set-up it needs.
  new SessionsInMemory().sessions.set(session.id, session)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

/**
 * By default a file contains its own path, so a restored file shows which one it came from.
 */
function write(path: string, content = path): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), content)
}

it('takes a session and its files to another place, without hidden and temporary ones', async () => {
  for (const path of ['notes.txt', 'downloads/a.bin', '.hidden', '.git/config', 'downloads/tmp/part']) write(path)
  symlinkSync('/etc/hostname', join(folder, 'link'))
  // The way through JSON shows that a bundle survives as plain text, since values that JSON can't
  // carry would be lost before the checks below.
  const bundle = JSON.parse(JSON.stringify(await serializeSession(session.workspaceRootPath, session.id)))
  if (!validateBundle(bundle)) throw new Error('The bundle is not valid')
  expect(bundle.session).toMatchObject({ header: { name: 'Trip', messageCount: 1 }, messages: session.messages })
  // Of the five files and the link, two remain. The order counts too: the list has to be sorted as
  // it stands here.
  expect(bundle.files.map(file => file.relativePath)).toEqual(['downloads/a.bin', 'notes.txt'])

  const target = join(home, 'restored')
  await restoreFiles(target, bundle.files)
  expect(readFileSync(join(target, 'downloads', 'a.bin'), 'utf8')).toBe('downloads/a.bin')
})

it('gives none for an unknown session and for one with more than 100 MiB', async () => {
  expect(await serializeSession(session.workspaceRootPath, 'unknown')).toBeNull()
  write('large.bin', '')
  // Stretches the empty file to 104,857,601 bytes, one above the limit, without writing that much
  // data. The outcome is null, as for an unknown session, and not an error.
  truncateSync(join(folder, 'large.bin'), 100 * 1024 * 1024 + 1)
  expect(await serializeSession(session.workspaceRootPath, session.id)).toBeNull()
})

it.each([
  ['a version that is text', { version: '1' }],
  ['an id that leads elsewhere', { session: { header: { id: '..', createdAt: 1 }, messages: [] } }],
  ['a time that is text', { session: { header: { id: 'a', createdAt: '1' }, messages: [] } }],
  ['no files', { files: undefined }],
])('refuses a bundle with %s', (_case, change) => {
  // The unchanged bundle has to pass first, so that a refusal is due to the change. The spread
  // replaces top-level keys whole, which is why the session cases repeat header and messages.
  const good = { version: 1, session: { header: { id: 'a', createdAt: 1 }, messages: [] }, files: [] }
  expect(validateBundle(good)).toBe(true)
  expect(validateBundle({ ...good, ...change })).toBe(false)
})

describe('restoring', () => {
  // Valid as it stands: the content decodes to 2 bytes, as size declares. Each case below replaces
  // one field, and a declared size of 3 then fails against the actual 2.
  const file = { relativePath: 'a.txt', contentBase64: 'aGk=', size: 2 }

  it.each([
    [{ relativePath: '' }, 'Missing or invalid relativePath'],
    [{ relativePath: '../a' }, 'Path traversal detected: ../a'],
    [{ relativePath: '/a' }, 'Absolute path not allowed: /a'],
    [{ relativePath: 'a\\b' }, 'Backslash path separator not allowed: a\\b'],
    [{ relativePath: 'a//b' }, 'Invalid path (double slash): a//b'],
    [{ size: -1 }, 'Invalid size for a.txt'],
    [{ contentBase64: '!' }, 'Invalid base64 encoding for a.txt'],
    [{ size: 3 }, 'Size mismatch for a.txt: declared 3, actual 2'],
  ])('refuses a file with %j', async (change, problem) => {
    await expect(restoreFiles(folder, [{ ...file, ...change }])).rejects.toThrow(`Invalid bundle file: ${problem}`)
  })

  it('writes through no link that leads out of the folder', async () => {
    // The text of 'out/a.txt' passes the path rules above; only following the link shows that the
    // file would land in home, two levels above the folder.
    symlinkSync(home, join(folder, 'out'))
    await expect(restoreFiles(folder, [{ ...file, relativePath: 'out/a.txt' }])).rejects.toThrow(
      'Path escapes target directory: out/a.txt',
    )
  })
})
