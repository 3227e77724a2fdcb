import { cutText } from '../../../common/cut-text'

/** A piece of a page, with its place there. */
export interface PagePart {
  text: string
  charStart: number
  charEnd: number
}

interface Row extends Omit<PagePart, 'text'> {
  cells: string[]
}

/** Names stand with each of their cells, and a stranger's may be a whole page. */
const MAX_NAME_LENGTH = 40
/** A sheet often begins with its title, or with who made it. These rows have few cells. */
const ROWS_WITH_NAMES = 5
const SHARE_OF_NAMES = 0.6

/**
 * One part for each row, and each cell behind the name of its column: a model is shown a few rows from the middle, and
 * has to know what their numbers are.
 */
export function nameCells(rows: readonly Row[]): PagePart[] {
  const filled = ({ cells }: Row) => cells.filter(cell => cell && !/^列 \d+$/.test(cell)).length
  const beginning = rows.slice(0, ROWS_WITH_NAMES)
  const most = Math.max(...beginning.map(filled))
  const header = beginning.findIndex(row => filled(row) >= most * SHARE_OF_NAMES)
  const names = rows[header]?.cells.map(name => cutText(name, MAX_NAME_LENGTH)) ?? []
  // A table whose first row has figures has no names.
  const hasNames =
    rows.length > 1 && names.length > 1 && !names.some(name => /^[-+]?\d[\d.,%]*$/.test(name) && !/^\d{4}$/.test(name))
  return rows.map(({ cells, charStart, charEnd }, number) => {
    const isNamed = hasNames && number > header
    const texts = cells.map((cell, column) => cell && (isNamed && names[column] ? `${names[column]}: ${cell}` : cell))
    return { text: `| ${texts.filter(Boolean).join(' | ')} |`, charStart, charEnd }
  })
}

/** The cells of a line such as "| a | b\|c |". */
const markdownCells = (line: string): string[] =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map(cell => cell.trim().replaceAll('\\|', '|'))

const isRule = (line: string): boolean => /^[\s|:-]+$/.test(line) && line.includes('|') && line.includes('-')

/** The parts of a section: what stands between its tables, and the rows of these. */
export function splitTables(section: PagePart): (PagePart & { isRow?: boolean })[] {
  const { text, charStart, charEnd } = section
  if (!text.includes('|')) return [section]
  const lines = text.split('\n')
  const starts: number[] = []
  let length = 0
  for (const line of lines) {
    starts.push(charStart + length)
    length += line.length + 1
  }
  const placeOf = (line: number) => starts[line] ?? charEnd
  const parts: (PagePart & { isRow?: boolean })[] = []
  let done = 0
  const addProse = (end: number) => {
    if (end > done)
      parts.push({ text: lines.slice(done, end).join('\n'), charStart: placeOf(done), charEnd: placeOf(end) })
  }
  for (let number = 1; number < lines.length; number++) {
    if (!isRule(lines[number] ?? '') || !lines[number - 1]?.includes('|')) continue
    let end = number + 1
    while (lines[end]?.includes('|')) end++
    addProse(number - 1)
    const rows = lines.slice(number - 1, end).flatMap((line, index) => {
      const place = number - 1 + index
      return index === 1
        ? []
        : [{ cells: markdownCells(line), charStart: placeOf(place), charEnd: placeOf(place) + line.length }]
    })
    for (const row of nameCells(rows)) parts.push({ ...row, isRow: true })
    done = end
    number = end
  }
  addProse(lines.length)
  return parts
}

/** The rows of a text in which commas, semicolons or tabs stand between the cells. */
export function readSeparatedRows({ text, charStart }: PagePart): Row[] {
  const [firstLines = ''] = /^(?:.*\n?){1,5}/.exec(text) ?? []
  const [separator = ','] = [',', '\t', ';'].sort(
    (one, other) => firstLines.split(other).length - firstLines.split(one).length,
  )
  const rows: Row[] = []
  let cells: string[] = []
  let start = 0
  // A cell in quotes may hold separators and line ends, and a quote twice.
  const cell = new RegExp(`(?:"((?:[^"]|""){0,2000})"|([^${separator}\\n]*))(${separator}|\\n|$)`, 'y')
  while (cell.lastIndex < text.length) {
    const found = cell.exec(text)
    if (!found) break
    cells.push((found[1]?.replaceAll('""', '"') ?? found[2] ?? '').replace(/\s+/g, ' ').trim())
    if (found[3] === separator) continue
    const charEnd = charStart + cell.lastIndex - (found[3] ? 1 : 0)
    if (cells.some(Boolean)) rows.push({ cells, charStart: charStart + start, charEnd })
    cells = []
    start = cell.lastIndex
  }
  return rows
}
