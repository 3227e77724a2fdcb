import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import Database from 'better-sqlite3'
import { columnsOf } from './columns'
import { pagesInLog } from './pages-in-log'

/** The kinds of pages that hold a table, as https://www.sqlite.org/fileformat2.html names them. */
const INTERIOR = 5
const LEAF = 13

const FILE_HEADER_BYTES = 100
/** SQLite's own choice, which nothing here changes. The header, which tells it too, may be damaged. */
const PAGE_BYTES = 4096

const EVERYWHERE = { after: Number.NEGATIVE_INFINITY, last: Number.POSITIVE_INFINITY }

export type StoredValue = string | number | Buffer | null

export interface FoundRow {
  id: number
  values: readonly StoredValue[]
}

/** The ids above `after`, up to `last`. */
export interface Stretch {
  after: number
  last: number
}

export const isWithin = ({ after, last }: Stretch, id: number): boolean => id > after && id <= last

/** With the ids that its tree puts there. */
interface Leaf extends Stretch {
  page: number
}

/** How a schema names a table. */
export interface Definition {
  name: string
  root: number
  sql: string
}

interface Table {
  columns: string[]
  leaves: Leaf[]
  /** Here its pages can't be reached from its root. */
  gaps: Stretch[]
}

const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/**
 * Reads the rows of a damaged database without SQLite, which gives up all that hangs below a damaged page. Here a page
 * costs what stood on it: rows that no root leads to any more are found too.
 */
export class DatabasePages {
  private readonly file: number
  private readonly pageCount: number
  private readonly newerPages: Map<number, Buffer>
  /** If not, removed rows are among the stray ones. */
  readonly knowsFreePages: boolean
  /** Unless the header is damaged. */
  readonly schemaVersion: number | undefined
  private readonly tables = new Map<string, Table>()
  /** Pages that are free or belong to a table. */
  private readonly taken = new Set<number>()

  /** Where the place of a table is damaged too, it is looked for where a new database has it. */
  constructor(path: string, usual: readonly Definition[]) {
    this.file = openSync(path, 'r')
    this.newerPages = pagesInLog(`${path}-wal`, PAGE_BYTES)
    let pageCount = Math.ceil(fstatSync(this.file).size / PAGE_BYTES)
    for (const number of this.newerPages.keys()) pageCount = Math.max(pageCount, number)
    this.pageCount = pageCount
    const firstPage = this.read(1) ?? Buffer.alloc(PAGE_BYTES)
    const hasHeader = firstPage.toString('latin1', 0, 15) === 'SQLite format 3'
    this.schemaVersion = hasHeader ? firstPage.readUInt32BE(60) : undefined
    this.takeFreePages(firstPage.readUInt32BE(32))
    this.knowsFreePages = hasHeader && this.taken.size === firstPage.readUInt32BE(36)
    for (const { name, root, sql } of [...this.readSchema(), ...usual]) {
      if (this.tables.has(name)) continue
      let columns = columnsIn(sql)
      // One changed letter makes the text unreadable, and the rows are still sound.
      if (columns.length === 0) columns = columnsIn(usual.find(known => known.name === name)?.sql ?? '')
      this.tables.set(name, { columns, ...this.followTree(root) })
    }
  }

  close(): void {
    closeSync(this.file)
  }

  /** As the file itself says, which may be older than this program. */
  columnsOf(table: string): readonly string[] {
    return this.tables.get(table)?.columns ?? []
  }

  /** Hands out each row, and answers where rows can't be read, are refused or stand in the wrong place. */
  readTable(name: string, take: (row: FoundRow) => boolean): Stretch[] {
    const { leaves, gaps } = this.tables.get(name) ?? { leaves: [], gaps: [EVERYWHERE] }
    const isDamaged = (leaf: Leaf) => {
      const strange = [...this.rowsOn(leaf.page)].filter(row => !(row && take(row) && isWithin(leaf, row.id)))
      return strange.length > 0
    }
    return [...gaps, ...leaves.filter(isDamaged)]
  }

  /** Rows that belong to one of the broken tables. Which one, their values must tell. */
  *strayRows(): Generator<FoundRow> {
    for (const page of this.strayLeaves()) for (const row of this.rowsOn(page)) if (row) yield row
  }

  private *strayLeaves(): Generator<number> {
    for (let number = 2; number <= this.pageCount; number++) {
      if (!this.taken.has(number) && this.kindOf(number) === LEAF) yield number
    }
  }

  private takeFreePages(first: number): void {
    for (let trunk = first; this.isPage(trunk) && !this.taken.has(trunk); ) {
      this.taken.add(trunk)
      const page = this.read(trunk)
      const count = Math.min(page?.readUInt32BE(4) ?? 0, PAGE_BYTES / 4 - 2)
      for (let index = 0; index < count; index++) this.taken.add(page?.readUInt32BE(8 + 4 * index) ?? 0)
      trunk = page?.readUInt32BE(0) ?? 0
    }
  }

  private readSchema(): Definition[] {
    const { leaves, gaps } = this.followTree(1)
    const found: Definition[] = []
    for (const page of [...leaves.map(leaf => leaf.page), ...(gaps.length > 0 ? this.strayLeaves() : [])]) {
      const definitions = [...this.rowsOn(page)].flatMap(toDefinition)
      if (definitions.length > 0) this.taken.add(page)
      found.push(...definitions)
    }
    return found
  }

  /** The leaves in the order of their rows. */
  private followTree(root: number): Pick<Table, 'leaves' | 'gaps'> {
    const leaves: Leaf[] = []
    const gaps: Stretch[] = []
    const visit = (page: number, stretch: Stretch) => {
      const kind = this.isPage(page) && !this.taken.has(page) ? this.kindOf(page) : undefined
      const children = kind === INTERIOR ? this.childrenOf(page, stretch) : undefined
      if (kind !== LEAF && !children) {
        gaps.push(stretch)
        return
      }
      this.taken.add(page)
      if (kind === LEAF) leaves.push({ page, ...stretch })
      for (const child of children ?? []) visit(child.page, child)
    }
    visit(root, EVERYWHERE)
    return { leaves, gaps }
  }

  private isPage(number: number): boolean {
    return number >= 1 && number <= this.pageCount
  }

  private kindOf(number: number): number | undefined {
    return this.read(number)?.[startOf(number)]
  }

  /** Nothing for a page of which only a part is damaged: one wrong child would take the rows of another table. */
  private childrenOf(number: number, stretch: Stretch): Leaf[] | undefined {
    const page = this.read(number)
    if (!page) return undefined
    try {
      const cells = cellsOf(page, startOf(number), 12)
      const pages = [...cells.map(cell => page.readUInt32BE(cell)), page.readUInt32BE(startOf(number) + 8)]
      const limits = [stretch.after, ...cells.map(cell => readVariable(page, cell + 4).value), stretch.last]
      const children = pages.map((child, index) => ({
        page: child,
        after: limits[index] ?? 0,
        last: limits[index + 1] ?? 0,
      }))
      const isSound =
        children.every(child => child.after < child.last && this.isPage(child.page)) &&
        new Set(pages).size === pages.length
      return isSound ? children : undefined
    } catch {
      return undefined
    }
  }

  /** Nothing stands for those that can't be read. */
  private *rowsOn(leaf: number): Generator<FoundRow | undefined> {
    const page = this.read(leaf)
    let cells: number[] = []
    try {
      if (page) cells = cellsOf(page, startOf(leaf), 8)
    } catch {
      yield undefined
    }
    for (const cell of cells) yield page && this.readRow(page, cell)
  }

  private readRow(page: Buffer, cell: number): FoundRow | undefined {
    try {
      const size = readVariable(page, cell)
      const id = readVariable(page, size.end)
      return { id: id.value, values: readRecord(this.readPayload(page, id.end, size.value)) }
    } catch {
      return undefined
    }
  }

  /** What is too long for its page goes on in a chain of others. */
  private readPayload(page: Buffer, start: number, size: number): Buffer {
    const most = PAGE_BYTES - 35
    if (size > PAGE_BYTES * this.pageCount) throw new RangeError('longer than the file')
    if (size <= most) return slice(page, start, size)
    const least = Math.floor(((PAGE_BYTES - 12) * 32) / 255) - 23
    const fitting = least + ((size - least) % (PAGE_BYTES - 4))
    const local = fitting <= most ? fitting : least
    const parts = [slice(page, start, local)]
    let next = page.readUInt32BE(start + local)
    for (let rest = size - local; rest > 0; ) {
      const overflow = this.isPage(next) ? this.read(next) : undefined
      if (!overflow) throw new RangeError('the chain is torn')
      parts.push(slice(overflow, 4, Math.min(rest, PAGE_BYTES - 4)))
      rest -= PAGE_BYTES - 4
      next = overflow.readUInt32BE(0)
    }
    return Buffer.concat(parts)
  }

  private read(number: number): Buffer | undefined {
    const newer = this.newerPages.get(number)
    if (newer) return newer
    const page = Buffer.allocUnsafe(PAGE_BYTES)
    try {
      return readSync(this.file, page, 0, PAGE_BYTES, (number - 1) * PAGE_BYTES) === PAGE_BYTES ? page : undefined
    } catch {
      // The disk itself can't read it.
      return undefined
    }
  }
}

function toDefinition(row: FoundRow | undefined): Definition[] {
  const [type, name, , root, sql] = row?.values.length === 5 ? row.values : []
  if (type !== 'table' || typeof name !== 'string' || typeof sql !== 'string') return []
  // Virtual tables have no pages of their own.
  return typeof root === 'number' && root > 0 ? [{ name, root, sql }] : []
}

const startOf = (number: number): number => (number === 1 ? FILE_HEADER_BYTES : 0)

function cellsOf(page: Buffer, start: number, headerBytes: number): number[] {
  const count = page.readUInt16BE(start + 3)
  return Array.from({ length: count }, (_, index) => page.readUInt16BE(start + headerBytes + 2 * index))
}

function slice(page: Buffer, start: number, length: number): Buffer {
  if (start + length > page.length) throw new RangeError('beyond the page')
  return page.subarray(start, start + length)
}

/** Seven bits a byte, and eight in the ninth. */
function readVariable(bytes: Buffer, start: number): { value: number; end: number } {
  let value = 0
  for (let at = start; at < start + 8; at++) {
    const byte = bytes.readUInt8(at)
    value = value * 128 + (byte & 127)
    if (byte < 128) return { value, end: at + 1 }
  }
  return { value: value * 256 + bytes.readUInt8(start + 8), end: start + 9 }
}

const INTEGER_BYTES = [0, 1, 2, 3, 4, 6, 8]

function readRecord(payload: Buffer): StoredValue[] {
  const header = readVariable(payload, 0)
  const values: StoredValue[] = []
  let start = header.value
  for (let at = header.end; at < header.value; ) {
    const type = readVariable(payload, at)
    at = type.end
    const length =
      type.value >= 12 ? Math.floor((type.value - 12) / 2) : type.value === 7 ? 8 : (INTEGER_BYTES[type.value] ?? 0)
    values.push(readValue(slice(payload, start, length), type.value))
    start += length
  }
  if (start !== payload.length) throw new RangeError('not a row')
  return values
}

function readValue(bytes: Buffer, type: number): StoredValue {
  if (type >= 12) return type % 2 ? text.decode(bytes) : bytes
  if (type === 0) return null
  if (type === 7) return bytes.readDoubleBE()
  if (type === 8 || type === 9) return type - 8
  if (type > 9) throw new RangeError('not a value')
  return type === 6 ? Number(bytes.readBigInt64BE()) : bytes.readIntBE(0, bytes.length)
}

/** SQLite itself knows best what a table's text says. */
function columnsIn(sql: string): string[] {
  const database = new Database(':memory:')
  try {
    database.exec(sql)
    const name = database.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().get()
    return name ? columnsOf(database, name).map(column => column.name) : []
  } catch {
    return []
  } finally {
    database.close()
  }
}
