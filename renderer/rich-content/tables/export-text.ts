/*
 * Writes a table as Markdown or as CSV: a line of labels, then a line for each row in the order
 * given.
 */
import { asSpreadsheetText } from '../../../common/spreadsheet-text'
import { cellText, cellValue, type TableColumn, type TableRow } from './cell-values'

export function tableToMarkdown(columns: readonly TableColumn[], rows: readonly TableRow[]): string {
  const line = (cells: string[]) => `| ${cells.join(' | ')} |`
  // Either sign would end the cell, and the rest of the table with it.
  const cell = (text: string) => text.replaceAll('|', '\\|').replace(/\r\n?|\n/g, '<br>')
  return [
    line(columns.map(({ label }) => cell(label))),
    line(columns.map(() => '---')),
    ...rows.map(row => line(columns.map(column => cell(cellText(cellValue(row, column)))))),
  ].join('\n')
}

export function tableToCsv(columns: readonly TableColumn[], rows: readonly TableRow[]): string {
  // A cell with a quote, a comma or a line break is put in quotes and its own quotes are doubled:
  // 6" pipe, steel becomes "6"" pipe, steel".
  const line = (cells: string[]) =>
    cells.map(text => (/[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)).join(',')
  return [
    line(columns.map(({ label }) => asSpreadsheetText(label))),
    ...rows.map(row =>
      line(
        columns.map(column => {
          const text = cellText(cellValue(row, column))
          // Text changes before line quotes it, so the quoting also covers whatever
          // asSpreadsheetText returns.
          return column.type === 'formula' ? text : asSpreadsheetText(text)
        }),
      ),
    ),
  ].join('\r\n')
}
