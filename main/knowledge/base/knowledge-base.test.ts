/*
 * Runs the knowledge base on real files: each test ingests into a fresh temporary root and then
 * looks at the pages, the manifest, the search index, the answers or the lint report. `folder`
 * encloses `root`, so it also has room for copies and for files that must count as outside. The
 * search index reaches the disk later than the pages, so tests flush before they copy the root or
 * edit the index file. A copy has another path, and therefore starts from its files and not from
 * what is in memory for the first root.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { readSearchIndex } from './index-file'
import { ingestKnowledgeSource, type KnowledgeIngestInput } from './ingest'
import { listFiles, RELATIVE_PATHS } from './layout'
import { lintKnowledgeBase } from './lint'
import { readKnowledgeManifest } from './manifest'
import { today } from './pages'
import { answerKnowledgeQuery, queryKnowledgeBase } from './query'
import { flushSearchIndexes, renewOutdatedSearchIndex } from './search-index'

let [folder, root] = ['', '']
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-knowledge-'))
  root = mkdtempSync(join(folder, 'root-'))
})
afterEach(async () => {
  // A write that is still pending would otherwise meet a folder that is being removed.
  await flushSearchIndexes()
  rmSync(folder, { recursive: true })
})

function ingest(name: string, text: string, input: KnowledgeIngestInput = {}) {
  writeFileSync(join(root, name), text)
  // `input` is spread last, so a test can also replace `sourcePath`.
  return ingestKnowledgeSource(root, { sourcePath: name, ...input })
}
const read = (path: string) => readFileSync(join(root, path), 'utf8')
const snippets = (question: string) => queryKnowledgeBase(root, { question }).matches.map(({ snippet }) => snippet)
const lintCodes = async (fix = false) => (await lintKnowledgeBase(root, { fix })).issues.map(({ code }) => code)

it('writes the pages of a document, and searches its text', async () => {
  const input = { title: 'naïve Café', extractionStatus: 'extracted' } as const
  // The text has a byte order mark, CRLF line ends, a word split by a hyphen, trailing spaces and
  // surplus blank lines. The raw page must show 'cooperate' and single blank lines, and the labels
  // 'A ' and 'a' must become one.
  const { paths } = ingest('a.md', '\uFEFFco-\r\noperate  \n\n\n\n## 退货\n七天', {
    ...input,
    labels: ['A ', 'a'],
    keywords: ['k'],
  })
  const date = today()
  expect(read(paths.raw)).toBe(
    `---\ntitle: "naïve Café"\ntopic: "general"\ntags: ["A"]\nkeywords: ["k"]\nsource_path: "a.md"\ningested: ${date}\n---\n\n# naïve Café\n\ncooperate\n\n## 退货\n七天\n`,
  )
  expect(read(paths.wiki)).toContain(
    '- 提取状态：已提取\n- 主题：general\n\n## 文档结构\n\n- 退货\n\n## 关键片段\n\n### 开头\n\n- cooperate\n\n### 退货\n\n- 七天\n\n## 后续整理建议',
  )
  expect(read(paths.index)).toContain(`## 已整理资料\n\n- [naïve Café](summaries/nai-ve-cafe.md) — general — ${date}\n`)
  expect(await lintCodes()).toEqual([])
  const stored = JSON.parse(read(paths.searchIndex))
  // The index file is written in pieces, page by page. This holds the pieces to the very text that
  // one `JSON.stringify` call gives, plus a line end.
  expect(read(paths.searchIndex)).toBe(`${JSON.stringify(stored, null, 2)}\n`)
  // The summary repeats parts of the document, so only the raw page may have chunks.
  expect(new Set(readSearchIndex(root)?.chunks.map(({ path }) => path))).toEqual(new Set([paths.raw]))
})

it('finds the last row of a list, and after a second ingest only its new price', async () => {
  // 5,000 rows of six characters put the last row behind 30,000 others. Each emoji takes two
  // UTF-16 units, so a cut at a wrong unit near the row leaves half of one.
  const list = (price: string) => `${'螺丝,1元\n'.repeat(5_000)}${'😀'.repeat(60)}末行扳手,${price}!${'😀'.repeat(200)}`
  const first = ingest('价目表.csv', list('十八元'))
  const second = ingest('价目表.csv', list('二十元'))
  expect(second.source.createdAt).toBe(first.source.createdAt)
  const found = snippets('末行扳手').join()
  expect(found).toContain('二十元')
  // With the `u` flag, `\p{Surrogate}` matches only a lone half, not a whole emoji.
  expect(found).not.toMatch(/十八元|\p{Surrogate}/u)
  // The second ingest finds the names taken and writes numbered ones, then removes the first pair.
  // One raw page and one summary must be left.
  expect([...listFiles(root, RELATIVE_PATHS.raw), ...listFiles(root, RELATIVE_PATHS.summaries)]).toEqual([
    second.paths.raw,
    second.paths.wiki,
  ])
  expect(await lintCodes()).toEqual([])
})

it('shows the answer in a long section, and not its heading', () => {
  // 19 characters, 15 times, make 285 on each side of the answer, so a snippet from the start of
  // the section alone would miss it.
  const smallTalk = '大家互相帮助，保持沟通，有事随时反馈。'.repeat(15)
  ingest('handbook.md', `# 员工手册\n\n## 年假\n\n${smallTalk}每人每年有五天年假。${smallTalk}`, { title: '员工手册' })
  expect(snippets('年假')[0]).toContain('五天年假')
  expect(snippets('员工手册')).not.toContain('# 员工手册')
})

it('shows more than one part of a short document', () => {
  // The opening sentence shares more words with the question than the one with the amount, and 15
  // clauses lie between them. One snippet around the best match would not show the sum.
  const clauses = (from: number) =>
    Array.from({ length: 15 }, (_, number) => `第${from + number}条双方应当按照约定履行各自的义务。`).join('')
  ingest('合同.txt', `每个月应付的租金逾期，按日计息。${clauses(1)}租金为18500元。${clauses(16)}`)
  expect(snippets('每个月租金多少').join()).toContain('18500元')
})

it('filters by labels, tags and scope', () => {
  ingest('a.md', '退货政策 one', { labels: ['售后'], tags: { docType: ['FAQ'] } })
  const { source } = ingest('b.md', '退货政策 two')
  const titles = (filter: object) =>
    queryKnowledgeBase(root, { question: '退货', ...filter }).citations.map(c => c.title)
  // The tag was given as 'FAQ' and is found as 'faq', both as a tag and as a scope.
  expect([{ labels: ['售后'] }, { tags: { docType: ['faq'] } }, { scope: 'faq' }].map(titles)).toEqual([
    ['a'],
    ['a'],
    ['a'],
  ])
  // A blank scope filters nothing, while an unknown label finds nothing.
  expect([{ sourceIds: [source.id] }, { scope: ' ' }, { labels: ['无'] }].map(titles)).toEqual([['b'], ['a', 'b'], []])
})

it('keeps the index current through a placeholder, and mends a stale one only when asked to answer', async () => {
  ingest('a.md', '退货政策')
  const { updatedAt } = readKnowledgeManifest(root)
  ingest('b.md', '退货地址', { extractionStatus: 'processing', queryable: false })
  // A page with front matter alone has no text to search, so it must not make the index stale.
  writeFileSync(join(root, 'knowledge/wiki/empty.md'), '---\ntitle: nothing\n---\n')
  expect(readKnowledgeManifest(root).updatedAt).toBe(updatedAt)
  await flushSearchIndexes()

  const copy = join(folder, 'copy')
  cpSync(root, copy, { recursive: true })
  root = copy
  writeFileSync(join(root, 'knowledge/wiki/by-hand.md'), '# 手写\n退货电话')
  // The page written by hand makes the copy's index stale. A plain query then returns nothing,
  // while answering mends the index first and finds both pages.
  expect(snippets('退货')).toEqual([])
  expect(answerKnowledgeQuery(root, { question: '退货' }).citations.map(({ title }) => title)).toEqual(['a', '手写'])
})

it('cuts the pages anew for an index that was made by other rules', async () => {
  ingest('a.csv', '货品,库存\n茶壶,12')
  await flushSearchIndexes()
  const copy = join(folder, 'copy')
  // The times are kept, so the number of the rules is the only sign that the index is old.
  cpSync(root, copy, { recursive: true, preserveTimestamps: true })
  root = copy
  // The column name is also taken out of the stored chunk. It can come back only if the page
  // itself is cut again.
  const index = read(RELATIVE_PATHS.searchIndex)
    .replace(/"rules": \d+/, '"rules": 1')
    .replace('库存: 12', '12')
  writeFileSync(join(root, RELATIVE_PATHS.searchIndex), index)
  renewOutdatedSearchIndex(root)
  expect(snippets('茶壶')[0]).toContain('库存: 12')
})

it('gives no weight to characters that only meet where two words do', () => {
  // '植从' stands in the question and in the first text, but only because '移植' and '从' meet there.
  // If it counted as a word, the first text would win over the one that names the version.
  const texts = ['该移植从未发布', '移植在版本六里提供', '移植由志愿者维护', '新版本的说明']
  for (const [number, text] of texts.entries()) ingest(`${number}.txt`, text)
  expect(snippets('移植从哪个版本开始')[0]).toContain('版本六')
})

it('reports a file as the reference that it has become', () => {
  // The caller claims extracted text, but a file of this length is only kept as a reference.
  const { source } = ingest('big.txt', 'x'.repeat(1_000_001), { extractionStatus: 'extracted', queryable: true })
  expect(source).toMatchObject({ status: 'ref', extractionStatus: 'ref', queryable: false })
})

it('writes nothing for a path outside, or beside a manifest that cannot be read', () => {
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  symlinkSync(folder, join(root, 'link'))
  // Three ways out: upwards, through a linked folder, and by an absolute path.
  for (const sourcePath of ['../secret.txt', 'link/secret.txt', join(folder, 'secret.txt')]) {
    expect(() => ingestKnowledgeSource(root, { sourcePath })).toThrow('outside the current workspace')
  }
  writeFileSync(join(root, '.env'), 'secret')
  symlinkSync(join(root, '.env'), join(root, 'notes.md'))
  // This link stays inside the workspace, so containment alone would let it pass.
  expect(() => ingestKnowledgeSource(root, { sourcePath: 'notes.md', isWithoutLinks: true })).toThrow('was exchanged')
  ingest('a.md', 'one')
  const files = listFiles(root, RELATIVE_PATHS.wiki)
  writeFileSync(join(root, RELATIVE_PATHS.manifest), '{"kind":"workspace.knowledge","version":1}')
  expect(() => ingest('b.md', 'two')).toThrow('obsolete')
  // The manifest is read before the pages are written, so the failed ingest leaves no page behind.
  expect(listFiles(root, RELATIVE_PATHS.wiki)).toEqual(files)
})

it('names what is wrong with folders, manifest and chunks, and repairs the index', async () => {
  const missing = Array(4).fill('missing_directory')
  expect(await lintCodes()).toEqual(['invalid_manifest_version', ...missing, 'missing_search_index'])
  // With `fix` the folders and the manifest are made before the checks, so they are no longer
  // reported. The search index is rebuilt after the checks and is still listed.
  expect(await lintCodes(true)).toEqual(['missing_search_index'])
  ingest('a.md', '退货政策')
  await flushSearchIndexes()
  const change = (path: string, from: string, to: string) =>
    writeFileSync(join(root, path), read(path).replace(from, to))
  // The text changes but its stored hash does not.
  change(RELATIVE_PATHS.searchIndex, '退货政策', '换货政策')
  // 'color' is not a known field; 'brand' is one, but its value is blank.
  change(RELATIVE_PATHS.manifest, '"tags": {}', '"tags": { "color": [], "brand": [""] }')
  expect(await lintCodes(true)).toEqual(['invalid_tag_field', 'invalid_tag_value', 'chunk_text_hash_mismatch'])
  // The rebuild replaces the chunk, but the faulty tags in the manifest are left as they are and
  // reported again.
  expect(await lintCodes()).toEqual(['invalid_tag_field', 'invalid_tag_value'])
})
