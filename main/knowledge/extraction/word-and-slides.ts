import { basename } from 'node:path'
import { MIB } from '../../../common/limits'
import { type JoinedCells, spreadJoinedCells } from '../../../platform/joined-cells'
import { BoundedLines, readDocument } from './extraction-limits'
import { readZipEntries } from './package-entries'
import { attributesOf, scanXml } from './xml-elements'

const MAX_UNPACKED_BYTES = 64 * MIB
/** Word on the web gives it a number. */
const WORD_PART = /^word\/document\d*\.xml$/
const NOTE_PARTS = ['word/footnotes.xml', 'word/endnotes.xml']
const SLIDE_PART = /^ppt\/slides\/slide(\d+)\.xml$/

/** One line for each paragraph, each note and each row of a table. Empty for a document without text. */
export async function extractDocxMarkdown(path: string): Promise<string> {
  const parts = await readParts(path, name => WORD_PART.test(name) || NOTE_PARTS.includes(name))
  const [document] = [...parts].flatMap(([name, part]) => (NOTE_PARTS.includes(name) ? [] : [part]))
  const notes = new Map(NOTE_PARTS.flatMap(name => [...notesOf(parts.get(name))]))
  const body = linesOf(document, 'w', notes)
  if (body.length === 0) return ''
  const lines = new BoundedLines()
  lines.add(`# ${basename(path)}`, '')
  for (const line of body) lines.add(line.text)
  lines.add('')
  return lines.text()
}

/** A heading and a list for each slide that has text. Empty when none has. */
export async function extractPptxMarkdown(path: string): Promise<string> {
  const slides = [...(await readParts(path, name => SLIDE_PART.test(name)))]
    .map(([name, part]) => ({ number: Number(SLIDE_PART.exec(name)?.[1]), texts: linesOf(part, 'a') }))
    .filter(({ texts }) => texts.length > 0)
    .sort((one, other) => one.number - other.number)
  if (slides.length === 0) return ''
  const lines = new BoundedLines()
  lines.add(`# ${basename(path)}`, '')
  for (const { number, texts } of slides) {
    lines.add(`## Slide ${number}`, '')
    for (const { text, isRow } of texts) lines.add(isRow ? text : `- ${text}`)
    lines.add('')
  }
  return lines.text()
}

const readParts = async (path: string, include: (name: string) => boolean) =>
  readZipEntries(await readDocument(path), { include, maxTotalBytes: MAX_UNPACKED_BYTES })

/** What stands between two texts. Without it, "2022" and "100" in two columns would be one number. */
const SEPARATORS = new Map([
  ...['w:tab', 'w:ptab', 'w:br', 'w:cr', 'a:br'].map((name): [string, string] => [name, ' ']),
  ['w:noBreakHyphen', '-'],
])

interface Line {
  text: string
  /** Or the empty line before or behind a table. */
  isRow?: boolean
}

interface Table {
  rows: string[][]
  /** Of the row that is open. */
  cells: string[]
  joined: JoinedCells[]
}

/** The texts of footnotes and endnotes, by the names and ids of what refers to them. */
function notesOf(part: Buffer | undefined): Map<string, string> {
  const notes = new Map<string, string>()
  let key = ''
  let isInText = false
  const append = (text: string) => notes.set(key, (notes.get(key) ?? '') + text)
  scanXml(part?.toString() ?? '', {
    open(name, tag) {
      if (name === 'w:footnote' || name === 'w:endnote') key = `${name}Reference ${attributesOf(tag).get('w:id')}`
      isInText = name === 'w:t'
      if (SEPARATORS.has(name)) append(' ')
    },
    close(name) {
      isInText = false
      if (name === 'w:p') append(' ')
    },
    text(text) {
      if (isInText) append(text)
    },
  })
  return notes
}

const MOST_JOINED_COLUMNS = 50
const EMPTY_LINE: Line = { text: '', isRow: true }

/**
 * In the order in which they begin: the paragraphs of a text box lie inside another one, and follow it. A cell keeps its
 * column, whatever the cells before it hold. A table inside a cell is text of that cell.
 */
function linesOf(part: Buffer | undefined, prefix: 'w' | 'a', notes?: ReadonlyMap<string, string>): Line[] {
  if (!part) return []
  const named = (name: string) => `${prefix}:${name}`
  const [paragraph, text, table, row, cell] = ['p', 't', 'tbl', 'tr', 'tc'].map(named)
  const lines: Line[] = []
  const open: number[] = []
  const found: string[] = []
  let tableDepth = 0
  let current: Table | undefined
  let cellStart: number | undefined
  let blankColumns = 0
  let isInText = false
  // A fallback says the same once more, for older programs.
  let fallbackDepth = 0
  function append(more: string): void {
    const line = lines[open.at(-1) ?? -1]
    if (fallbackDepth === 0 && line) line.text += more
  }
  function join(columns: number, rows = 1, above = 0): void {
    const { rows: earlier, cells, joined } = current ?? {}
    joined?.push({ row: (earlier?.length ?? 0) - above, column: cells?.length ?? 0, rows, columns })
  }
  function endCell({ cells }: Table): void {
    const texts = lines.splice(cellStart ?? lines.length).map(line => tidy(line.text))
    cells.push(texts.filter(Boolean).join(' ').replaceAll('|', '\\|'))
    for (; blankColumns > 0; blankColumns--) cells.push('')
    cellStart = undefined
    // A broken document may end a cell before its paragraphs.
    while ((open.at(-1) ?? -1) >= lines.length) open.pop()
  }
  function endTable({ rows, joined }: Table): void {
    const line = (texts: string[]) => ({ text: `| ${texts.join(' | ')} |`, isRow: true })
    const [first, ...others] = spreadJoinedCells(rows, joined)
    if (first) lines.push(EMPTY_LINE, line(first), line(first.map(() => '---')), ...others.map(line), EMPTY_LINE)
    current = undefined
  }
  scanXml(part.toString(), {
    open(name, tag) {
      const separator = SEPARATORS.get(name)
      if (separator) append(separator)
      const note = name.endsWith('noteReference') && notes?.get(`${name} ${attributesOf(tag).get('w:id')}`)
      if (note && fallbackDepth === 0) found.push(`注：${tidy(note)}`)
      if (name === 'mc:Fallback') fallbackDepth++
      else if (name === text) isInText = true
      else if (name === paragraph) open.push(lines.push({ text: '' }) - 1)
      else if (name === table && ++tableDepth === 1) current = { rows: [], cells: [], joined: [] }
      else if (tableDepth !== 1) return
      else if (name === cell) {
        cellStart = lines.length
        // Slides have an empty cell in each place that a joined one covers.
        const attributes = attributesOf(tag)
        const [columns, rows] = [attributes.get('gridSpan'), attributes.get('rowSpan')]
        if (columns || rows) join(Number(columns) || 1, Number(rows) || 1)
      } else if (name === 'w:vMerge' && attributesOf(tag).get('w:val') !== 'restart') join(1, 2, 1)
      else if (name === 'w:gridSpan' || name === 'w:gridBefore') {
        const columns = Math.min(Number(attributesOf(tag).get('w:val')) || 1, MOST_JOINED_COLUMNS)
        if (name === 'w:gridBefore') current?.cells.push(...Array.from({ length: columns }, () => ''))
        else {
          join(columns)
          blankColumns = columns - 1
        }
      }
    },
    close(name) {
      if (name === 'mc:Fallback') fallbackDepth = Math.max(0, fallbackDepth - 1)
      else if (name === text) isInText = false
      else if (name === paragraph) {
        open.pop()
        // A note follows the paragraph that needs it.
        if (open.length === 0) lines.push(...found.splice(0).map(text => ({ text })))
      } else if (name === table && tableDepth > 0 && --tableDepth === 0) {
        if (current) endTable(current)
      } else if (tableDepth !== 1 || !current) return
      else if (name === cell) endCell(current)
      else if (name === row) {
        current.rows.push(current.cells)
        current.cells = []
      }
    },
    text(more) {
      if (isInText) append(more)
    },
  })
  // Of a document that is cut off.
  if (current) endTable(current)
  return lines.flatMap(line => (line.isRow ? line : tidy(line.text) ? { text: tidy(line.text) } : []))
}

const tidy = (text: string): string => text.replace(/\s+/g, ' ').trim()
