import { useEffect, useMemo, useState } from 'react'
import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import { parseJson } from '../blocks/deep-parse-json'
import { fitsDataTable } from '../drawing-budget'
import { usePlatform } from '../platform'
import { cellText, cellValue, readNumber, type TableColumn, type TableRow } from './cell-values'

type JsonObject = Readonly<Record<string, unknown>>

/** The table that a fence describes, with the rows that lie in it or in a file of their own. */
export interface TableSource {
  columns: TableColumn[]
  rows: TableRow[]
  /** What the fence, or else the file, says under this name. */
  textOf: (name: string) => string
}

/** Undefined when the text of a fence is no table, as while it is still being written. */
export function parseTableFence(code: string): JsonObject | undefined {
  // A long table arrives in hundreds of pieces, and only the last one is worth reading.
  if (!code.trimEnd().endsWith('}')) return undefined
  try {
    const fence = parseJson(code)
    if (!isRecord(fence)) return undefined
    return filePath(fence) || (Array.isArray(fence.columns) && Array.isArray(fence.rows)) ? fence : undefined
  } catch {
    return undefined
  }
}

const filePath = (fence: JsonObject | undefined) => (typeof fence?.src === 'string' && fence.src) || undefined

export function parseDataFile(text: string, whenForeign: string): JsonObject {
  let content: unknown
  try {
    content = parseJson(text)
  } catch {
    throw new Error('Failed to parse data file as JSON')
  }
  if (Array.isArray(content)) return { rows: content }
  if (isRecord(content)) return content
  throw new Error(whenForeign)
}

/** Throws for columns and rows that are none. */
export function joinTable(fence: JsonObject, file?: JsonObject): TableSource {
  const fenceColumns = listOf(fence.columns)
  const columns = (fenceColumns.length > 0 || !file ? fenceColumns : listOf(file.columns)).map(readColumn)
  const rows = listOf((file ?? fence).rows).map(needObject)
  const hasCents = (column: TableColumn) =>
    column.type === 'currency' && rows.some(row => !Number.isInteger(readNumber(cellValue(row, column)) ?? 0))
  return {
    columns: columns.map(column => (hasCents(column) ? { ...column, hasCents: true } : column)),
    rows,
    textOf: name => cellText(fence[name] ?? file?.[name]),
  }
}

const fits = (fence: JsonObject, file?: JsonObject) =>
  fitsDataTable(
    listOf((file ?? fence).rows).length,
    Math.max(listOf(fence.columns).length, listOf(file?.columns).length),
  )

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function needObject(value: unknown): JsonObject {
  if (!isRecord(value)) throw new Error(`Not a column or a row: ${cellText(value)}`)
  return value
}

function readColumn(value: unknown): TableColumn {
  const { key, label, type, align } = needObject(value)
  return {
    key: cellText(key),
    label: cellText(label),
    type: typeof type === 'string' ? type : undefined,
    align: align === 'left' || align === 'center' || align === 'right' ? align : undefined,
  }
}

export interface TableReading {
  /** Missing when the fence is no table, or too large a one. */
  source?: TableSource
  tooLarge?: boolean
  /** The source has no rows yet, since they lie in a file that is being read, or that cannot be read. */
  loading?: boolean
  error?: string
}

type FileReading = { path: string; text: string } | { path: string; error: string }

/** Reads a fence, and the data file that it names. `whenForeign` says that the file holds something else. */
export function useTableSource(code: string, whenForeign: string): TableReading {
  const { onReadFile } = usePlatform()
  const fence = useMemo(() => parseTableFence(code), [code])
  const path = filePath(fence)
  const [reading, setReading] = useState<FileReading>()
  useEffect(() => {
    if (!path || !onReadFile) return
    let overtaken = false
    const take = (result: FileReading) => overtaken || setReading(result)
    onReadFile(path).then(
      text => take({ path, text }),
      error => take({ path, error: (error instanceof Error && error.message) || 'Failed to read data file' }),
    )
    return () => {
      overtaken = true
    }
  }, [path, onReadFile])

  const text = reading && 'text' in reading ? reading.text : undefined
  const file = useMemo(() => {
    if (text === undefined) return undefined
    try {
      return { content: parseDataFile(text, whenForeign) }
    } catch (error) {
      return { error: errorText(error) }
    }
  }, [text, whenForeign])

  return useMemo(() => {
    if (fence && !fits(fence, file?.content)) return { tooLarge: true }
    if (!fence || (path && !onReadFile)) return {}
    if (!path) return { source: joinTable(fence) }
    if (reading?.path !== path) return { source: joinTable(fence, {}), loading: true }
    if (file?.content) return { source: joinTable(fence, file.content) }
    return { source: joinTable(fence, {}), error: 'error' in reading ? reading.error : file?.error }
  }, [fence, path, onReadFile, reading, file])
}
