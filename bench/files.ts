/*
 * Measures three kinds of work with files, one after another in one temporary folder: preparing
 * attachments for a turn, reading the text of documents and importing videos. Each is judged by a
 * time, by a ratio against a plain process, or by how long it holds the event loop. Services that
 * are imported inside the functions are loaded there because `measureFiles` has to set the
 * configuration folder first. Each part checks or prepares its own input, so none needs the
 * results of another.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { promisify } from 'node:util'
import { pdfOf, zipOf } from '../main/knowledge/extraction/testing'
import { DOCUMENT_WORKER_FILE, runDocumentWorker } from '../platform/document-worker'
import { inTemporaryFolder, type Measurement, median } from './measurement'

const ROOT = resolve(import.meta.dirname, '..')
const MEGABYTE = 1024 * 1024
/**
 * Fills the test files and later proves that they were read. It goes into XML and into a PDF
 * string without escaping, so it must stay free of `<`, `&`, backslashes and unpaired brackets.
 */
const SENTENCE = 'The quarterly figures of the eastern region are better than planned.'

/**
 * Has to run in the project's root: both the import and the relative path of the fonts are
 * resolved from the working directory. `process.argv[1]` is the PDF, as `-e` leaves no script path
 * in the list.
 */
const LIBRARY_LOOP = `
const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
const data = new Uint8Array((await import('node:fs')).readFileSync(process.argv[1]))
const pdf = await getDocument({ data, verbosity: 0, standardFontDataUrl: 'node_modules/pdfjs-dist/standard_fonts/' }).promise
for (let page = 1; page <= pdf.numPages; page++) await (await pdf.getPage(page)).getTextContent()`

/** What files cost a turn, and the rest of the application. */
export async function measureFiles(): Promise<Measurement[]> {
  // Some of the modules ask for that folder as soon as they are loaded.
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  // The entries are awaited in order, so no measurement runs beside another and disturbs it.
  return inTemporaryFolder(async folder => [
    await measureFurtherTurn(folder),
    ...(await measureDocuments(folder)),
    await measureImport(folder),
  ])
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/**
 * The two are timed directly after each other and divided pair by pair, so a slow spell of the
 * machine tends to touch both sides. Runs of 300 ms against 200 ms give 1.5, and one odd pair
 * hardly moves the median.
 */
async function ratioOf(runs: number, ours: () => Promise<unknown>, plain: () => Promise<unknown>): Promise<number> {
  const ratios: number[] = []
  for (let run = 0; run < runs; run++) ratios.push((await timeOf(ours)) / (await timeOf(plain)))
  return median(ratios)
}

/**
 * Sees only the event loop of this process. Work in a child process counts merely by what it makes
 * this side do, such as taking in its output. The maximum comes in nanoseconds.
 */
async function longestHold(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await work()
  delays.disable()
  return delays.max / 1e6
}

/** All that is done for a turn's files before its agent starts. */
async function measureFurtherTurn(folder: string): Promise<Measurement> {
  const { FileResourceProjectionService } = await import('../main/knowledge/file-resources/projection-service')
  const { TurnExecutionWorkspace } = await import('../main/knowledge/file-resources/turn-execution-workspace')
  const { FileResourceNativeInputResolver } = await import('../main/knowledge/file-resources/native-input-resolver')
  const { FileResourceNativeImageOptimizer } = await import('../main/knowledge/file-resources/native-image-optimizer')
  const { nativeImageProcessor } = await import('../main/desktop/images')
  const indexFile = join(folder, 'index.json')
  const nothing = () => undefined
  // Only uploads of the session can be resolved here. An upload's id is its file name in the
  // folder as well, which is why the files below are written under their ids.
  const projection = new FileResourceProjectionService(
    { fileResourceIndexFile: () => indexFile },
    {
      resolveSessionUpload: (_, id) => ({ id, name: id, mimeType: 'text/plain', storedPath: join(folder, id) }),
      resolveMaterial: nothing,
      resolveArtifact: nothing,
      resolveDerived: nothing,
    },
  )
  const optimizer = new FileResourceNativeImageOptimizer(nativeImageProcessor)
  const resolver = new FileResourceNativeInputResolver(projection, optimizer, nothing)
  const storedAttachments = [1, 2, 3, 4, 5].map(number => ({ id: `${number}.txt` }))
  // `Buffer.alloc` repeats the sentence until exactly 1 MB is full, cutting the last one where it
  // ends.
  for (const { id } of storedAttachments) writeFileSync(join(folder, id), Buffer.alloc(MEGABYTE, `${SENTENCE}\n`))
  const context = { workspaceId: 'w', sessionId: 's' }
  // The three steps feed each other: the projected resources become copies in the turn's
  // workspace, and the resolver works on those copies.
  async function prepare(turnId: string) {
    const resources = await projection.projectTurn({ ...context, message: '', storedAttachments })
    const turn = { runtimeWorkspaceId: 'w', sessionId: 's', turnId, resources, context }
    const copies = await new TurnExecutionWorkspace(projection).materializeTurn(turn)
    await resolver.resolve(copies, context, { allowImages: true })
  }

  // Remembered because the variable belongs to the whole process and later measurements run in it
  // too.
  const { KORVANE_RUNTIME_HOME: ownHome } = process.env
  process.env.KORVANE_RUNTIME_HOME = folder
  try {
    // This turn is not timed. It makes the service write the index, whose first record then serves
    // as the pattern for the others.
    await prepare('first')
    const index = JSON.parse(readFileSync(indexFile, 'utf8'))
    // Counting starts at 5 because five files are there already; the numbers 5 to 4,999 add 4,995
    // records and make 5,000. Each gets its own id and origin.
    for (let number = 5; number < 5_000; number++) {
      index.resources.push({ ...index.resources[0], id: `r${number}`, origin: { kind: 'artifact', id: `a${number}` } })
    }
    writeFileSync(indexFile, JSON.stringify(index))
    const times: number[] = []
    // Every round has a turn id of its own, so each prepares a new turn over the full index.
    for (let turn = 0; turn < 9; turn++) times.push(await timeOf(() => prepare(`turn-${turn}`)))
    return {
      name: 'five files of 1 MB for a further turn, 5,000 records',
      value: median(times),
      limit: 100,
      unit: 'ms',
    }
  } finally {
    // Assigning `undefined` to an environment variable would store the word "undefined", so a
    // variable that was not set has to be deleted.
    if (ownHome === undefined) delete process.env.KORVANE_RUNTIME_HOME
    else process.env.KORVANE_RUNTIME_HOME = ownHome
  }
}

async function measureDocuments(folder: string): Promise<Measurement[]> {
  const [word, pdf] = [join(folder, 'report.docx'), join(folder, 'book.pdf')]
  // 20 pages of 45 lines are counted as 900 paragraphs with one sentence each.
  writeFileSync(word, zipOf({ 'word/document.xml': `<w:p><w:r><w:t>${SENTENCE}</w:t></w:r></w:p>`.repeat(20 * 45) }))
  // Each of the 1,000 pages shows ten lines. `TL` sets the distance between lines, and the
  // operator `'` moves down by it before it shows its string.
  writeFileSync(pdf, pdfOf(Array(1_000).fill(`BT /F1 9 Tf 12 TL 50 800 Td ${`(${SENTENCE}) ' `.repeat(10)}ET`)))
  const node = (...input: string[]) => promisify(execFile)(process.execPath, input, { cwd: ROOT })
  async function read(path: string) {
    const run = await runDocumentWorker(join(ROOT, DOCUMENT_WORKER_FILE), path)
    // A worker that gives up early would otherwise count as a fast one.
    if (run.end !== 'text' || !run.markdown.includes(SENTENCE)) throw new Error(`${path} was not read: ${run.end}`)
  }
  // An empty program costs just the start of Node, so this ratio tells how much the reading adds
  // to a process. `bind` fixes the path, because `ratioOf` calls its work without arguments.
  const wordRatio = await ratioOf(9, read.bind(null, word), () => node('-e', ''))
  const pdfRatio = await ratioOf(3, read.bind(null, pdf), () => node('--input-type=module', '-e', LIBRARY_LOOP, pdf))
  // The hold is taken from one more reading of the PDF, apart from those that made the ratio.
  return [
    { name: 'text of 20 pages of Word, against a bare process', value: wordRatio, limit: 3, unit: 'times' },
    { name: "text of 1,000 PDF pages, against the library's own loop", value: pdfRatio, limit: 1.5, unit: 'times' },
    { name: 'longest hold while that PDF is read', value: await longestHold(() => read(pdf)), limit: 50, unit: 'ms' },
  ]
}

async function measureImport(folder: string): Promise<Measurement> {
  const { createFileAssetFixture } = await import('../main/store/file-assets/testing')
  const { WorkspaceCacheRepository } = await import('../main/apps/workspaces/workspace-cache-repository')
  const { WorkspaceSessionStorage } = await import('../main/partners/profile/workspace-session-storage')
  const { WorkspaceMaterialLibraryStore } = await import('../main/partners/materials/material-library-store')
  const { database, files, layout, remove } = createFileAssetFixture()
  try {
    const partner = { wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' }
    // The partner has to be in the database before its workspace can be resolved by the code `W1`;
    // the id found there is what the library is opened with.
    await new WorkspaceCacheRepository(database, layout.artifactsRootDir).syncWorkspaces([partner])
    const { id } = new WorkspaceSessionStorage(database, files).resolveWorkspace('W1')
    const videos = [1, 2, 3, 4].map(number => join(folder, `${number}.mp4`))
    // 999 random bytes are repeated up to 50 MB. That is quick to make, and still each of the four
    // files has different content.
    for (const video of videos) writeFileSync(video, Buffer.alloc(50 * MEGABYTE, randomBytes(999)))
    const value = await longestHold(async () => {
      // Files that could not be imported are listed in the result. The first one is raised as an
      // error, as skipped files would make the hold look short.
      const { failed } = await new WorkspaceMaterialLibraryStore(database, files, id, 'W1').importFiles(videos, {})
      if (failed[0]) throw new Error(failed[0].reason)
    })
    return { name: 'longest hold while 200 MB of materials are imported', value, limit: 50, unit: 'ms' }
  } finally {
    // Runs after a failed import too, so the fixture does not outlive the measurement.
    remove()
  }
}
