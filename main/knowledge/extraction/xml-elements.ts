export interface XmlVisitor {
  /** `tag` is what `attributesOf` reads. An element that closes itself is opened and closed. */
  open(name: string, tag: string): void
  close?(name: string): void
  text?(text: string): void
}

const NAMED_CHARACTERS: Record<string, string> = { quot: '"', apos: "'", lt: '<', gt: '>', amp: '&' }
const NAME_END = /[\s/]|$/

/**
 * Goes through XML once, from front to back, so that no text can make it slow. Tags needn't match, and what a
 * document type declares is never used.
 */
export function scanXml(xml: string, visitor: XmlVisitor): void {
  const find = (mark: string, from: number) => {
    const found = xml.indexOf(mark, from)
    return found === -1 ? xml.length : found
  }
  let at = 0
  while (at < xml.length) {
    const start = find('<', at)
    if (start > at) visitor.text?.(decodeXmlText(xml.slice(at, start)))
    if (xml.startsWith('<!--', start)) {
      at = find('-->', start + 4) + 3
    } else if (xml.startsWith('<![CDATA[', start)) {
      const end = find(']]>', start)
      visitor.text?.(xml.slice(start + 9, end))
      at = end + 3
    } else {
      const end = endOfTag(xml, start)
      if (end < xml.length) visitTag(xml.slice(start + 1, end), visitor)
      at = end + 1
    }
  }
}

/** A ">" in quotes ends nothing, nor does one between the brackets of a document type. */
function endOfTag(xml: string, start: number): number {
  const isDeclaration = xml[start + 1] === '!'
  let quote = ''
  let isInBrackets = false
  for (let at = start; at < xml.length; at++) {
    const character = xml[at]
    if (quote) quote = character === quote ? '' : quote
    else if (character === '"' || character === "'") quote = character
    else if (isDeclaration && (character === '[' || character === ']')) isInBrackets = character === '['
    else if (character === '>' && !isInBrackets) return at
  }
  return xml.length
}

function visitTag(tag: string, visitor: XmlVisitor): void {
  if (tag[0] === '/') {
    visitor.close?.(tag.slice(1).trim())
  } else if (tag[0] !== '!' && tag[0] !== '?') {
    const name = tag.slice(0, tag.search(NAME_END))
    visitor.open(name, tag)
    if (tag.endsWith('/')) visitor.close?.(name)
  }
}

export function attributesOf(tag: string): Map<string, string> {
  const attributes = new Map<string, string>()
  // The blank in front keeps the search from starting anew at every letter of a long word.
  for (const [, name = '', value = ''] of tag.matchAll(/\s([\w:.-]+)\s*=\s*"([^"]*)"/g)) {
    attributes.set(name, decodeXmlText(value))
  }
  return attributes
}

/** Fails for a reference to a character that can't exist. */
export function decodeXmlText(text: string): string {
  if (!text.includes('&')) return text
  return text.replace(/&(?:#x([\da-fA-F]+)|#(\d+)|(quot|apos|lt|gt|amp));/g, (_, hex, decimal, name) => {
    return NAMED_CHARACTERS[name] ?? String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal))
  })
}
