/*
 * Runs the knowledge library against a real folder and database, from import and search to
 * deletion, authored documents and folders. Each test gets fresh partners and works mostly in
 * workspace W1, whose folder is root. Document reading is replaced by a stub, and cloud parsing by
 * a scripted fetch. Background imports go on after the call returns, so tests poll for their
 * outcome; faults are brought about by spies on the database, the clock or the extraction service.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { endingsOf } from '../../../common/file-kinds'
import type { KnowledgeImportOptions } from '../../../common/knowledge/records'
import { listFiles } from '../../knowledge/base/layout'
import { extractHtmlMarkdown } from '../../knowledge/extraction/html-page'
import { type ParsingScript, scriptedParsingService } from '../../knowledge/extraction/testing/scripted-parsing-service'
import { knowledgeExtractionService } from '../../knowledge/file-extraction'
import { answerKnowledgeQuery } from '../../knowledge/knowledge-base'
import { log } from '../../logging/product-log'
import { onWaitingForRoom } from '../../store/full-disk'
import { openPartners } from '../testing'
import type { KnowledgeLibrary } from './knowledge-library'
import { openKnowledgeLibrary } from './testing'

// Every document is a scan here. The reader is a program of its own, which the journeys run.
vi.mock('../../knowledge/extraction/run-document-worker', () => ({
  // HTML still goes through the real extraction, within this process. Other documents give no
  // text, which is what makes a PDF here count as a scan.
  extractDocumentInChildProcess: async (path: string) => (/\.html?$/.test(path) ? extractHtmlMarkdown(path) : ''),
}))

const TEXT = '退货政策：签收之后七天之内可以无理由退货。'

let partners: Awaited<ReturnType<typeof openPartners>>
let library: KnowledgeLibrary
let root: string
beforeEach(async () => {
  partners = await openPartners()
  library = openKnowledgeLibrary(partners)
  root = partners.service.getWorkspacePath('W1')
})
// The library stops first, since its background imports use the folder and database of partners.
// Restoring the spies matters as well: a clock or transaction left mocked would reach into the
// next test.
afterEach(async () => {
  await library.stop()
  partners.remove()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function put(path: string, content: string): string {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  return path
}
/**
 * Files go to the same picked folder each time, so a name used again overwrites the earlier file
 * before it is imported.
 */
const importFiles = (files: Record<string, string>, options?: KnowledgeImportOptions) =>
  library.importKnowledgeFiles(
    'W1',
    Object.entries(files).map(([name, content]) => put(join(partners.folder, 'picked', name), content)),
    options,
  )
const sources = async () => (await library.listKnowledgeFiles('W1')).sources
/**
 * Snippets are joined into one string: '' means no match, and equality with a single snippet shows
 * that nothing else matched.
 */
const found = async (question: string) =>
  (await answerKnowledgeQuery(root, { question })).matches.map(({ snippet }) => snippet).join()
const tasks = () => partners.rows("SELECT status FROM workspace_knowledge_assets WHERE asset_kind = 'import'").flat()

/**
 * A second call puts a new service in place of the first, with its own list of requests, and
 * rewrites the settings of W1.
 */
function useParser(script: ParsingScript, accessToken = '') {
  const service = scriptedParsingService(script)
  vi.stubGlobal('fetch', service.fetch)
  partners.service.profiles.setKnowledgeSettings('W1', {
    cloudParsing: { enabled: true, provider: 'mineru', endpoint: '', accessToken },
  })
  return service
}

it('finds the text of every kind of file that it reads as text', async () => {
  const endings = endingsOf(({ reading }) => reading === 'text', 'rtf')
  // The marker, such as kindmd in notes.md, tells the files apart in a search. It also makes their
  // bytes differ, as equal bytes would be taken as one source.
  await importFiles(Object.fromEntries(endings.map(ending => [`notes.${ending}`, `${TEXT}编号 kind${ending}`])))
  const lost = []
  // Collected instead of asserted one by one, so that a failure names all the endings that were
  // lost.
  for (const ending of endings) if (!(await found(`kind${ending}`)).includes(`kind${ending}`)) lost.push(ending)
  expect(lost).toEqual([])
})

it('imports in the background, and leaves one source for each file, whatever it is called', async () => {
  // 83 characters of three bytes each and the ending make 253 bytes, just below the 255 that many
  // file systems allow for a name. Any longer prefix put before it would no longer fit.
  const long = '长'.repeat(83)
  const files = {
    '退货.txt': TEXT,
    '换货.txt': `${TEXT}换货`,
    'aux.md': `${TEXT}aux`,
    [`${long}.txt`]: `${TEXT}长`,
    '扫描.pdf': '-',
  }
  const { imported } = await importFiles(files, { background: true })
  expect(imported.map(({ extractionProgress }) => extractionProgress)).toEqual(Array(5).fill(10))
  const states = async () =>
    (await sources()).map(({ title, extractionStatus }) => `${title} ${extractionStatus}`).sort()
  // In the order that sort() gives, by code unit: 扫 is U+626B, 换 U+6362, 退 U+9000 and 长 U+957F.
  // The long title comes back two characters shorter.
  const titles = ['aux extracted', '扫描 ref', '换货 extracted', '退货 extracted', `${long.slice(2)} extracted`]
  await expect.poll(states).toEqual(titles)
  expect(tasks()).toEqual(Array(5).fill('available'))
  expect(await library.listKnowledgeFiles('W1')).toMatchObject({ rawFileCount: 14, wikiPageCount: 5 })
  expect(await found('无理由')).toContain('七天')
  // The other workspace must not find what was imported into W1.
  expect((await answerKnowledgeQuery(partners.service.getWorkspacePath('W2'), { question: '退货' })).matches).toEqual(
    [],
  )
})

it('lists the first files of a long import before the last is there, and all again when their rows are lost', async () => {
  let now = Date.now()
  // Each look at the clock moves it on by two seconds, so steps that depend on elapsed time come
  // due without real waiting.
  vi.spyOn(Date, 'now').mockImplementation(() => (now += 2_000))
  const files = Object.fromEntries(Array.from({ length: 12 }, (_, number) => [`${number}.txt`, `${TEXT}${number}`]))
  const counts = new Set<number>()
  let isImporting = true
  // Cleared on failure too, or the loop below would not end. The await after the loop then reports
  // the error.
  const importing = importFiles(files, { background: true }).finally(() => {
    isImporting = false
  })
  for (; isImporting; await setImmediate()) counts.add((await sources()).length)
  await importing
  // Seeing just 0 and 12 would give two counts. A third proves that a part of the import was
  // listed while the rest was still running.
  expect(counts.size).toBeGreaterThan(2)

  await expect.poll(async () => (await sources()).map(({ queryable }) => queryable)).toEqual(Array(12).fill(true))
  // Removes the rows behind the library's back. The remembered row count no longer fits, so the
  // refresh has to compare all files instead of the changes, of which there are none.
  partners.database.transaction(connection => connection.exec('DELETE FROM workspace_knowledge_assets'))
  expect((await library.refreshKnowledgeIndex('W1')).sourceCount).toBe(12)
})

it('takes the same bytes once, relabels them, hands them to a turn, and deletes all their files', async () => {
  await importFiles({ 'a.txt': TEXT }, { tags: { brand: ['甲'] }, keywords: ['kept'] })
  // The same bytes under another name lead to the existing source, which keeps its path and title.
  // The new labels replace the tags, while the keywords, not given this time, stay.
  const { imported } = await importFiles({ 'b.txt': TEXT }, { labels: ['售后'] })
  expect(imported[0]?.uploadedPath).toBe('knowledge/raw/uploads/a.txt')
  const [source = expect.fail('Nothing is listed.'), ...others] = await sources()
  expect([source.labels, source.tags, source.keywords, others]).toEqual([['售后'], undefined, ['kept'], []])
  // Strict equality also rejects additional fields, so the overview has to keep to these five.
  expect((await library.listKnowledgeOverview('W1')).uploaded.sources).toStrictEqual([
    { id: source.id, title: 'a', labels: ['售后'], queryable: true, extractionStatus: 'extracted' },
  ])
  expect((await answerKnowledgeQuery(root, { question: '七天', labels: ['售后'] })).status).toBe('ok')
  const original = await library.resolveKnowledgeSourceOriginal('W1', source.id)
  expect(readFileSync(original?.absolutePath ?? '', 'utf8')).toContain(TEXT)

  expect((await library.deleteKnowledgeSource('W1', source.id)).removedPaths).toHaveLength(4)
  expect([await found('七天'), await sources(), listFiles(root, 'knowledge/raw')]).toEqual(['', [], []])
})

it('advises a token for a long scan, reads it once there is one, and tells the token to nobody', async () => {
  // Set up before the first import, so that the check at the end covers the log of both rounds.
  const logged = [vi.spyOn(log, 'info'), vi.spyOn(log, 'warn')]
  useParser({ pageLimit: true })
  const advice = (await importFiles({ '扫描.pdf': 'scan' }, { labels: ['合同'] })).imported[0]?.extractionReason
  expect(advice).toContain('填写 MinerU 访问令牌')

  const { requests } = useParser({ pageLimit: true }, 'own-token')
  // The scan has the same bytes as before and is given no labels, yet it must be read now and keep
  // 合同 from the first import.
  await importFiles({ '扫描.pdf': 'scan', '空白.docx': 'no text' }, { background: true })
  const read = { extractionStatus: 'cloud_extracted' }
  await expect.poll(sources).toMatchObject([read, { ...read, title: '扫描', labels: ['合同'] }])
  expect(await found('保修期')).toContain('三十六个月')
  // The token may go along with requests to /api/v4/ and with no others.
  expect(requests.filter(({ authorization, url }) => authorization && !url.includes('/api/v4/'))).toEqual([])
  const audit = partners.rows("SELECT details_json FROM audit_events WHERE event_type = 'knowledge.cloud-parsing'")
  expect(audit).toHaveLength(10)
  expect(JSON.stringify([audit, logged.map(({ mock }) => mock.calls)])).not.toMatch(/own-token|扫描/)
})

it('stops the import of a source that is deleted, and fails those that a quit cut off', async () => {
  const { requests } = useParser({ silence: 'request' })
  const { imported } = await importFiles({ 'a.pdf': 'one', 'b.pdf': 'two', 'c.txt': TEXT }, { background: true })
  await expect.poll(() => requests.length).toBe(1)
  // The source is named by its upload path here, by its id in other tests. Its request gets no
  // answer, so the second request shows that the deletion let the next import go ahead.
  await library.deleteKnowledgeSource('W1', imported[0]?.uploadedPath ?? '')
  await expect.poll(() => requests.length).toBe(2)
  await library.stop()

  // A second library over the same partners plays the restart after a quit.
  library = openKnowledgeLibrary(partners)
  await library.failInterruptedImports()
  const cutOff = { extractionStatus: 'failed', extractionReason: '导入被中断，请重新导入。' }
  expect(await sources()).toMatchObject([cutOff, cutOff])
  // Three tasks but two sources: the task of the deleted a.pdf is still on record, and counts as
  // failed.
  expect(tasks()).toEqual(['failed', 'failed', 'failed'])

  // Imported twice to show that a new try takes the place of the failed source and that a repeat
  // adds none. The length is checked apart, because arrayContaining would accept more entries.
  for (const _ of [1, 2]) await importFiles({ 'c.txt': TEXT }, { background: true })
  const states = async () => (await sources()).map(({ title, extractionStatus }) => `${title} ${extractionStatus}`)
  await expect.poll(states).toEqual(expect.arrayContaining(['b failed', 'c extracted']))
  expect(await states()).toHaveLength(2)
})

it('ends an import that met a full disk in plain words, once there is room', async () => {
  const fullDisk = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
  // Resolves once the extraction has begun, with the function that makes it fail. The test can
  // thus choose the moment of the failure.
  const extracting = new Promise<(error: Error) => void>(begin => {
    vi.spyOn(knowledgeExtractionService, 'extract').mockImplementation(() => new Promise((_, fail) => begin(fail)))
  })
  await importFiles({ 'a.txt': TEXT }, { background: true })
  const failExtraction = await extracting
  // Mocked only after the import has begun, as its start has to reach the database. From here on
  // the failure itself cannot be recorded either.
  const write = vi.spyOn(partners.database, 'transaction').mockImplementation(() => {
    throw fullDisk
  })
  failExtraction(fullDisk)
  // The listener is added in the same turn as the failure, before any handler of the rejection can
  // run, so the signal is not missed. Room returns only after a write has been refused.
  await new Promise<void>(onWaitingForRoom)
  write.mockRestore()
  await expect.poll(sources).toMatchObject([{ extractionReason: expect.stringContaining('磁盘空间不足') }])
})

it("lists and deletes a template's sources and files without a record, and nothing outside", async () => {
  await importFiles({ 'pricing.txt': TEXT })
  const outside = put(join(root, 'AGENTS.md'), 'kept')
  // The wiki path turns out to mean knowledge/wiki/templates/s/t.md. Placed likewise, the raw path
  // starts in knowledge/raw/templates/s, and four steps up lead to AGENTS.md in the root, which a
  // deletion must leave alone.
  const template = { wikiPath: 'knowledge/wiki/t.md', rawPath: 'knowledge/raw/../../../../AGENTS.md' }
  put(join(root, 'knowledge/manifests/templates/s/knowledge.json'), JSON.stringify({ sources: [template] }))
  const legacy = ['knowledge/raw/2024-05-01-pricing-summary.md', 'knowledge/wiki/pricing.md']
  for (const path of [...legacy, 'knowledge/wiki/templates/s/t.md', 'knowledge/raw/x.tmp']) put(join(root, path), '旧')
  // The import, the template's entry and the legacy pair make three. The dated summary and the
  // wiki page count as one source, and x.tmp as none.
  expect((await library.refreshKnowledgeIndex('W1')).sourceCount).toBe(3)

  const id = 'knowledge/manifests/templates/s/knowledge.json#knowledge-1'
  await expect(library.updateKnowledgeSourceMetadata('W1', id, {})).rejects.toThrow('模板知识')
  await expect(library.deleteKnowledgeSource('W1', 'knowledge/wiki/index.md')).rejects.toThrow('未找到')
  expect((await library.deleteKnowledgeSource('W1', id)).removedPaths).toEqual(['knowledge/wiki/templates/s/t.md'])
  expect((await library.deleteKnowledgeSource('W1', 'legacy:pricing')).removedPaths).toEqual(legacy)
  expect([readFileSync(outside, 'utf8'), (await sources()).length]).toEqual(['kept', 1])
})

it('searches a document as it was published, and refuses a save from an older state', async () => {
  const { id, updatedAt: first } = library.createKnowledgeDocument('W1', { title: ' 价  格 ' })
  const publication = library.syncKnowledgeDocument('W1', id, { contentMarkdown: '扳手十八元', baseUpdatedAt: first })
  expect(await publication).toMatchObject({ title: '价 格', status: 'synced' })
  // A new order leaves the document synced, while new content makes it dirty. Search keeps giving
  // the published eighteen until the next sync.
  expect((await library.saveKnowledgeDocument('W1', id, { order: 2 })).status).toBe('synced')
  const edited = await library.saveKnowledgeDocument('W1', id, { contentMarkdown: '扳手二十元' })
  expect([edited.status, await found('扳手')]).toEqual(['dirty', expect.stringContaining('十八元')])
  // The state called first is older than the saves since, so the title must be refused. The next
  // check shows that the refusal changed nothing.
  await expect(library.saveKnowledgeDocument('W1', id, { title: 'x', baseUpdatedAt: first })).rejects.toThrow(
    '别处修改',
  )
  expect(library.getKnowledgeDocument('W1', id)).toEqual(edited)
  expect(() => library.getKnowledgeDocument('W2', id)).toThrow('未找到知识库文档')

  await library.syncKnowledgeDocument('W1', id)
  expect(await found('扳手')).toBe('扳手二十元')
  expect(await library.listKnowledgeLibrary('W1')).toMatchObject({ sourceCount: 0, documentCount: 1 })
  await library.deleteKnowledgeDocument('W1', id)
  expect([await found('扳手'), listFiles(root, 'knowledge/authored')]).toEqual(['', []])
})

it('leaves nothing to be found of a document whose only publication was cut off', async () => {
  const { id } = library.createKnowledgeDocument('W1', {})
  await library.saveKnowledgeDocument('W1', id, { contentMarkdown: '扳手十八元' })
  // Fails one transaction, that of the sync, as the draft is already saved. The text can be found
  // afterwards although the sync was rejected, so deleting the document has to clear what was
  // published as well.
  vi.spyOn(partners.database, 'transaction').mockImplementationOnce(() => {
    throw new Error('cut off')
  })
  await expect(library.syncKnowledgeDocument('W1', id)).rejects.toThrow('cut off')
  expect(await found('扳手')).toBe('扳手十八元')
  await library.deleteKnowledgeDocument('W1', id)
  expect(await found('扳手')).toBe('')
})

it('publishes and imports nothing over a damaged manifest', async () => {
  // Cut off in the middle, so it cannot be parsed. The sync rejects and the import reports the
  // file under failed, but both must leave these bytes as they are.
  const manifest = put(join(root, 'knowledge/manifests/knowledge.json'), '{"sources": [')
  const { id } = library.createKnowledgeDocument('W1', {})
  await expect(library.syncKnowledgeDocument('W1', id)).rejects.toThrow()
  expect((await importFiles({ 'a.txt': TEXT })).failed).toHaveLength(1)
  expect([readFileSync(manifest, 'utf8'), await sources()]).toEqual(['{"sources": [', []])
})

it('keeps the folders a tree', () => {
  // A blank name gets the default one, and an unknown parent puts the folder at the top.
  const top = library.createKnowledgeFolder('W1', { name: ' ', parentId: 'unknown' })
  const child = library.createKnowledgeFolder('W1', { parentId: top.id })
  library.createKnowledgeDocument('W1', { folderId: child.id })
  expect(library.updateKnowledgeFolder('W1', top.id, { order: 2.5 })).toMatchObject({
    name: '未命名文件夹',
    parentId: null,
  })
  // One more than the 2.5 just given to the other top folder.
  expect(library.createKnowledgeFolder('W1', {}).order).toBe(3.5)
  expect(() => library.updateKnowledgeFolder('W1', top.id, { parentId: top.id })).toThrow('自身下面')
  expect(() => library.updateKnowledgeFolder('W1', top.id, { parentId: child.id })).toThrow('子文件夹下面')
  expect(() => library.deleteKnowledgeFolder('W1', top.id)).toThrow('子文件夹')
  expect(() => library.deleteKnowledgeFolder('W1', child.id)).toThrow('文档')
})

it('reads older documents anew, once, and keeps their ids and labels', async () => {
  await importFiles({ '价目.txt': '每箱 100-\n200 元', '退货.txt': '退货：7天' }, { labels: ['零售'] })
  const manifest = join(root, 'knowledge/manifests/knowledge.json')
  const before = (await library.listKnowledgeFiles('W1')).sources
  const extracted = join(root, before.find(({ title }) => title === '价目')?.extractedPath ?? '')
  // Recreates what an older reader left: the hyphen at the line break was dropped, turning 100-200
  // into 100200. The lowered readers number in the manifest marks both sources as due.
  writeFileSync(extracted, '# 价目.txt\n\n每箱 100200 元\n')
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replace(/"readers": \d+/g, '"readers": 1'))

  await library.rereadDocuments()
  const after = (await library.listKnowledgeFiles('W1')).sources
  const identity = ({ id, title, labels }: (typeof after)[number]) => ({ id, title, labels })
  expect(after.map(identity)).toEqual(expect.arrayContaining(before.map(identity)))
  expect(after).toHaveLength(2)
  expect(readFileSync(extracted, 'utf8')).toContain('每箱 100-200 元')
  expect(await found('退货')).toContain('7天')
  // The spy starts after the first rereading, so any call it sees would mean that documents
  // already brought up to date are read again.
  const read = vi.spyOn(knowledgeExtractionService, 'extract')
  await library.rereadDocuments()
  expect(read).not.toHaveBeenCalled()
})
