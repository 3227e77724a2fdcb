import { LinkifyIt } from 'linkify-it'
import { FILE_NAME_ENDING, FILE_PATH_PRETEST_REGEX, FILE_PATH_REGEX } from './file-extensions'
import {
  findCodeRanges,
  findMarkdownLinkRanges,
  findMarkupRanges,
  isInside,
  markRanges,
  type TextRange,
} from './text-ranges'

export interface DetectedLink extends TextRange {
  type: 'url' | 'email' | 'file'
  text: string
  /** What the link leads to: an address with its scheme, or the path itself. */
  url: string
}

const addresses = new LinkifyIt({ fuzzyLink: true })
const MAY_HOLD_ADDRESS = /:\/\/|@|\/\/\w|\.\p{L}/u
/** "Node.js" and "Vue.js" are words. */
const LIBRARY_NAME = /^(?:[A-Z][A-Za-z\d]*|node|vue|react|next|nuxt|nest|three|d3|express|chart)\.(?:js|JS)$/
/** `df.info`, `user.id` and "ASP.NET" are words too: the ending alone makes no address of them. */
const CODE_WORD = /^(?!www\.)[^/]*\.(?:info|name|pro|id)$|^[A-Z]+\.NET$/
/** In one block. The parser's work grows with the square of their number. */
const MOST_LINKS = 1_000
const PLACEHOLDER_URL_PATTERN = /\/\.{3}(?:[)/\s#?]|$)/

/** Whether a part of the address was left out by its writer. */
export const isPlaceholderUrl = (url: string) => PLACEHOLDER_URL_PATTERN.test(url)

/** Links whose address was left out become their text. */
export function stripPlaceholderLinks(text: string): string {
  if (!text.includes('/...')) return text
  const code = findCodeRanges(text)
  return text.replace(/!?\[([^[\]]*)\]\(([^)]*)\)/g, (link: string, label: string, url: string, start: number) =>
    label.trim() && isPlaceholderUrl(url) && !isInside(start, code) ? label : link,
  )
}

const WRITTEN_LINK =
  /(\[(?:[^[\]\n]|\[[^[\]\n]*\])*\]\() ?((?:[^()<>\n]|\([^()<>\n]*\)){1,1000}?)( (?:"[^"\n]*"|'[^'\n]*'))? ?\)/g
const PATH_OR_ADDRESS = /^(?:(?:https?|file):|[a-z]:[\\/]|~?[\\/]|\.{1,2}[\\/])/i

/** A path with a blank in it ends a link's target, unless it stands in angle brackets. */
function bracketSpacedTargets(text: string): string {
  if (!text.includes('](') || !text.includes(' ')) return text
  const code = findCodeRanges(text)
  return text.replace(WRITTEN_LINK, (link: string, label: string, target: string, title = '', start: number) => {
    const isPath = PATH_OR_ADDRESS.test(target) || FILE_NAME_ENDING.test(target)
    if (!/\s/.test(target) || !isPath || isInside(start, code)) return link
    return `${label}<${target.replaceAll('\\', '\\\\')}>${title})`
  })
}

/** Addresses and file paths that stand in a text without being marked as links. */
export function detectLinks(text: string): DetectedLink[] {
  const links = MAY_HOLD_ADDRESS.test(text) ? findAddresses(text) : []
  const inAddress = markRanges(text, links)
  FILE_PATH_REGEX.lastIndex = 0
  for (const { index: start, 0: path } of text.matchAll(FILE_PATH_REGEX)) {
    const range = { start, end: start + path.length }
    if (!inAddress.subarray(start, range.end).includes(1)) links.push({ type: 'file', text: path, url: path, ...range })
  }
  return links.sort((a, b) => a.start - b.start)
}

function findAddresses(text: string): DetectedLink[] {
  const matches = (addresses.match(text) ?? []).map(({ schema, index, raw, url }) => ({ schema, index, raw, url }))
  const found = markRanges(
    text,
    matches.map(({ index, raw }) => ({ start: index, end: index + raw.length })),
  )
  // The detector passes over an address that follows a Chinese character.
  for (const { index } of text.matchAll(/https?:\/\//gi)) {
    if (found[index]) continue
    const match = addresses.matchAtStart(text.slice(index))
    if (!match) continue
    matches.push({ schema: match.schema, index, raw: match.raw, url: match.url })
    found.fill(1, index, index + match.raw.length)
  }
  return matches
    .map(match => toLink(match.schema, match.index, match.raw, match.url))
    .filter(({ type, text, url }) => type !== 'url' || text === url || !CODE_WORD.test(text))
}

function toLink(schema: string, index: number, raw: string, url: string): DetectedLink {
  // A sentence without spaces runs into a bare domain: 见example.com
  const sentence = schema ? '' : (/^\p{Script=Han}+(?=[a-z\d])/iu.exec(raw)?.[0] ?? '')
  const shown = raw.slice(sentence.length)
  // Emphasis that ends behind an address is no part of it.
  const emphasis = /\*+$|\*\*/.exec(shown)
  const text = emphasis ? shown.slice(0, emphasis.index) : shown
  const address = url.replace(sentence, '').slice(0, text.length - shown.length || undefined)
  const start = index + sentence.length
  const range = { start, end: start + text.length }
  if (schema === 'mailto:') return { type: 'email', text, url: address, ...range }
  // "main.py" and "README.md" end like domains of Paraguay and Moldova.
  const isFile = !schema && !/^www\.|\//i.test(text) && FILE_NAME_ENDING.test(text)
  return isFile ? { type: 'file', text, url: text, ...range } : { type: 'url', text, url: address, ...range }
}

/** Makes addresses and file paths of a Markdown text clickable, and leaves code, markup and written links alone. */
export function preprocessLinks(text: string): string {
  const stripped = bracketSpacedTargets(stripPlaceholderLinks(text))
  if (!MAY_HOLD_ADDRESS.test(stripped) && !FILE_PATH_PRETEST_REGEX.test(stripped)) return stripped
  const links = detectLinks(stripped).slice(0, MOST_LINKS)
  if (links.length === 0) return stripped
  const taken = [...findCodeRanges(stripped), ...findMarkdownLinkRanges(stripped), ...findMarkupRanges(stripped)]
  let result = ''
  let copied = 0
  for (const link of links) {
    if (isInside(link.start, taken) || (link.type === 'file' && LIBRARY_NAME.test(link.text))) continue
    // "__init__.py" would turn bold.
    const label = link.text.replaceAll('__', '\\_\\_')
    result += `${stripped.slice(copied, link.start)}[${label}](${link.url})`
    copied = link.end
  }
  return result + stripped.slice(copied)
}
