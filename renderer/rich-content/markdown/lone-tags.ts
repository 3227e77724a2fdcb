import type { Html, Root as MarkdownRoot, Nodes } from 'mdast'
import { ELEMENTS, EMPTY_DROPPED_ELEMENTS, UNCLOSED_ELEMENTS } from './allowed-html'

const lowerCase = (names: readonly string[]) => new Set(names.map(name => name.toLowerCase()))
const SHOWN = lowerCase(ELEMENTS)
const EMPTY = new Set(['br', 'hr', 'img', 'input', 'wbr', ...EMPTY_DROPPED_ELEMENTS])
/** These end by themselves, inside of what holds them. */
const ITEMS = lowerCase(UNCLOSED_ELEMENTS.filter(name => !EMPTY.has(name)))
const HOLDERS = new Set(['table', 'ul', 'ol', 'dl', 'select', 'svg', 'math', 'audio', 'video', 'picture'])

/** In a sentence, the end of an element that is being written comes within so many signs. */
const SHORT_ELEMENT = 40

interface Tag {
  node: Html
  /** Where its bracket stands in the text of the node. */
  place: number
  name: string
  closes: boolean
  isBare: boolean
  /** Inside a sentence, and not in lines of HTML. */
  inline: boolean
  /** At one end of the sentence. */
  isOuter: boolean
  isElement: boolean
}

/**
 * Words in angle brackets stay text: `List<String>`, `<your-token>`, "put <b> around it". An element is what is closed
 * again, or what needs no end. Where a text is still being written, the end may be on its way.
 */
export const keepLoneTags =
  ({ growing = false } = {}) =>
  (tree: MarkdownRoot, file: { value: unknown }) => {
    const tags: Tag[] = []
    collectTags(tree, tags)
    const open = new Map<string, Tag[]>()
    let holders = 0
    for (const tag of tags) {
      const { name, closes, inline } = tag
      const lower = name.toLowerCase()
      const opener = closes ? open.get(name)?.pop() : undefined
      if (opener) opener.isElement = tag.isElement = holders > 0 || !areWords(opener, tag)
      else if (closes) continue
      else if (EMPTY.has(lower)) tag.isElement = standsForItself(tag)
      else {
        tag.isElement = ITEMS.has(lower) && (!inline || holders > 0)
        if (!open.has(name)) open.set(name, [])
        open.get(name)?.push(tag)
      }
      if (HOLDERS.has(lower)) holders += closes ? -1 : 1
    }
    const lately = String(file.value).length - SHORT_ELEMENT
    const mayClose = ({ node, inline }: Tag) => !inline || (node.position?.end.offset ?? 0) > lately
    if (growing) for (const tag of [...open.values()].flat()) tag.isElement ||= SHOWN.has(tag.name) && mayClose(tag)
    showAsText(tags.filter(tag => !tag.isElement))
  }

/** Nobody writes elements like names of types: `Array<Link>`, `Vec<Img>`. A picture without an address is a word. */
const standsForItself = ({ name, inline, isBare }: Tag) =>
  !/^[A-Z](?![A-Z\d])/.test(name) && (!inline || !isBare || /^w?br$/i.test(name))

/** "Write it between <title> and </title>" would lose its words, since neither is an element that one sees. */
function areWords(opener: Tag, closer: Tag): boolean {
  const { name, inline, isBare } = opener
  if (!inline || !isBare || !/^[a-z\d]+$/i.test(name) || SHOWN.has(name.toLowerCase())) return false
  // Models put whole answers into elements of their own.
  return !(opener.isOuter && closer.isOuter) || /^[A-Z]/.test(name)
}

const TAG = /<(\/?)([a-z][^\s<>/]*)([^<>]*)/gi

function collectTags(node: Nodes, tags: Tag[], inline = false, isOuter = false) {
  if (node.type === 'html') {
    // A comment inside a sentence is a part of it.
    if (inline && /^<[!?]/.test(node.value)) node.value = `&lt;${node.value.slice(1)}`
    for (const { index: place, 1: slash, 2: name = '', 3: rest = '' } of node.value.matchAll(TAG))
      tags.push({ node, place, name, closes: slash === '/', isBare: !rest.trim(), inline, isOuter, isElement: false })
  } else if ('children' in node) {
    const holdsWords = node.type === 'paragraph' || node.type === 'heading' || node.type === 'tableCell'
    for (const [place, child] of node.children.entries())
      collectTags(child, tags, inline || holdsWords, place === 0 || place === node.children.length - 1)
  }
}

function showAsText(tags: readonly Tag[]) {
  const places = new Map<Html, Set<number>>()
  for (const { node, place } of tags) places.set(node, (places.get(node) ?? new Set()).add(place))
  for (const [node, words] of places)
    node.value = node.value.replace(/</g, (sign, place: number) => (words.has(place) ? '&lt;' : sign))
}
