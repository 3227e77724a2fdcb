import { isRecord } from '../../../common/is-record'

const MAX_SECTION_DEPTH = 100

/** Fills a template in a small subset of Mustache. Only sections that are nested too deeply fail. */
export const renderMustache = (template: string, data: Record<string, unknown>): string =>
  renderWithStack(template, [data])

/** Names are looked up from the last context to the first. */
function renderWithStack(template: string, contexts: readonly unknown[], depth = 0): string {
  if (depth > MAX_SECTION_DEPTH) throw new Error(`Sections are nested more than ${MAX_SECTION_DEPTH} levels deep`)
  let output = ''
  let position = 0
  while (true) {
    const tagStart = template.indexOf('{{', position)
    if (tagStart === -1) return output + template.slice(position)
    output += template.slice(position, tagStart)
    const isRaw = template.startsWith('{{{', tagStart)
    const [opening, closing] = isRaw ? ['{{{', '}}}'] : ['{{', '}}']
    position = tagStart + opening.length
    const tagEnd = template.indexOf(closing, position)
    if (tagEnd === -1) {
      output += opening
      continue
    }
    const tag = template.slice(position, tagEnd).trim()
    position = tagEnd + closing.length

    const kind = isRaw ? '' : tag.charAt(0)
    if (kind === '#' || kind === '^') {
      const key = tag.slice(1).trim()
      const end = findMatchingEnd(template, position, key)
      // The content of a section that is never closed counts as ordinary text.
      if (end === -1) continue
      const content = template.slice(position, end)
      position = end + closingTag(key).length
      const value = resolve(key, contexts)
      for (const inner of kind === '#' ? sectionContexts(value, contexts) : isTruthy(value) ? [] : [contexts]) {
        output += renderWithStack(content, inner, depth + 1)
      }
    } else if (kind !== '/' && kind !== '!') {
      const text = toText(resolve(tag, contexts))
      output += isRaw ? text : escapeHtml(text)
    }
  }
}

/** The contexts of each time that the section's content appears. */
function sectionContexts(value: unknown, contexts: readonly unknown[]): (readonly unknown[])[] {
  if (Array.isArray(value)) return value.map(element => [...contexts, element])
  if (!isTruthy(value)) return []
  return [isRecord(value) ? [...contexts, value] : contexts]
}

const closingTag = (key: string): string => `{{/${key}}}`

/** Where the closing tag of a section begins. Sections of the same key may lie inside. */
function findMatchingEnd(template: string, contentStart: number, key: string): number {
  const [openingTag, closing] = [`{{#${key}}}`, closingTag(key)]
  let position = contentStart
  for (let depth = 1; ; ) {
    const end = template.indexOf(closing, position)
    if (end === -1) return -1
    const inner = template.indexOf(openingTag, position)
    if (inner !== -1 && inner < end) {
      depth += 1
      position = inner + openingTag.length
    } else {
      depth -= 1
      if (depth === 0) return end
      position = end + closing.length
    }
  }
}

/** A name that is there counts as found, even with the value null. */
function resolve(name: string, contexts: readonly unknown[]): unknown {
  if (name === '.') return contexts.at(-1)
  const parts = name.split('.')
  for (const context of contexts.toReversed()) {
    let value = context
    const isFound = parts.every(part => {
      if (typeof value !== 'object' || value === null || !Object.hasOwn(value, part)) return false
      value = (value as Record<string, unknown>)[part]
      return true
    })
    if (isFound) return value
  }
  return undefined
}

const isTruthy = (value: unknown): boolean => (Array.isArray(value) ? value.length > 0 : Boolean(value))

function toText(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (Array.isArray(value)) return value.map(toText).join(',')
  return typeof value === 'object' ? '[object Object]' : String(value)
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, character => ENTITIES[character] ?? character)
