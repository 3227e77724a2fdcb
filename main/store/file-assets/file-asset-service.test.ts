/*
 * Exercises the file asset service against a real folder and database: writing, importing,
 * reading, deleting, recovery after a crash, and the files linked to a session. A new fixture is
 * made before each test and removed after it, so no state passes from one to the next. Many tests
 * change the disk or a row behind the service's back and then check both sides, the status in the
 * row and the names left in the folder. Errors are matched by part of their text, so a reworded
 * message fails here.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createFileAssetFixture } from './testing'

let fixture: ReturnType<typeof createFileAssetFixture>
beforeEach(() => {
  fixture = createFileAssetFixture()
})
afterEach(() => fixture.remove())

/**
 * Lets undefined through, so that content which was not found can be compared as such.
 */
const text = (data: Uint8Array | undefined) => data && Buffer.from(data).toString()
/**
 * `as const` keeps the area a literal type; as a plain string it would not fit the service's
 * parameter.
 */
const note = { storageArea: 'content', relativePath: 'notes/a.md' } as const

describe('writing', () => {
  it('keeps a file with its digest, announces it and replaces it only when asked', () => {
    const { files, database } = fixture
    const first = files.write({ ...note, data: 'old', mimeType: ' text/markdown ' })
    expect(first).toMatchObject({ status: 'available', size: 3, mimeType: 'text/markdown' })
    expect(() => files.write({ ...note, data: 'new' })).toThrow('File asset already exists: content/notes/a.md')

    const second = files.write({ ...note, data: 'newer', replace: true })
    // A replacement keeps the id, so whatever refers to the asset stays valid.
    expect(second.id).toBe(first.id)
    expect(text(files.read(first.id))).toBe('newer')
    expect(readdirSync(dirname(first.absolutePath))).toEqual(['a.md'])
    // Three writes were tried but two events are expected: the refused one announces nothing.
    // Sorting by rowid gives the order in which they were inserted.
    const events = database.read(connection =>
      connection.prepare('SELECT payload_json FROM outbox_events ORDER BY rowid').pluck().all(),
    )
    expect(events.map(payload => JSON.parse(String(payload)).sha256)).toEqual([first.sha256, second.sha256])
  })

  // Covers dot, empty and parent segments, absolute paths and drive letters, a Windows device name
  // with an extension, segments ending in a dot or blank, the empty path and a NUL byte. They are
  // refused on every platform, not just on Windows.
  it.each(['a/./b', 'a//b', '../x', '/x', 'C:\\x', 'x/con.txt', 'x/name.', 'x/name /y', '', 'a\0b'])(
    'refuses the path %j before anything is stored',
    relativePath => {
      expect(() => fixture.files.write({ storageArea: 'content', relativePath, data: 'x' })).toThrow('Invalid managed')
      // The fixture does not make the content folder, so its absence shows that the path is
      // checked before any folder is created.
      expect(existsSync(fixture.layout.contentDir)).toBe(false)
    },
  )

  it('accepts backslashes and surrounding blanks, and ids that only look like device names', () => {
    const { files } = fixture
    // The blanks are trimmed and the backslash becomes a slash, giving "a/b". Windows reserves LPT
    // with a single digit, so "lpt10" is an ordinary name.
    const asset = files.write({ storageArea: 'content', relativePath: ' a\\b ', data: 'x', id: 'lpt10' })
    expect(asset).toMatchObject({ id: 'lpt10', relativePath: 'a/b' })
    expect(files.findByPath('content', 'a/b')?.id).toBe('lpt10')
    // The id becomes part of the temporary file's name, so it has to be usable as a file name: a
    // device name is refused even with an extension, and so is a slash.
    for (const id of ['lpt1', 'con.x', 'a/b']) {
      expect(() => files.write({ ...note, data: 'x', id })).toThrow(`Invalid fileAssetId: ${id}`)
    }
  })

  it('leaves the old file readable when a replacement fails', () => {
    const { files } = fixture
    const asset = files.write({ ...note, data: 'old' })
    // A folder under the name where the new bytes would grow. Clearing up removes files but not
    // folders and ignores that failure, so the exclusive open is what fails, with EEXIST.
    const obstacle = join(dirname(asset.absolutePath), `.a.md.${asset.id}.tmp.part`)
    mkdirSync(obstacle)
    expect(() => files.write({ ...note, data: 'new', replace: true })).toThrow('EEXIST')
    // Compares the whole asset, so the size, digest and `updatedAt` from before the attempt must
    // be back too.
    expect(files.get(asset.id)).toEqual(asset)
    expect(text(files.read(asset.id))).toBe('old')
    // With the obstacle gone the same write succeeds: the failed attempt has left no claim on the
    // asset.
    rmSync(obstacle, { recursive: true })
    expect(files.write({ ...note, data: 'new', replace: true }).status).toBe('available')
  })

  it('makes no folder and no file behind a symbolic link', () => {
    const { files, folder, layout } = fixture
    const outside = join(folder, 'outside')
    mkdirSync(outside)
    mkdirSync(layout.contentDir)
    // The link sits in the middle of the path, and "deep" below it does not exist yet. If folders
    // were made before the check, "deep" would turn up in the outside folder.
    symlinkSync(outside, join(layout.contentDir, 'notes'))
    const deep = { storageArea: 'content', relativePath: 'notes/deep/a.md' } as const
    expect(() => files.write({ ...deep, data: 'x' })).toThrow('Managed file parent cannot be a symbolic link')
    // The row is saved before the folder is checked, so the attempt stays on record as failed.
    expect(files.findByPath('content', deep.relativePath)?.status).toBe('failed')
    expect(readdirSync(outside)).toEqual([])
  })

  // Skipped on Windows, which does not keep these permission bits.
  it.skipIf(process.platform === 'win32')('keeps secrets from other users', () => {
    const { files, layout } = fixture
    // The folder is already there with a wider mode, so the write has to narrow it; passing a mode
    // when making folders would not be enough.
    mkdirSync(layout.securityDir, { mode: 0o755 })
    const asset = files.write({ storageArea: 'security', relativePath: 'auth/profile.json', data: '{}' })
    const modes = [layout.securityDir, dirname(asset.absolutePath), asset.absolutePath].map(
      path => statSync(path).mode & 0o777,
    )
    expect(modes).toEqual([0o700, 0o700, 0o600])
  })

  it('refuses a second write while a file is still coming in', async () => {
    const { files, folder } = fixture
    const source = join(folder, 'large.bin')
    writeFileSync(source, Buffer.alloc(5_000_000, 'x'))
    const { id } = files.write({ ...note, data: 'old' })
    // Not awaited: the write and the delete below run in the same turn of the event loop, before
    // the import can finish. The claim on the id must therefore be taken before the import first
    // waits.
    const coming = files.importFileAsync({ ...note, sourcePath: source, replace: true })
    expect(() => files.write({ ...note, data: 'second', replace: true })).toThrow(`File asset is being written: ${id}`)
    expect(() => files.delete(id)).toThrow('is being written')
    expect(await coming).toMatchObject({ id, size: 5_000_000, status: 'available' })
    expect(files.read(id)).toHaveLength(5_000_000)
  })

  it('imports what a link points to only in the form that reads the file whole', async () => {
    const { files, folder } = fixture
    writeFileSync(join(folder, 'real.txt'), 'real')
    const sourcePath = join(folder, 'link.txt')
    symlinkSync(join(folder, 'real.txt'), sourcePath)
    // The asynchronous import looks at the link itself and refuses it, while `importFile` follows
    // it and stores the four bytes of "real".
    await expect(files.importFileAsync({ ...note, sourcePath })).rejects.toThrow('File asset source is not a file')
    expect(text(files.read(files.importFile({ ...note, sourcePath }).id))).toBe('real')
  })
})

describe('reading and removing', () => {
  it('notices a changed and a vanished file', () => {
    const { files } = fixture
    const { id, absolutePath } = files.write({ ...note, data: 'old' })
    writeFileSync(absolutePath, 'changed')
    expect(() => files.read(id)).toThrow(`File asset hash mismatch: ${id}`)
    // Registering takes what lies on the disk as the new truth: same id, but the size is now 7,
    // for "changed".
    expect(files.registerExisting(note)).toMatchObject({ id, size: 7, status: 'available' })
    rmSync(absolutePath)
    // The first read finds the file gone and sets the status to missing. The second is refused
    // because of that status, hence the other message.
    expect(() => files.read(id)).toThrow(`File asset is missing: ${id}`)
    expect(() => files.read(id)).toThrow(`File asset is not readable in status missing: ${id}`)
  })

  it('removes the file but keeps its row', () => {
    const { files } = fixture
    const { id, absolutePath } = files.write({ ...note, data: 'x' })
    files.delete(id)
    expect(existsSync(absolutePath)).toBe(false)
    expect(files.get(id).status).toBe('deleted')
  })
})

// A file under the pending name is complete, so recovery moves it into place. A partial one is
// thrown away, and then an old target still counts; with neither, the asset has failed. Deliveries
// are not touched.
describe('recovery after a crash', () => {
  // What the end of the process left on the disk, beside a row that still says "pending".
  it.each([
    { left: ['.tmp'], status: 'available', content: 'complete' },
    { left: ['.tmp.part'], status: 'failed', content: undefined },
    { left: [], status: 'failed', content: undefined },
    { left: ['target'], status: 'available', content: 'old' },
    { left: ['target', '.tmp.part'], status: 'available', content: 'old' },
  ])('with $left on the disk the asset becomes $status', ({ left, status, content }) => {
    const { files } = fixture
    const { id, absolutePath } = files.write({ ...note, data: 'old' })
    // The write above has finished; setting the status back gives the row the state it would have
    // if the process had ended midway.
    files.markStatus(id, 'pending')
    if (!left.includes('target')) rmSync(absolutePath)
    const pending = join(dirname(absolutePath), `.a.md.${id}.tmp`)
    if (left.includes('.tmp')) writeFileSync(pending, 'complete')
    // Cut short on purpose: if recovery took this for a whole file, reading would give "compl"
    // instead of the expected result.
    if (left.includes('.tmp.part')) writeFileSync(`${pending}.part`, 'compl')

    const recovered = files.recoverPending()
    // Only assets that have their file again are returned; a failed one shows in its row alone.
    expect(recovered.map(asset => asset.id)).toEqual(content ? [id] : [])
    expect(files.get(id).status).toBe(status)
    if (content) expect(text(files.read(id))).toBe(content)
    expect(readdirSync(dirname(absolutePath))).toEqual(content ? ['a.md'] : [])
    // Whatever the outcome, neither the row nor a leftover file may block the next write.
    expect(files.write({ ...note, data: 'next', replace: true }).status).toBe('available')
  })

  it('goes on after a row that names no place', () => {
    const { files, database } = fixture
    const write = (relativePath: string) => files.write({ storageArea: 'content', relativePath, data: 'x' }).id
    const [odd = '', sound = ''] = ['odd.txt', 'sound.txt'].map(write)
    for (const id of [odd, sound]) files.markStatus(id, 'pending')
    database.transaction(connection => {
      // Rows are recovered by creation time, so 0 puts the odd one first. Were it last, the sound
      // row would be done before the error and the test would prove nothing.
      connection.prepare("UPDATE file_assets SET storage_area = 'cOntent', created_at = 0 WHERE id = ?").run(odd)
    })
    expect(files.recoverPending().map(({ id }) => id)).toEqual([sound])
  })

  it('leaves deliveries to their publication', () => {
    const { files } = fixture
    const { id } = files.write({ storageArea: 'delivery', relativePath: 'w/a.txt', data: 'x' })
    // Same state as an interrupted write; the storage area alone keeps this row out of the
    // recovery query.
    files.markStatus(id, 'pending')
    expect(files.recoverPending()).toEqual([])
    expect(files.get(id).status).toBe('pending')
  })
})

describe('session content', () => {
  it('lists files in order, replaces the note and finds only what is linked', () => {
    const { files, database } = fixture
    // The link between a session and its content has a foreign key, so the session must exist, and
    // with it the workspace it names.
    database.transaction(connection => {
      connection.exec(`
        INSERT INTO workspaces (id, slug, name, created_at, updated_at) VALUES ('w1', 'w1', 'W', 0, 0);
        INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at) VALUES ('s1', 'w1', '{}', 0, 0);
      `)
    })
    const session = { sessionId: 's1', data: 'x' }
    for (const relativeFilePath of ['a.txt', 'b.txt']) {
      files.writeSessionContent({ ...session, kind: 'attachment', relativeFilePath })
    }
    files.writeSessionContent({ ...session, kind: 'note', relativeFilePath: 'one.md' })
    // A session has one note: this one takes the place of "one.md" although its path is another.
    files.writeSessionContent({ ...session, kind: 'note', relativeFilePath: 'two.md', data: 'two' })

    const positions = database.read(connection =>
      connection.prepare('SELECT position FROM session_content_assets ORDER BY position').pluck().all(),
    )
    // Positions count from 0 in the order of writing. The query does not filter by kind, yet the
    // note adds no third entry.
    expect(positions).toEqual([0, 1])
    const read = (kind: 'attachment' | 'note', relativeFilePath: string) =>
      text(files.readSessionContent({ sessionId: 's1', kind, relativeFilePath }))
    expect(read('attachment', 'b.txt')).toBe('x')
    expect(read('note', 'two.md')).toBe('two')
    // Reading goes through the link, which now leads to "two.md", so the older path finds nothing.
    expect(read('note', 'one.md')).toBeUndefined()

    // The session does not exist, so the database refuses the link, and the error reaches the
    // caller.
    expect(() =>
      files.writeSessionContent({ sessionId: 'unknown', kind: 'attachment', relativeFilePath: 'c', data: 'x' }),
    ).toThrow('FOREIGN KEY')
    expect(
      files.readSessionContent({ sessionId: 'unknown', kind: 'attachment', relativeFilePath: 'c' }),
    ).toBeUndefined()
    // The bytes were stored before the link was refused, and they stay. The lookup above still
    // gives undefined because it goes by the link, not by what is on the disk.
    expect(readFileSync(files.resolve('content', 'sessions/unknown/attachments/c'), 'utf8')).toBe('x')
  })
})
