/** Cells that their author has joined to one. Its text stands in the first of them, the others are empty. */
export interface JoinedCells {
  row: number
  column: number
  rows: number
  columns: number
}

const FIGURE = /^[-+]?\d[\d.,]*%?$/
/** Longer ones name nothing. */
const LONGEST_NAME = 60
/** For all rows together: a stranger's table may join any number of them. */
const MOST_REPEATED_CHARS = 200_000
const MOST_ROWS_OF_HEADINGS = 4

/**
 * Lets each row say by itself what joined cells say of it, since a reader is often shown a single one. A name beside
 * several rows stands in each of them, and one above several columns goes into the names below it. Rows in which
 * nothing stands are left out.
 */
export function spreadJoinedCells(rows: readonly string[][], joined: readonly JoinedCells[]): string[][] {
  const filled = new Set(rows.filter(row => row.some(Boolean)))
  let room = MOST_REPEATED_CHARS
  for (const { row, column, rows: height } of joined) {
    const text = rows[row]?.[column]
    // A figure would be added up several times. In the first column it is a date or the number of an order.
    if (!text || text.length > LONGEST_NAME || (column > 0 && FIGURE.test(text))) continue
    for (let next = row + 1; next < Math.min(row + height, rows.length) && room > 0; next++) {
      room -= text.length
      const covered = rows[next]
      if (covered) covered[column] ||= text
    }
  }
  const merged = joinHeadings(rows, joined)
  return rows.filter(row => filled.has(row) && !merged.has(row))
}

/** Writes names that stand above others in front of these, and answers the rows that are told by that. */
function joinHeadings(rows: readonly string[][], joined: readonly JoinedCells[]): Set<string[]> {
  const told = new Set<string[]>()
  // Above the headings there may be a title, alone in its row.
  const first = rows.findIndex(row => row.filter(Boolean).length > 1)
  for (let number = first; told.size < MOST_ROWS_OF_HEADINGS; number++) {
    const [names, below] = [rows[number], rows[number + 1]]
    if (!names || !below) break
    const groups = joined.filter(
      ({ row, column, columns }) => row === number && columns > 1 && names[column] && names[column] !== below[column],
    )
    if (groups.length === 0) break
    const inGroups = new Map(
      groups.map(group => [group.column, below.slice(group.column, group.column + group.columns)]),
    )
    const isHeading =
      [...inGroups.values()].every(
        cells => cells.filter(Boolean).length > 1 && !cells.some(cell => FIGURE.test(cell)),
      ) && names.every((name, column) => !name || inGroups.has(column) || !below[column] || below[column] === name)
    if (!isHeading) break
    for (const [column, name] of names.entries()) {
      const cells = inGroups.get(column)
      if (!cells) below[column] ||= name
      for (const [place, cell] of cells?.entries() ?? []) if (cell) below[column + place] = `${name} ${cell}`
    }
    told.add(names)
  }
  return told
}
