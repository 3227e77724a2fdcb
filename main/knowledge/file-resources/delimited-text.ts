import { type FileMedia, fileExtension, normalizeMimeType } from './text-decoding'

const DELIMITERS = [',', '\t', ';', '|'] as const

export interface DelimitedTable {
  delimiter: string
  /** The first one holds the names of the columns; all have the same number of fields. */
  records: string[][]
}

/** Reads a text as a table, whatever its file is called. The file's type only breaks ties and allows a lone header. */
export function detectDelimitedText(text: string, media: FileMedia, isTruncated: boolean): DelimitedTable | null {
  const preferred = preferredDelimiter(media)
  let best: (DelimitedTable & { score: number }) | null = null
  for (const delimiter of DELIMITERS) {
    const isPreferred = delimiter === preferred
    const records = parseDelimitedRecords(text, delimiter, isTruncated)
    const width = records?.[0]?.length ?? 0
    if (!records || width < 2 || records.some(record => record.length !== width)) continue
    if (records.length === 1 && !isPreferred) continue
    const score = records.length * 1000 + width * 10 + (isPreferred ? 100 : 0)
    if (!best || score > best.score) best = { delimiter, records, score }
  }
  return best
}

function preferredDelimiter({ mimeType, displayName }: FileMedia): string | undefined {
  const type = normalizeMimeType(mimeType)
  const extension = fileExtension(displayName)
  if (type === 'text/tab-separated-values' || extension === '.tsv') return '\t'
  return type === 'text/csv' || extension === '.csv' ? ',' : undefined
}

/**
 * Nothing when the quotes make no sense. Blank lines don't count, and of a truncated text the last record is left
 * out unless its line ends.
 */
export function parseDelimitedRecords(text: string, delimiter: string, isTruncated: boolean): string[][] | null {
  const records: string[][] = []
  let record: string[] = []
  let field = ''
  let quotes: 'none' | 'open' | 'closed' = 'none'
  const endField = () => {
    record.push(field)
    field = ''
    quotes = 'none'
  }
  const endRecord = () => {
    endField()
    if (record.length > 1 || record[0]) records.push(record)
    record = []
  }

  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index)
    if (quotes === 'open') {
      if (character !== '"') field += character
      else if (text[index + 1] === '"') {
        field += character
        index++
      } else quotes = 'closed'
    } else if (character === delimiter) endField()
    else if (character === '\n' || character === '\r') {
      if (character === '\r' && text[index + 1] === '\n') index++
      endRecord()
    } else if (quotes === 'closed') return null
    else if (character === '"' && field === '') quotes = 'open'
    else field += character
  }

  if (isTruncated) return records
  if (quotes === 'open') return null
  if (field || record.length > 0 || quotes === 'closed') endRecord()
  return records
}
