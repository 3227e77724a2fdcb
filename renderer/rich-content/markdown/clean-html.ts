/*
 * Turns a parsed HTML tree into one that may be drawn, in three passes whose order matters. The
 * first rewrites odd tags and filters styles and heights, with one StyledLengths shared by the
 * whole tree. The sanitiser then applies the allow list, so the spans and styles made before must
 * fit it. The last swaps oversized tables for an element that carries their rows as plain lines.
 */
import type { Element, ElementContent, Root, Text } from 'hast'
import rehypeSanitize from 'rehype-sanitize'
import type { PluggableList } from 'unified'
import { fitsTable, StyledLengths } from '../drawing-budget'
import { ALLOWED_HTML, PLAIN_CSS, STYLE_PROPERTY } from './allowed-html'

const text = (value: string): Text => ({ type: 'text', value })

function prepare(parent: Root | Element, inSvg: boolean, lengths: StyledLengths) {
  parent.children = parent.children.map((node): ElementContent => {
    if (node.type !== 'element') return node as ElementContent
    const { tagName: name, properties } = node
    if (properties.style) properties.style = keepPlainStyle(String(properties.style), lengths)
    if (!inSvg) boundHeight(node, lengths)
    prepare(node, inSvg || name === 'svg', lengths)
    // SVG names such as linearGradient have capitals, so they are exempt inside a drawing.
    // Elsewhere "my-tag" becomes a span that shows its opening and closing tag around the
    // children; its attributes are lost.
    if (inSvg || /^[a-z][a-z0-9]*$/.test(name)) return node
    return {
      type: 'element',
      tagName: 'span',
      properties: { className: ['unknown-tag'] },
      children: [text(`<${name}>`), ...node.children, text(`</${name}>`)],
    }
  })
}

const keepPlainStyle = (style: string, lengths: StyledLengths) =>
  style
    .split(';')
    .map(rule => {
      const [property = '', ...values] = rule.split(':')
      const name = property.trim().toLowerCase()
      // Inside each other, sizes that follow the text around them would multiply.
      const value = name === 'font-size' ? values.join(':').replace(/([\d.]+)(em|%)/i, toRootSize) : values.join(':')
      // The length check comes last, so a rule that fails by name or value never reaches the
      // shared lengths. A refused rule turns into false and is filtered out.
      return STYLE_PROPERTY.test(name) && PLAIN_CSS.test(value) && lengths.allows(name, value) && `${property}:${value}`
    })
    .filter(Boolean)
    .join(';') || undefined

/**
 * "150%" becomes "1.5rem" and "1.2em" becomes "1.2rem". A size already in rem doesn't match,
 * because its "r" stands between the digits and "em".
 */
const toRootSize = (_size: string, digits: string, unit: string) => `${unit === '%' ? Number(digits) / 100 : digits}rem`

/** A drawing is as high as its form asks for, whatever its width. */
const HIGHEST_DRAWING = 480

function boundHeight({ tagName, properties }: Element, lengths: StyledLengths) {
  for (const name of ['height', 'size'])
    if (properties[name] && !lengths.allows(name, String(properties[name]))) delete properties[name]
  if (tagName !== 'svg') return
  // A missing height, or one like "100%" that is no plain number, counts as 150, and 900 is cut to
  // 480. If the shared lengths refuse the result, the drawing shrinks to 16 pixels.
  const height = lengths.allows('height', `${Math.min(Number(properties.height) || 150, HIGHEST_DRAWING)}px`)
  properties.style = [properties.style, `max-height:${height ? HIGHEST_DRAWING : 16}px`].filter(Boolean).join(';')
}

/** No text can hold this element itself: the sanitiser, which runs before, doesn't know it. */
export const LARGE_TABLE_TAG = 'large-table'

/** The rows of a table that asks for too much, as lines. */
function replaceLargeTables(parent: Root | Element) {
  for (const node of parent.children) {
    if (node.type !== 'element') continue
    // A replaced table isn't searched further, as its nested tables are already part of the text.
    // One that fits is, since a table inside it may still be too large.
    if (node.tagName === 'table' && !fits(node))
      Object.assign(node, { tagName: LARGE_TABLE_TAG, properties: { text: readRows(node) }, children: [] })
    else replaceLargeTables(node)
  }
}

function fits(table: Element): boolean {
  const rows = findElements(table, ['tr'])
  const span = (value: unknown) => Math.max(1, Number.parseInt(String(value), 10) || 1)
  let cells = 0
  let widest = findElements(table, ['col', 'colgroup']).reduce((sum, { properties }) => sum + span(properties.span), 0)
  for (const [place, row] of rows.entries()) {
    let columns = 0
    for (const { properties } of findElements(row, ['td', 'th'])) {
      const width = Math.min(span(properties.colSpan), 1000)
      columns += width
      // A rowSpan counts only down to the last row: in the first of two rows, a colSpan of 3 with
      // a rowSpan of 5 makes 6 cells.
      cells += width * Math.min(span(properties.rowSpan), rows.length - place)
    }
    widest = Math.max(widest, columns)
  }
  return fitsTable(cells, widest)
}

function findElements(parent: Element, names: readonly string[]): Element[] {
  return parent.children.flatMap(child => {
    if (child.type !== 'element') return []
    // Rows and cells of a nested table belong to that table and are left out here.
    const inside = child.tagName === 'table' ? [] : findElements(child, names)
    return names.includes(child.tagName) ? [child, ...inside] : inside
  })
}

const textOf = (node: ElementContent): string =>
  node.type === 'element' ? node.children.map(textOf).join('') : node.type === 'text' ? node.value : ''

const readRows = (table: Element) =>
  findElements(table, ['tr'])
    .map(row => findElements(row, ['td', 'th']).map(textOf).join(' | '))
    .join('\n')

/** Shows tags with unusual names as text, and lets only known elements, attributes and styles pass. */
export const CLEAN_HTML: PluggableList = [
  () => (tree: Root) => prepare(tree, false, new StyledLengths()),
  [rehypeSanitize, ALLOWED_HTML],
  () => replaceLargeTables,
]
