import { rm, writeFile } from 'node:fs/promises'
import { cutText } from '../../../common/cut-text'
import type { ResultFolder } from './result-folder'
import type { RowStore } from './rows'

const LONGEST_EXCEL_CELL = 32_767

/** Answers the result file's path. The csv file goes only when another format stands complete in its place. */
export async function finishResultFile(
  rows: RowStore,
  folder: ResultFolder,
  outputFormat: string,
  warn: (text: string) => void,
): Promise<string> {
  const csvPath = rows.append()
  const format = outputFormat.trim().toLowerCase()
  if (format !== 'xlsx' && format !== 'json') return csvPath
  const content = format === 'json' ? JSON.stringify(rows.all, null, 2) : await workbookOf(rows, warn)
  const path = folder.reserve(rows.stem, `.${format}`)
  await writeFile(path, content)
  await rm(csvPath)
  return path
}

async function workbookOf(rows: RowStore, warn: (text: string) => void): Promise<Buffer> {
  const { default: writeExcelFile } = await import('write-excel-file/node')
  const lines = [rows.columns.map(({ name }) => name), ...rows.all.map(row => rows.cellsOf(row))]
  if (lines.some(cells => cells.some(cell => String(cell).length > LONGEST_EXCEL_CELL)))
    warn(`有的内容超过了 Excel 单元格的 ${LONGEST_EXCEL_CELL} 个字符，已被截断。需要全文时请保存为 csv`)
  // With its type given, a text that begins with "=" stays a text.
  const cellOf = (cell: string | number) =>
    typeof cell === 'number'
      ? { type: Number, value: cell }
      : { type: String, value: cutText(cell, LONGEST_EXCEL_CELL) }
  return writeExcelFile(lines.map(cells => cells.map(cellOf))).toBuffer()
}
