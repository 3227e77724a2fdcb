/*
 * Runs the file resource services against real files in a temporary folder that is made anew for
 * each test. Uploads are written to disk and noted in a map, which the projection asks through
 * stubbed resolvers. Projecting a turn gives references, and these are then copied for a turn,
 * handed to the model as native input, or queried. Several tests change or swap files between
 * those steps, so the order of calls is what they check.
 */
import {
  existsSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import { FileResourceNativeImageOptimizer } from './native-image-optimizer'
import { FileResourceNativeInputResolver } from './native-input-resolver'
import { FileResourceNativeQueryService } from './native-query-service'
import { FileResourceProjectionService } from './projection-service'
import { TurnExecutionWorkspace } from './turn-execution-workspace'

const context = { workspaceId: 'w', sessionId: 's1' }
/**
 * Only the signature, which is enough to be taken for a PNG here. With 'latin1' the first
 * character becomes the single byte 0x89; UTF-8 would make two bytes of it.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
const uploads = new Map<string, { id: string; name: string; mimeType: string; storedPath: string }>()
let folder: string
let indexFile: string
let projection: FileResourceProjectionService

beforeEach(() => {
  // The temporary directory can itself be a link, as on macOS; with its real path, the paths built
  // here equal resolved ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-resources-')))
  indexFile = join(folder, 'index.json')
  vi.stubEnv('KORVANE_RUNTIME_HOME', folder)
  uploads.clear()
  const absolutePath = join(folder, 'delivery')
  writeFileSync(absolutePath, '# Report')
  projection = new FileResourceProjectionService(
    { fileResourceIndexFile: () => indexFile },
    {
      // Ignores the session, so a refusal of another session's upload must come from the
      // projection and not from this lookup.
      resolveSessionUpload: (_sessionId, id) => uploads.get(id),
      resolveMaterial: () => null,
      // Answers for any artifact id with the same file.
      resolveArtifact: () => ({
        absolutePath,
        displayName: 'report.md',
        mimeType: 'text/markdown',
        revision: 'r1',
        status: 'available',
      }),
      resolveDerived: () => null,
    },
  )
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/**
 * The id comes from the number of uploads, so files of the same name stay apart. The name is not
 * part of the stored path, which lets a test use names such as '..'.
 */
function upload(name: string, content: string | Buffer = 'Hello', mimeType = 'text/plain') {
  const id = `upload-${uploads.size}`
  const attachment = { id, name, mimeType, storedPath: join(folder, id) }
  writeFileSync(attachment.storedPath, content)
  uploads.set(id, attachment)
  return attachment
}

const project = (message = '') =>
  projection.projectTurn({ ...context, message, storedAttachments: [...uploads.values()] })
const materialize = (turnId: string, resources: FileResourceRef[]) =>
  new TurnExecutionWorkspace(projection).materializeTurn({
    runtimeWorkspaceId: 'w',
    sessionId: 's1',
    turnId,
    resources,
    context,
  })

it('copies each file once, under a name that stays in the folder, and only for one turn', async () => {
  for (const name of ['..', 'dir/Report.md', `${'长'.repeat(200)}.txt`, 'a?\tb']) upload(name)
  const mention = '[artifact:a1|title=R|kind=markdown]'
  // The repeated mention must give one copy. The stub would find a2 as well, so a missing file is
  // not why it yields none.
  const copies = await materialize('t1', await project(`${mention} and ${mention} [artifact:a2|title=|kind=video]`))
  const paths = copies.map(({ inputPath = '' }) => inputPath)
  // The long name takes 600 bytes in UTF-8 before its extension, more than common file systems
  // allow. The last name gets a suffix: report.md and Report.md would be one file where case
  // doesn't count.
  expect(paths.map(path => basename(path))).toEqual([
    'input',
    'Report.md',
    expect.stringMatching(/^长+\.txt$/),
    'a__b',
    expect.stringMatching(/^report-[\da-f]{10}\.md$/),
  ])
  expect(paths.map(path => statSync(path).mode & 0o777)).toEqual(paths.map(() => 0o444))
  // Starting another turn, even one without files, removes the copies of the one before.
  await materialize('t2', [])
  expect(paths.filter(existsSync)).toEqual([])
})

it('refuses a changed file, and an upload of another session', async () => {
  const { storedPath } = upload('notes.txt')
  const resources = await project()
  writeFileSync(storedPath, 'Hello again')
  await expect(materialize('t1', resources)).rejects.toMatchObject({ code: 'FILE_RESOURCE_CHANGED' })
  const stranger = { ...context, sessionId: 's2' }
  await expect(projection.inspect(resources[0]?.id ?? '', stranger)).rejects.toMatchObject({
    code: 'FILE_RESOURCE_SCOPE_DENIED',
  })
  // A direct request is refused, but a list just leaves out what the session may not see.
  expect(await projection.list(stranger)).toEqual([])
})

it('gives the agent no closed file for which a command exchanges one that was judged', async () => {
  const closed = join(folder, 'closed')
  // The path stays the same but now leads to the closed file.
  const exchange = (path: string) => {
    rmSync(path)
    symlinkSync(closed, path)
  }
  for (const [name, content, type] of [
    ['notes.txt', 'Hello', 'text/plain'],
    ['picture.png', PNG, 'image/png'],
  ] as const) {
    uploads.clear()
    writeFileSync(closed, content)
    const { storedPath } = upload(name, content, type)
    // The closed file has the same size and time, so nothing but its place tells them apart.
    for (const path of [storedPath, closed]) utimesSync(path, 1, 1)
    const resources = await project()
    const [{ id: resourceId = '', revision: expectedRevision = '' } = {}] = resources
    exchange(storedPath)
    await expect(materialize('t1', resources), name).rejects.toThrow('was exchanged')
    await expect(resolveNativeInputs(), name).rejects.toThrow('was exchanged')
    const query = { resourceId, expectedRevision, query: 'text_head', maxResultBytes: 256 } as const
    const answer = new FileResourceNativeQueryService(projection, vi.fn()).query(query, context)
    await expect(answer, name).rejects.toThrow('could not be read')
  }
})

it('tells the user by its name which mentioned file is gone', async () => {
  const message = '[artifact:m1|title=旧价目|kind=file|source=material]'
  const partner = { ...context, businessWorkspaceCode: 'w', storedAttachments: [] }
  // The stub finds no material, so the name can only come from the title in the mention.
  await expect(projection.projectTurn({ ...partner, message })).rejects.toThrow('“旧价目”已经不存在')
})

it('writes the index only for news, keeps its order, and never repairs it', async () => {
  const [gone, changed] = [upload('gone.txt'), upload('changed.txt'), upload('same.txt')]
  await project()
  const { ino } = statSync(indexFile)
  await materialize('t1', await project())
  // Replacing the index with a new file would change its inode number, so an equal number shows
  // that this did not happen.
  expect(statSync(indexFile).ino).toBe(ino)

  rmSync(gone.storedPath)
  writeFileSync(changed.storedPath, 'Changed')
  // Listing refreshes the records: the size goes from 5 bytes for 'Hello' to 7 for 'Changed'. The
  // vanished file is not listed, yet its record stays in the index.
  const listed = [{ displayName: 'same.txt' }, { displayName: 'changed.txt', sizeBytes: 7 }]
  expect(await projection.list(context)).toMatchObject(listed)
  const index = JSON.parse(readFileSync(indexFile, 'utf8'))
  expect(index.resources).toMatchObject([...listed, { displayName: 'gone.txt' }])

  // The first record stands in the index twice, which must be reported and leave the file as it
  // was.
  const corrupt = JSON.stringify({ ...index, resources: [...index.resources, index.resources[0]] })
  writeFileSync(indexFile, corrupt)
  await expect(projection.list(context)).rejects.toThrow('File Resource index is corrupt')
  expect(readFileSync(indexFile, 'utf8')).toBe(corrupt)
})

// Content beats name and type in the first row. The next two have the same bytes, so the name
// decides, and '.csv' outweighs 'text/plain'.
it.each<[string, string | Buffer, string, string]>([
  ['picture.pdf', PNG, 'application/pdf', 'image'],
  ['letter.docx', 'PK\x03\x04', '', 'document'],
  ['things.zip', 'PK\x03\x04', '', 'archive'],
  ['table.csv', 'a,b', 'text/plain', 'spreadsheet'],
  ['data.json', '{}', 'application/json', 'text'],
])('knows what %s is', async (name, content, mimeType, mediaKind) => {
  upload(name, content, mimeType)
  expect(await project()).toMatchObject([{ mediaKind }])
})

/**
 * The image library is replaced: every picture measures 9 by 9, and processing one yields the
 * given bytes.
 */
const resolveNativeInputs = async (encoded = new Uint8Array()) => {
  const images = { getMetadata: async () => ({ width: 9, height: 9 }), process: async () => encoded }
  const optimizer = new FileResourceNativeImageOptimizer(images)
  const resolver = new FileResourceNativeInputResolver(projection, optimizer, vi.fn())
  return resolver.resolve(await project(), context, { allowImages: true })
}

it('hands the model what fits the budget, and says why not the rest', async () => {
  const lines = (bytes: number) => Buffer.alloc(bytes, 'one line\n')
  // Exactly 262,144 bytes still go in whole; one byte more gives a preview. Of the five long files
  // four fit, and the fifth exceeds the budget.
  upload('whole.txt', lines(262_144))
  for (let count = 0; count < 5; count++) upload('long.txt', lines(262_145))
  // Not valid UTF-8: after 0xd6 a continuation byte would have to follow, and 0xd0 is none. The
  // next upload claims to be a PNG but begins like a JPEG.
  upload('old.txt', Buffer.from([0xd6, 0xd0]))
  upload('liar.png', Buffer.from([0xff, 0xd8, 0xff]), 'image/png')
  for (let count = 0; count < 9; count++) upload('small.png', PNG, 'image/png')
  const { inputs, issues } = await resolveNativeInputs()
  const representations = ['complete', ...Array(4).fill('preview'), ...Array(8).fill('original')]
  expect(inputs.map(({ representation }) => representation)).toEqual(representations)
  // A dot doesn't match a line break, so the four issues must stand on separate lines in the order
  // of the uploads. The last is the ninth small picture, as eight are accepted.
  expect(issues.map(({ message }) => message).join('\n')).toMatch(/budget.*\n.*UTF-8.*\n.*signature.*\n.*count/)
})

it('makes large pictures smaller before they outgrow a request', async () => {
  const large = Buffer.concat([PNG, Buffer.alloc(3_900_000)])
  for (let count = 0; count < 8; count++) upload('large.png', large, 'image/png')
  const { inputs } = await resolveNativeInputs(Uint8Array.from([0xff, 0xd8, 0xff]))
  const sizes = inputs.map(input => ('byteLength' in input ? input.byteLength : 0))
  expect(sizes).toHaveLength(8)
  // Base64 makes 4 characters of 3 bytes, so the sizes may add up to just under 22,500,000. Five
  // originals of 3,900,008 bytes fit and six don't, so at least three of the eight must have been
  // made smaller.
  const inBase64 = (4 / 3) * sizes.reduce((sum, size) => sum + size)
  expect(inBase64).toBeLessThan(30_000_000)
})

it('answers a question about the head of a text, for the revision that was asked for', async () => {
  upload('notes.txt')
  const [{ id: resourceId = '', revision: expectedRevision = '' } = {}] = await project()
  const service = new FileResourceNativeQueryService(projection, vi.fn())
  const request = { resourceId, expectedRevision, query: 'text_head', maxResultBytes: 256 } as const
  expect(await service.query(request, context)).toMatchObject({ data: { textHead: 'Hello' }, truncated: false })
  // The file itself is unchanged; an outdated revision in the request is enough for a refusal.
  await expect(service.query({ ...request, expectedRevision: 'old' }, context)).rejects.toThrow('revision changed')
  await expect(service.query({ ...request, query: 'schema_sample' }, context)).rejects.toThrow('unavailable')
})
