/*
 * Builds a knowledge base of 1,000 documents on disk and times questions and imports against it,
 * with the search running in its own thread. The files and the manifest are written directly; a
 * first question, a flush and a refresh then put the search index on disk. After that the thread
 * is replaced, so that the next question shows the cost of a cold start. The remaining questions,
 * the imports and a last refresh run while the event loop of this thread is watched for long
 * holds.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as pause } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { type Measurement, median } from './measurement'

const DOCUMENTS = 1_000
const DOCUMENT_CHARS = 50_000
const IMPORTS = 50

/** Words of uneven frequency: in random characters nothing is ever found, and every search is quick. */
function createProse(): (length: number) => string {
  // A fixed seed makes every run produce the same text. The products stay below 2^53, so they are
  // exact, and the seed never becomes 0, so the result lies strictly between 0 and 1.
  let seed = 1
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647
  }
  // Squaring favours low values: 0.5 becomes 0.25 and picks offset 750, so half of the characters
  // come from the first quarter of the 3,000.
  const character = () => String.fromCharCode(0x4e00 + Math.floor(random() ** 2 * 3_000))
  const words = Array.from(
    { length: 4_000 },
    (_, number) => character() + character() + (number % 4 ? '' : character()),
  )
  return length => {
    const pieces: string[] = []
    for (let size = 0; size < length; size += pieces.at(-1)?.length ?? 0) {
      // Every 90th piece ends a paragraph and every other ninth one gets a comma. The test for 90
      // has to come first, because 89 % 9 is 8 too.
      const ending = pieces.length % 90 === 89 ? '。\n\n' : pieces.length % 9 === 8 ? '，' : ''
      // The exponent makes early words far more frequent: 0.5 gives 4,000 ** 0.5, about 63.2, and
      // so index 62. Half of all picks fall among roughly the first 62 words. The power stays
      // above 1 and below 4,000, so the index is never negative or past the end.
      pieces.push(words[Math.floor(words.length ** random()) - 1] + ending)
    }
    return pieces.join('').slice(0, length)
  }
}

/** The documents were written in this thread. What that has left would be cleared while the program is measured. */
function clearMemory(): void {
  setFlagsFromString('--expose-gc')
  // The flag adds `gc` only to contexts created after it was set, so the function is fetched from
  // a new one.
  runInNewContext('gc')()
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** What a thousand imports leave, without waiting for them. */
async function writeKnowledgeBase(root: string, prose: (length: number) => string): Promise<void> {
  const { buildRawMarkdown, buildSummaryMarkdown } = await import('../main/knowledge/base/pages')
  // Returns the path relative to the root, which is the form the manifest records.
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
    return path
  }
  const sources = Array.from({ length: DOCUMENTS }, (_, number) => {
    // The number keeps titles, and with them the file names, distinct. Six characters need at most
    // three words, too few for the punctuation and line breaks that `prose` inserts later.
    const [title, content] = [`${prose(6)}${number}`, prose(DOCUMENT_CHARS)]
    const sourcePath = write(`knowledge/raw/extracted/${title}.md`, content)
    const subject = { title, topic: '资料', sourcePath, labels: [], tags: {}, keywords: [], permissionTags: [] }
    return {
      ...subject,
      sourceId: `src_${number}`,
      pageIds: [`page_${number}`],
      originalSourcePath: write(`knowledge/raw/uploads/${title}.txt`, content),
      rawPath: write(`knowledge/raw/资料/${title}.md`, buildRawMarkdown(subject, content)),
      wikiPath: write(`knowledge/wiki/summaries/${title}.md`, buildSummaryMarkdown(subject, { kind: 'text', content })),
    }
  })
  const pages = sources.map(({ sourceId, pageIds, wikiPath, title }) => ({
    pageId: pageIds[0],
    path: wikiPath,
    title,
    sourceIds: [sourceId],
  }))
  const manifest = { kind: 'workspace.knowledge', version: 2, updatedAt: new Date().toISOString(), sources, pages }
  write('knowledge/manifests/knowledge.json', JSON.stringify(manifest, null, 2))
}

/** A large knowledge base in the real thread. */
export async function measureKnowledge(): Promise<Measurement[]> {
  // Some of the modules ask for that folder as soon as they are loaded.
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  const { createFileAssetFixture } = await import('../main/store/file-assets/testing')
  const { WorkspaceCacheRepository } = await import('../main/apps/workspaces/workspace-cache-repository')
  const { WorkspaceSessionStorage } = await import('../main/partners/profile/workspace-session-storage')
  const { KnowledgeLibrary } = await import('../main/partners/knowledge/knowledge-library')
  const { callKnowledgeThread, configureKnowledgeThread, endKnowledgeThread } = await import(
    '../main/knowledge/knowledge-base'
  )
  const { KNOWLEDGE_THREAD_FILE, KnowledgeThreadClient } = await import('../main/knowledge/thread-client')
  const { knowledgeQueryTool } = await import('../main/tools/workspace-server/knowledge-tools')
  const { registerGlobalWorkspaceToolCallbacks } = await import(
    '../main/tools/workspace-server/workspace-tool-callbacks'
  )
  // Called twice, each time with a new client, so the second thread starts without anything the
  // first had in memory.
  const startThread = () =>
    configureKnowledgeThread(new KnowledgeThreadClient(resolve(import.meta.dirname, '..', KNOWLEDGE_THREAD_FILE)))

  const { folder, database, files, layout, remove } = createFileAssetFixture()
  const partner = { wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' }
  await new WorkspaceCacheRepository(database, layout.artifactsRootDir).syncWorkspaces([partner])
  const storage = new WorkspaceSessionStorage(database, files)
  const root = storage.getWorkspaceDir('W1')
  const library = new KnowledgeLibrary({
    database,
    files,
    workspaces: { getWorkspaceLocalPath: () => null },
    scopes: { addEnabledSource: code => storage.get(code) },
    python: { defaultRef: () => '', readHealth: () => null },
  })
  registerGlobalWorkspaceToolCallbacks({})
  const tool = knowledgeQueryTool({ sessionId: 's', workspaceRootPath: root })
  const prose = createProse()
  const ask = () =>
    timeOf(async () => {
      const answer = JSON.stringify(
        await tool.handler({ question: prose(40) }, { signal: new AbortController().signal }),
      )
      // An answer that finds nothing would be quick and flatter the result, so it ends the
      // measurement instead.
      if (!answer.includes('snippet')) throw new Error(`Nothing was found: ${answer}`)
    })

  try {
    await writeKnowledgeBase(root, prose)
    const picked = Array.from({ length: IMPORTS }, (_, number) => join(folder, `资料${number}.txt`))
    for (const path of picked) writeFileSync(path, prose(DOCUMENT_CHARS))
    startThread()
    // This first question goes untimed. It and the two calls after it leave the index on disk, and
    // ending the thread makes the next question load it from there.
    await ask()
    await callKnowledgeThread('flushSearchIndexes')
    await library.refreshKnowledgeIndex('W1')
    await endKnowledgeThread()
    startThread()
    const first = await ask()

    clearMemory()
    // Watches the loop of this thread only; work inside the knowledge thread shows up here just
    // when it holds this one up. The values are nanoseconds, hence the division by 1e6 below.
    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    const questions: number[] = []
    for (let round = 0; round < 9; round++) questions.push(await ask())
    const meanwhile: number[] = []
    let isImporting = true
    // Runs alongside the imports. Its first question starts at once, so there is at least one
    // value for the maximum.
    const asking = (async () => {
      for (; isImporting; await pause(2_000)) meanwhile.push(await ask())
    })()
    const importing = await timeOf(async () => {
      for (const path of picked) {
        // Files go in one by one, so the total divided by 50 is the time of a single import. A
        // reported failure is thrown, as it would otherwise count as a fast import.
        const { failed } = await library.importKnowledgeFiles('W1', [path])
        if (failed[0]) throw new Error(failed[0].message)
      }
    })
    // Has to change before `asking` is awaited, or that loop would never end. It notices the
    // change only after its current question and the pause of two seconds.
    isImporting = false
    await asking
    await library.refreshKnowledgeIndex('W1')
    delays.disable()

    // Last, since it fills this thread's memory.
    const plain = await timeOf(() =>
      JSON.parse(readFileSync(join(root, 'knowledge/manifests/search-index.v2.json'), 'utf8')),
    )
    return [
      { name: 'a question to 1,000 documents of 50,000 characters', value: median(questions), limit: 300, unit: 'ms' },
      { name: 'the first one, against reading the index file', value: first / plain, limit: 2, unit: 'times' },
      { name: 'longest hold while it searches, imports and refreshes', value: delays.max / 1e6, limit: 50, unit: 'ms' },
      { name: 'one of 50 imports of a text file there', value: importing / IMPORTS, limit: 500, unit: 'ms' },
      { name: 'the slowest question meanwhile', value: Math.max(...meanwhile), limit: 1_000, unit: 'ms' },
    ]
  } finally {
    // The library stops before its folder and database are removed.
    await library.stop()
    remove()
  }
}
