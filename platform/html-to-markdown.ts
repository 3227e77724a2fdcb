import { type JoinedCells, spreadJoinedCells } from './joined-cells'

const MOST_JOINED_COLUMNS = 50
const MOST_JOINED_ROWS = 65_534

interface TableCell {
  text: string
  /** How many it covers. */
  columns: number
  rows: number
}

/** The text of a web page with its headings, lists, tables and links. */
export async function htmlToMarkdown(html: string): Promise<string> {
  // Loaded only when a page is read: it would hold up the start of every turn.
  const { default: TurndownService } = await import('turndown')
  const converter = new TurndownService({ headingStyle: 'atx', codeBlockStyle: 'fenced', bulletListMarker: '-' })
  // A text such as "a_b" is read and searched as it stands.
  converter.escape = text => text
  converter.remove(['script', 'style', 'noscript', 'iframe', 'template'])
  // Pictures inside the page are long and say nothing.
  converter.addRule('images', {
    filter: 'img',
    replacement: (_content, node) => ('getAttribute' in node && node.getAttribute('alt')) || '',
  })
  // A value is known by its column, and cells have their places only in their whole table.
  const cellsOf = new WeakMap<object, TableCell[]>()
  const rowsOf = new WeakMap<object, TableCell[][]>()
  converter.addRule('cells', {
    filter: ['td', 'th'],
    replacement(content, cell) {
      const text = content.trim().replace(/\s+/g, ' ')
      return keepFor(cellsOf, cell.parentNode, {
        text: cell.querySelector?.('table') ? text : text.replaceAll('|', '\\|'),
        columns: Math.min(Math.max(Number(cell.getAttribute('colspan')) || 1, 1), MOST_JOINED_COLUMNS),
        rows: Math.min(Math.max(Number(cell.getAttribute('rowspan')) || 1, 1), MOST_JOINED_ROWS),
      })
    },
  })
  converter.addRule('rows', {
    filter: 'tr',
    replacement: (_content, row) => keepFor(rowsOf, row.closest?.('table'), cellsOf.get(row) ?? []),
  })
  converter.addRule('rowGroups', { filter: ['thead', 'tbody', 'tfoot'], replacement: content => content })
  converter.addRule('tables', {
    filter: 'table',
    replacement: (caption, table) => `\n\n${caption}\n\n${tableText(rowsOf.get(table) ?? [])}\n\n`,
  })
  return converter.turndown(html).replace(/\n{3,}/g, '\n\n')
}

function keepFor<Item>(lists: WeakMap<object, Item[]>, owner: object | null | undefined, item: Item): string {
  const list = owner && lists.get(owner)
  if (list) list.push(item)
  else if (owner) lists.set(owner, [item])
  return ''
}

function tableText(rows: readonly TableCell[][]): string {
  const joined: JoinedCells[] = []
  /** For each column the first row that no cell from above reaches into. */
  const free = new Uint32Array(2 * MOST_JOINED_COLUMNS)
  const texts = rows.map((cells, row) => {
    const placed: string[] = []
    for (const { text, columns, rows: height } of cells) {
      while ((free[placed.length] ?? 0) > row) placed.push('')
      const column = placed.length
      joined.push({ row, column, rows: height, columns })
      placed.push(text, ...Array.from({ length: columns - 1 }, () => ''))
      if (height > 1 && column < MOST_JOINED_COLUMNS) free.fill(row + height, column, column + columns)
    }
    return placed
  })
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
  // Below the first row stands a rule, by which readers of Markdown know a table.
  const [first, ...others] = spreadJoinedCells(texts, joined).map(cells => Array.from(cells, text => text ?? ''))
  return first ? [line(first), line(first.map(() => '---')), ...others.map(line)].join('\n') : ''
}
