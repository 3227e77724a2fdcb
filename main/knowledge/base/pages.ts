/*
 * Builds the Markdown pages of the knowledge base as text and keeps its index and log files on
 * disk. A source gives a raw page with its full text or a reference page with the reason for
 * having none, and a summary page made from its headings and first lines. The builders only return
 * text; the layout, index and log functions do the writing. Optional lines are passed as undefined
 * and dropped when a page is joined.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { cutText } from '../../../common/cut-text'
import type { KnowledgeExtractionStatus, KnowledgeLabelling } from '../../../common/knowledge/records'
import { knowledgePathsBelow, listWikiPages, pathInWiki, RELATIVE_PATHS } from './layout'
import { createEmptyManifest, isoNow, type KnowledgeManifest, writeManifest } from './manifest'
import { type MarkdownSection, splitMarkdownSections } from './markdown-sections'
import { flattenTags } from './metadata'
import { type KnowledgeSourceReading, userSafeKnowledgeReason } from './source-text'
import { type TextForm, textFormOf } from './text-form'

const MAX_HEADINGS = 12
const MAX_EXCERPT_SECTIONS = 8
const MAX_EXCERPT_LINES = 6
/**
 * Used only when no section has a line besides headings.
 */
const MAX_FALLBACK_LINES = 18
const MAX_BULLET_LENGTH = 240

/**
 * The empty last item ends the text with a line break, so that rows can follow the heading after a
 * blank line.
 */
const INDEX_HEAD = ['# 本地职业知识库索引', '', '> 已导入资料会整理为可查询的本地知识页面。', '', '## 已整理资料', '']
const LOG_HEAD = '# Wiki Log'
const NO_TEXT_YET = '暂未提取正文'

/**
 * The type asks for a label for every status, so a new status does not compile until it has one
 * here.
 */
const STATUS_LABELS: Record<KnowledgeExtractionStatus, string> = {
  processing: '处理中',
  extracted: '已提取',
  cloud_extracted: '已通过外部解析提取',
  ref: '仅登记',
  failed: '提取失败',
}

/** What the pages of a source say about it. */
export interface PageSubject extends KnowledgeLabelling {
  title: string
  topic: string
  sourcePath: string
  /**
   * The summary page only says that this and the extracted text exist; the raw and reference pages
   * give the paths.
   */
  originalSourcePath?: string
  extractedPath?: string
  extractionStatus?: KnowledgeExtractionStatus
  extractionReason?: string
}

/**
 * The day is in UTC, so near midnight it may differ from the local date.
 */
export const today = (): string => isoNow().slice(0, 10)

/** Leaves out what is no text. */
const pageOf = (...lines: (string | undefined)[]): string => `${lines.filter(line => line !== undefined).join('\n')}\n`

/**
 * JSON quoting keeps a value on one line, as quotes and line breaks are escaped: ['a', 'b']
 * becomes `tags: ["a","b"]`. An empty text or list gives undefined, and so no line at all.
 */
const field = (name: string, value: string | readonly string[] | undefined): string | undefined =>
  value?.length ? `${name}: ${JSON.stringify(value)}` : undefined

const subjectFields = ({ title, topic, labels, tags, keywords }: PageSubject) => [
  field('title', title),
  field('topic', topic),
  field('tags', [...labels, ...flattenTags(tags)]),
  field('keywords', keywords),
]

const originFields = ({ originalSourcePath, extractedPath }: PageSubject) => [
  field('original_source_path', originalSourcePath),
  field('extracted_path', extractedPath),
]

/**
 * The end of the content is trimmed because `pageOf` adds the final line break; its beginning
 * stays as it is.
 */
export const buildRawMarkdown = (subject: PageSubject, content: string): string =>
  pageOf(
    '---',
    ...subjectFields(subject),
    field('source_path', subject.sourcePath),
    ...originFields(subject),
    `ingested: ${today()}`,
    `---\n\n# ${subject.title}\n`,
    content.trimEnd(),
  )

export const buildRefMarkdown = (subject: PageSubject, file: { path: string; size: number }, reason: string): string =>
  pageOf(
    '---\nkind: ref',
    ...subjectFields(subject),
    field('external_path', file.path),
    field('workspace_path', subject.sourcePath),
    ...originFields(subject),
    `size: ${file.size}`,
    `ingested: ${today()}`,
    `---\n\n# ${subject.title}\n`,
    `该文件已登记为本地知识库引用，但本阶段未抽取正文。原因：${userSafeKnowledgeReason(reason) ?? NO_TEXT_YET}。`,
  )

export function buildSummaryMarkdown(subject: PageSubject, reading: KnowledgeSourceReading): string {
  const { title, topic, labels, tags, keywords, extractionStatus, extractionReason } = subject
  // Both branches give a pair of finished bullet lists, so the page below has the same headings
  // whether or not there is text.
  const [structure, excerpts] =
    reading.kind === 'text'
      ? summarize(reading.content, textFormOf(subject))
      : [
          '- 引用文件暂无可提取结构。',
          `- 该来源以引用文件形式登记：${userSafeKnowledgeReason(reading.reason) ?? NO_TEXT_YET}`,
        ]
  return pageOf(
    '---',
    field('title', title),
    `type: summary\ncreated: ${today()}\nupdated: ${today()}`,
    field('tags', [...new Set([topic, ...labels, ...flattenTags(tags)])]),
    field('keywords', keywords),
    `---\n\n# ${title}\n`,
    '## 来源\n',
    '- 资料状态：已纳入本地职业知识库',
    subject.originalSourcePath ? '- 上传原件：已保留' : undefined,
    subject.extractedPath ? '- 可查询文本：已生成' : undefined,
    extractionStatus && `- 提取状态：${STATUS_LABELS[extractionStatus]}`,
    extractionReason && `- 状态说明：${extractionReason}`,
    `- 主题：${topic}\n`,
    `## 文档结构\n\n${structure}\n`,
    `## 关键片段\n\n${excerpts}\n`,
    '## 后续整理建议\n',
    '- 如该资料需要长期复用，可继续拆分为概念、实体、流程等主题页面。',
    '- 回答用户问题时必须引用本地知识文件；本页信息不足时应说明知识缺口。',
  )
}

/**
 * A section with nothing but its heading counts for the structure but gives no excerpt. For "#
 * A\n## B" the structure is "A" and "A > B", and as no excerpt is left, the filled lines
 * themselves are listed, marks included.
 */
function summarize(content: string, form: TextForm): [structure: string, excerpts: string] {
  const sections = splitMarkdownSections(content, form).map(section => ({
    heading: plainHeadingPath(section),
    lines: bodyLines(section),
  }))
  // Repeated paths are merged and empty ones dropped before the cut, so neither uses up one of the
  // 12 places.
  const headings = [...new Set(sections.map(({ heading }) => heading))].filter(Boolean).slice(0, MAX_HEADINGS)
  const excerpts = sections
    .filter(({ lines }) => lines.length > 0)
    .slice(0, MAX_EXCERPT_SECTIONS)
    .map(({ heading, lines }) => `### ${heading || '开头'}\n\n${bulletList(lines.slice(0, MAX_EXCERPT_LINES))}`)
  return [
    headings.length > 0 ? bulletList(headings) : '- 未检测到明显章节标题。',
    excerpts.join('\n\n') || bulletList(filledLines(content).slice(0, MAX_FALLBACK_LINES)),
  ]
}

const filledLines = (text: string): string[] =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)

/**
 * This looks at single lines and knows no fences, so a code line such as "# install" is left out
 * too.
 */
const bodyLines = ({ text }: MarkdownSection): string[] => filledLines(text).filter(line => !/^#{1,6}\s/.test(line))

/**
 * Turns "# Guide > ### Returns" into "Guide > Returns".
 */
const plainHeadingPath = ({ headingPath }: MarkdownSection): string =>
  headingPath
    .split(' > ')
    .map(part => part.replace(/^#+\s*/, ''))
    .filter(Boolean)
    .join(' > ')

/**
 * An empty list joins to an empty text, for which the placeholder line stands in.
 */
const bulletList = (lines: readonly string[]): string =>
  lines
    .map(line => `- ${cutText(line, MAX_BULLET_LENGTH)}${line.length > MAX_BULLET_LENGTH ? '...' : ''}`)
    .join('\n') || '- 暂无可提取片段。'

/** Creates what is missing, and touches no file that is there. */
export function ensureKnowledgeLayout(root: string): void {
  const { rawRefs, summaries, manifests, index, log, manifest } = knowledgePathsBelow(root)
  // Folders come first, since `writeFileSync` does not create them.
  for (const folder of [rawRefs, summaries, manifests]) mkdirSync(folder, { recursive: true })
  if (!existsSync(index)) writeFileSync(index, INDEX_HEAD.join('\n'))
  if (!existsSync(log)) writeFileSync(log, `${LOG_HEAD}\n`)
  if (!existsSync(manifest)) writeManifest(root, createEmptyManifest())
}

/** Writes the wiki's index page anew. */
export function rebuildIndex(root: string, { sources }: KnowledgeManifest): void {
  // `compare` is a getter that returns a bound function, so it works without its collator.
  const { compare } = new Intl.Collator()
  // `toSorted` gives a new list; the manifest that was read is shared and must keep its order.
  const sourceRows = sources
    .toSorted((one, other) => compare(one.title, other.title))
    .map(({ title, wikiPath, topic = '', updatedAt = '' }) =>
      [`- [${title}](${pathInWiki(wikiPath)})`, topic, String(updatedAt).slice(0, 10)].join(' — '),
    )
  const summaries = new Set(sources.map(({ wikiPath }) => wikiPath))
  // Pages of sources already have their rows above, so only the remaining wiki pages are listed,
  // by path without ".md".
  const otherRows = listWikiPages(root)
    .filter(path => !summaries.has(path))
    .map(pathInWiki)
    .filter(path => !sources.some(({ wikiPath }) => wikiPath.endsWith(path)))
    .map(path => `- [${path.slice(0, -'.md'.length)}](${path})`)
  // Without such pages the heading is left out as well.
  const others = otherRows.length > 0 ? `\n## 其他知识页面\n\n${otherRows.join('\n')}` : undefined
  const page = pageOf(...INDEX_HEAD, sourceRows.join('\n') || '- 暂无已导入知识。', others)
  writeFileSync(join(root, RELATIVE_PATHS.index), page)
}

export function appendLog(root: string, message: string): void {
  const path = join(root, RELATIVE_PATHS.log)
  // The whole log is read and written again. Trimming its end keeps exactly one blank line between
  // entries, and a missing file starts with the heading.
  const earlier = existsSync(path) ? readFileSync(path, 'utf8').trimEnd() : LOG_HEAD
  writeFileSync(path, `${earlier}\n\n## [${isoNow()}] ${message}\n`)
}
