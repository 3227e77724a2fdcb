/*
 * Turns columns and rows into the bytes of a workbook and offers them as a download. The sheet is
 * written as XML text, with labels in row 1 and one row for each table row below, then zipped
 * together with the fixed parts. The type of the column decides the look of a cell, while the
 * value itself decides whether it is stored as number or as text.
 */
import { strToU8, zipSync } from 'fflate'
import { badgeTone, cellText, cellValue, readNumber, type TableColumn, type TableRow } from './cell-values'
import { CONTENT_TYPES, RELS, S, SPREADSHEET, STYLES, WORKBOOK, WORKBOOK_RELS, WORKBOOK_TYPE } from './workbook-parts'

/** Offers the table as a workbook with one sheet for download. */
export function tableToXlsx(columns: readonly TableColumn[], rows: readonly TableRow[], filename: string) {
  const workbook = new Blob([buildWorkbook(columns, rows)], { type: WORKBOOK_TYPE })
  const link = document.createElement('a')
  // The object URL keeps the workbook in memory until it is revoked, which therefore comes after
  // the click that uses it.
  link.href = URL.createObjectURL(workbook)
  link.download = filename.endsWith('.xlsx') ? filename : `${filename}.xlsx`
  link.click()
  URL.revokeObjectURL(link.href)
}

/**
 * The names are paths that the content types and relationships refer to, so renaming one means
 * changing it there too.
 */
export const buildWorkbook = (columns: readonly TableColumn[], rows: readonly TableRow[]) =>
  zipSync({
    '[Content_Types].xml': strToU8(CONTENT_TYPES),
    '_rels/.rels': strToU8(RELS),
    'xl/workbook.xml': strToU8(WORKBOOK),
    'xl/_rels/workbook.xml.rels': strToU8(WORKBOOK_RELS),
    'xl/worksheets/sheet1.xml': strToU8(buildSheetXml(columns, rows)),
    'xl/styles.xml': strToU8(STYLES),
  })

export function buildSheetXml(columns: readonly TableColumn[], rows: readonly TableRow[]): string {
  const letters = columns.map((_, index) => colIndexToLetter(index))
  // Style 0 is the default and is left out. The text stands inline in the cell, so the workbook
  // needs no part for shared strings.
  const text = (place: string, style: number, content: string) =>
    `<c r="${place}"${style ? ` s="${style}"` : ''} t="inlineStr"><is><t>${xmlEscape(content)}</t></is></c>`
  const cell = (place: string, column: TableColumn, value: unknown) => {
    // A missing value writes no cell. The others do not shift, because each cell names its own
    // place.
    if (value === undefined) return ''
    const style = getCellStyle(column, value)
    // A whole number too long for a spreadsheet stays a text, or an id would lose its last digits.
    if (typeof value === 'number' && Number.isFinite(value))
      return `<c r="${place}"${style ? ` s="${style}"` : ''} t="n"><v>${value}</v></c>`
    return text(place, style, column.type === 'boolean' ? (value ? 'Yes' : 'No') : cellText(value))
  }
  const lines = rows.map((row, index) => {
    // Rows count from 1 and the first is the header, so the row at index 0 becomes row 2.
    const number = index + 2
    const cells = columns.map((column, place) => cell(`${letters[place]}${number}`, column, cellValue(row, column)))
    return `<row r="${number}">${cells.join('')}</row>`
  })
  const head = columns.map(({ label }, place) => text(`${letters[place]}1`, S.BOLD, label))
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><worksheet xmlns="${SPREADSHEET}"><sheetData><row r="1">${head.join('')}</row>${lines.join('')}</sheetData></worksheet>`
}

/**
 * The keys are the tones that badgeTone returns.
 */
const BADGE_STYLES = { success: S.BADGE_SUCCESS, danger: S.BADGE_ERROR, grey: S.BADGE_DEFAULT }

export function getCellStyle({ type, hasCents }: TableColumn, value: unknown): number {
  if (type === 'currency') return hasCents ? S.CURRENCY_CENTS : S.CURRENCY
  if (type === 'number' || type === 'formula') return S.NUMBER
  if (type === 'boolean') return value ? S.BOOL_YES : S.BOOL_NO
  if (type === 'badge') return BADGE_STYLES[badgeTone(value)]
  if (type !== 'percent') return S.DEFAULT
  // A text that is no number counts as 0 here and gets the look without colour.
  const number = readNumber(value) ?? 0
  if (number === 0) return S.PERCENT_ZERO
  return number > 0 ? S.PERCENT_POS : S.PERCENT_NEG
}

/** What XML forbids is left out: one such character, and no program opens the workbook. */
export const xmlEscape = (text: string) =>
  text
    .replace(/[^\t\n\r\x20-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&apos;')

/** The letters above a column: A to Z, then AA, AB and so on. */
export function colIndexToLetter(index: number): string {
  let letters = ''
  // There is no letter for zero, hence the minus one at each step. 701 gives Z and leaves
  // floor(701 / 26) - 1 = 25, which gives another Z and leaves -1, the end: ZZ.
  for (let rest = index; rest >= 0; rest = Math.floor(rest / 26) - 1)
    letters = String.fromCharCode(65 + (rest % 26)) + letters
  return letters
}
