import type { AppManifestRecord, BusinessAppInstance } from '../../../common/apps/workspace-apps'

const DEEPEST_LEVEL = 4
const EXAMPLE_MEMBERS = new Set(['schema', 'examples', 'default', 'defaultValue'])
const SEPARATORS = /[\s,，。；;、:：/\\|()[\]{}"'“”‘’<>《》!?！？]+/

/** Words of the usual tasks. They are found inside a sentence without blanks, too. */
const DOMAIN_WORDS = [
  ...['小红书', 'xiaohongshu', 'xhs', '博主', '达人', '账号', '主页', '作品', '笔记'],
  ...['帖子', '评论', '留言', '列表', '链接', 'url', '搜索', '采集', '抓取'],
]

const SYNONYMS: readonly { triggers: string[]; synonyms: string[] }[] = [
  { triggers: ['小红书'], synonyms: ['xhs', 'xiaohongshu', 'redbook'] },
  { triggers: ['评论'], synonyms: ['comment', 'comments', '留言'] },
  { triggers: ['作品', '笔记', '帖子'], synonyms: ['note', 'notes', 'post', 'posts', '内容'] },
  { triggers: ['列表'], synonyms: ['list', '链接', 'url'] },
  { triggers: ['博主', '达人'], synonyms: ['kol', 'creator', 'author', '账号', '主页'] },
  { triggers: ['搜索'], synonyms: ['search'] },
  { triggers: ['抓取', '采集'], synonyms: ['crawl', 'scrape', 'collect'] },
]

/** The apps whose name, code or manifest has something in common with the keyword. A blank one keeps them all. */
export function searchApps<A extends BusinessAppInstance>(
  apps: readonly A[],
  keyword: string,
  manifestOf: (appCode: string) => AppManifestRecord['manifest'] | undefined,
): A[] {
  const terms = extractSearchTerms(keyword)
  if (terms.length === 0) return [...apps]
  return apps.filter(app => {
    const fields = [app.appName, app.appCode, ...collectManifestValues(manifestOf(app.appCode)).map(String)].map(
      normalizeText,
    )
    return terms.some(term => fields.some(field => includesLoose(field, term)))
  })
}

/** The whole text, its words and what else they are called. */
export function extractSearchTerms(value: string): string[] {
  const text = normalizeText(value)
  if (!text) return []
  const terms = [text, ...splitIntoWords(text), ...DOMAIN_WORDS.filter(word => text.includes(word))]
  return [...new Set(terms.flatMap(expandSearchTerm))]
}

/** Those of two characters and more. */
export const splitIntoWords = (text: string): string[] => text.split(SEPARATORS).filter(word => word.length >= 2)

const expandSearchTerm = (term: string): string[] => [
  term,
  ...SYNONYMS.filter(({ triggers }) => triggers.some(word => term.includes(word))).flatMap(({ synonyms }) => synonyms),
]

/** Example values would make an app turn up for things that it has nothing to do with. */
export function collectManifestValues(value: unknown, level = 0): unknown[] {
  if (level > DEEPEST_LEVEL || value === null || value === undefined) return []
  if (typeof value !== 'object') return [value]
  const members = Object.entries(value).filter(([name]) => Array.isArray(value) || !EXAMPLE_MEMBERS.has(name))
  return members.flatMap(([, member]) => collectManifestValues(member, level + 1))
}

export const normalizeText = (text: string): string => text.trim().toLowerCase()

export const includesLoose = (a: string, b: string): boolean => a !== '' && b !== '' && (a.includes(b) || b.includes(a))
