// The text may be 32 MiB from a stranger. Each tag is taken whole, up to its ">", and looked at once: a single
// pattern for tag and attribute would start over at every "<" inside it.

const META_TAGS = /<meta\b[^>]*/gi
const LOADING_TAGS = /<(?:img|iframe|source|video|audio|link)\b[^>]*/gi
const ADDRESSES = /\b(?:src|poster|href)\s*=\s*["']([^"']+)(?:["']|$)/gi

const TESTS: [finding: string, test: (html: string) => boolean][] = [
  ['HTML 包含不允许执行的脚本', html => /<script\b/i.test(html)],
  ['HTML 包含内联事件处理器', html => /\son[a-z]+\s*=/i.test(html)],
  ['HTML 包含不允许的自动跳转', html => hasTag(html, META_TAGS, tag => /http-equiv\s*=\s*["']?refresh\b/i.test(tag))],
  ['HTML 包含未内嵌的外部资源', html => hasTag(html, LOADING_TAGS, loadsFromOutside)],
  ['HTML 样式包含未内嵌的外部导入', html => /@import\s+(?:url\(\s*)?["']?(?:https?:)?\/\//i.test(html)],
  ['HTML 样式包含未内嵌的外部资源', html => /url\(\s*["']?(?:https?:)?\/\//i.test(html)],
]

/** What keeps a page from being a self-contained document. This is advice for its author, not the renderer's fence. */
export const unsafeHtmlFindings = (html: string): string[] =>
  TESTS.filter(([, test]) => test(html)).map(([finding]) => finding)

function hasTag(html: string, tags: RegExp, test: (tag: string) => boolean): boolean {
  for (const [tag] of html.matchAll(tags)) if (test(tag)) return true
  return false
}

/** Of several addresses in a tag, the last counts. */
function loadsFromOutside(tag: string): boolean {
  let last: string | undefined
  for (const [, address] of tag.matchAll(ADDRESSES)) last = address
  return last !== undefined && !/^(data:|#|about:blank$)/i.test(last.trim())
}
