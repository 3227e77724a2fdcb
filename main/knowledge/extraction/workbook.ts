/*
 * Turns a workbook into Markdown, with one table for each sheet that has text. Shared strings and
 * relationships are read ahead of the sheets, since a cell may hold just an index into the former,
 * and a sheet is found by an id in the latter. Each sheet is scanned into sparse rows, its joined
 * ranges are laid over them, and the finished lines go into one BoundedLines, which limits the
 * text of all sheets together.
 */
import { basename } from 'node:path'
import { MIB } from '../../../common/limits'
import { MAX_DOCUMENT_CHARS } from '../../../platform/document-worker'
import { type JoinedCells, spreadJoinedCells } from '../../../platform/joined-cells'
import { assertWithin, BoundedLines, readDocument } from './extraction-limits'
import { normalizeEntryName, readZipEntries } from './package-entries'
import { attributesOf, scanXml, type XmlVisitor } from './xml-elements'

const MAX_XLSX_FILE_BYTES = 40 * MIB
const MAX_XLSX_ZIP_ENTRY_BYTES = 16 * MIB
const MAX_XLSX_ZIP_TOTAL_BYTES = 40 * MIB
const MAX_XLSX_SHEETS = 20
const MAX_XLSX_ROWS_PER_SHEET = 5_000

const WORKBOOK = 'xl/workbook.xml'
const RELATIONSHIPS = 'xl/_rels/workbook.xml.rels'
const SHARED_STRINGS = 'xl/sharedStrings.xml'

interface Row {
  /** In the sheet, counted from 1. */
  number: number
  /** Those that have text, by their column. No list: a cell may claim any column. */
  cells: Map<number, string>
}

/** A heading and a table for each sheet that has text. Empty when none has. */
export async function extractXlsxMarkdown(path: string): Promise<string> {
  const parts = readZipEntries(await readDocument(path, MAX_XLSX_FILE_BYTES), {
    include: name =>
      [WORKBOOK, RELATIONSHIPS, SHARED_STRINGS].includes(name) || /^xl\/worksheets\/.+\.xml$/i.test(name),
    maxEntryBytes: MAX_XLSX_ZIP_ENTRY_BYTES,
    maxTotalBytes: MAX_XLSX_ZIP_TOTAL_BYTES,
  })
  const xmlOf = (name: string) => parts.get(name)?.toString() ?? ''
  const sharedStrings = parseSharedStrings(xmlOf(SHARED_STRINGS))
  const partNames = parseRelationships(xmlOf(RELATIONSHIPS))

  const lines = new BoundedLines()
  lines.add(`# ${basename(path)}`, '')
  let sheetCount = 0
  for (const sheet of elementsNamed('sheet', xmlOf(WORKBOOK))) {
    const id = sheet.get('r:id')
    if (!id) continue
    // Counts filled sheets only, but is checked before the sheet is read: after 20 filled ones,
    // the next throws even if it is empty.
    assertWithin(sheetCount + 1, MAX_XLSX_SHEETS)
    // An id without a target leads to the empty name, under which no part lies, so the sheet
    // passes for an empty one.
    const partName = partNames.get(id) ?? ''
    const sheetXml = xmlOf(partName)
    const rows = parseWorksheetRows(sheetXml, sharedStrings)
    if (rows.length === 0) {
      // Empty sheets count for no limit, so one of them must not be read again and again.
      parts.delete(partName)
      continue
    }
    lines.add(`## ${sheet.get('name') || 'Sheet'}`, '')
    for (const line of rowsToMarkdownTable(rows, joinedCellsOf(sheetXml, rows))) lines.add(line)
    lines.add('')
    sheetCount++
  }
  return sheetCount > 0 ? lines.text() : ''
}

/** Some programs write all names with a prefix, such as "x:row". */
function scanSheetXml(xml: string, { open, close, text }: XmlVisitor): void {
  // Without a colon, indexOf gives -1 and the slice from 0 keeps the whole name. Attribute names
  // keep their prefix, as "r:id" does.
  const localName = (name: string) => name.slice(name.indexOf(':') + 1)
  scanXml(xml, { open: (name, tag) => open(localName(name), tag), close: name => close?.(localName(name)), text })
}

function elementsNamed(wanted: string, xml: string): Map<string, string>[] {
  const elements: Map<string, string>[] = []
  scanSheetXml(xml, {
    open(name, tag) {
      if (name === wanted && tag.includes('=')) elements.push(attributesOf(tag))
    },
  })
  return elements
}

function parseRelationships(xml: string): Map<string, string> {
  const partNames = new Map<string, string>()
  for (const relationship of elementsNamed('Relationship', xml)) {
    const [id, target] = [relationship.get('Id'), relationship.get('Target')]
    // A target counts from the folder xl unless it begins with a slash: "worksheets/a.xml" and
    // "/xl/worksheets/a.xml" both become "xl/worksheets/a.xml".
    if (id && target) partNames.set(id, normalizeEntryName(/^[/\\]/.test(target) ? target : `xl/${target}`))
  }
  return partNames
}

function parseSharedStrings(xml: string): string[] {
  const strings: string[] = []
  let current = ''
  let isInText = false
  // Japanese texts are followed by how they are read aloud.
  let isInReading = false
  scanSheetXml(xml, {
    open(name) {
      if (name === 'rPh') isInReading = true
      if (name === 't') isInText = !isInReading
    },
    close(name) {
      if (name === 'rPh') isInReading = false
      if (name === 't') isInText = false
      if (name !== 'si') return
      // Empty strings are kept too, because cells refer to a string by its position. Several
      // pieces of text in one item have been joined by now.
      strings.push(current.trim())
      current = ''
    },
    text(text) {
      if (isInText) current += text
    },
  })
  return strings
}

/** A cell's type, and what its elements for value, formula and text hold. */
interface Cell {
  type?: string
  v: string
  f: string
  t: string
}

function parseWorksheetRows(xml: string, sharedStrings: readonly string[]): Row[] {
  const rows: Row[] = []
  let row: Row = { number: 0, cells: new Map() }
  let cell: Cell | undefined
  let field: 'v' | 'f' | 't' | undefined
  let column = -1
  let length = 0
  scanSheetXml(xml, {
    open(name, tag) {
      if (name === 'v' || name === 'f' || name === 't') field = name
      if (name === 'row') row = { number: Number(attributesOf(tag).get('r')) || row.number + 1, cells: new Map() }
      if (name !== 'c') return
      const attributes = attributesOf(tag)
      // A cell without a reference stands right of the one before it. The reset to -1 at the end
      // of a row puts the first such cell into column 0.
      column = columnOf(attributes.get('r')) ?? column + 1
      cell = { type: attributes.get('t'), v: '', f: '', t: '' }
    },
    text(text) {
      if (cell && field) cell[field] += text
    },
    close(name) {
      if (name === field) field = undefined
      if (name === 'c' && cell) {
        const text = cellText(cell, sharedStrings).trim()
        // Summed up cell by cell, since many cells may repeat one long shared string and fill the
        // memory before any line is written.
        length += text.length
        assertWithin(length, MAX_DOCUMENT_CHARS)
        if (text) row.cells.set(column, text)
        cell = undefined
      } else if (name === 'row') {
        // push returns the new length, so the 5,001st row with text throws. Rows without text
        // neither count nor get a place.
        if (row.cells.size > 0) assertWithin(rows.push(row), MAX_XLSX_ROWS_PER_SHEET)
        column = -1
      }
    },
  })
  return rows
}

/** Such as "A2:C5", by the places of their rows among those that have text. */
function joinedCellsOf(xml: string, rows: readonly Row[]): JoinedCells[] {
  // With text in rows 1, 2 and 5, "A2:C5" starts at place 1 and ends before place 3, which makes 2
  // rows and 3 columns. A range whose first row has no text is dropped.
  const places = new Map(rows.map(({ number }, place) => [number, place]))
  return elementsNamed('mergeCell', xml).flatMap(cells => {
    const [from = '', to = ''] = (cells.get('ref') ?? '').split(':')
    const [column = -1, lastColumn = -1] = [columnOf(from), columnOf(to)]
    const row = places.get(rowOf(from))
    if (row === undefined) return []
    let end = row + 1
    // Infinity stands behind the last row and ends the loop there.
    while ((rows[end]?.number ?? Infinity) <= rowOf(to)) end++
    return { row, column, rows: end - row, columns: lastColumn - column + 1 }
  })
}

/**
 * Without digits this is NaN, which matches no place and fails each comparison.
 */
const rowOf = (reference: string): number => Number(/\d+$/.exec(reference)?.[0])

/** "A1" is in column 0, "AA1" in column 26. */
function columnOf(reference = ''): number | undefined {
  const letters = /^[a-z]{1,10}/i.exec(reference)?.[0].toUpperCase()
  // For "AA1" the sum goes from 1 to 1 * 26 + 1 = 27, less 1 is 26. No letters give undefined
  // rather than a number, so that callers can fall back with ??.
  return letters ? [...letters].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0) - 1 : undefined
}

function cellText({ type, v, f, t }: Cell, sharedStrings: readonly string[]): string {
  if (type === 's') return sharedStrings[Number.parseInt(v, 10)] ?? ''
  if (type === 'inlineStr') return t
  if (type === 'b') return v.trim() === '1' ? 'TRUE' : 'FALSE'
  // The stored value wins, and the formula shows only where no value was saved. Rounding to 15
  // digits turns 65.900000000000006 into 65.9.
  return withoutRoundingError(v) || f
}

/** Excel stores 65.9 as "65.900000000000006", and shows no more than 15 digits itself. */
const withoutRoundingError = (value: string): string =>
  /^-?\d+\.\d+$/.test(value) && value.length > 16 ? String(Number(Number(value).toPrecision(15))) : value

function* rowsToMarkdownTable(rows: readonly Row[], joined: readonly JoinedCells[]): Generator<string> {
  let width = 0
  for (const { cells } of rows) for (const column of cells.keys()) width = Math.max(width, column + 1)
  // Has to come before any line is built: a single cell in a far column would otherwise make every
  // line that wide.
  assertWithin(width * ' | '.length, MAX_DOCUMENT_CHARS)
  const line = (cell: (column: number) => string) =>
    `| ${Array.from({ length: width }, (_, column) => cell(column)).join(' | ')} |`
  const texts = rows.map(({ cells }) => {
    const row: string[] = []
    for (const [column, text] of cells) row[column] = text
    return row
  })
  for (const [index, row] of spreadJoinedCells(texts, joined).entries()) {
    // The first row with text serves as the header, and a blank in it gets a name by its column,
    // such as "列 3" for column 2.
    yield line(column => escapeMarkdownTableCell(row[column] || (index === 0 ? `列 ${column + 1}` : '')))
    if (index === 0) yield line(() => '---')
  }
}

/**
 * A bare pipe would start another cell, and a line break would end the row.
 */
const escapeMarkdownTableCell = (text: string): string => text.replaceAll('|', '\\|').replace(/\r?\n/g, '<br>')
