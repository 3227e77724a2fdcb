import type { Connection } from '../database-runtime'
import { columnsOf, quoted } from './columns'
import { makeLostOwners } from './lost-owners'

interface LooseEnd {
  table: string
  rowid: number
  parent: string
  /** Which of the table's foreign keys. */
  fkid: number
}

/** Rows that point to lost ones lose the link, or go too where they can't be without it. No row can stop a rescue. */
export function cutLooseEnds(target: Connection): void {
  makeLostOwners(target)
  for (;;) {
    const looseEnds = target.pragma('foreign_key_check') as LooseEnd[]
    if (looseEnds.length === 0) return
    for (const looseEnd of looseEnds) if (!clearLink(target, looseEnd)) remove(target, looseEnd)
  }
}

/** Of a key over several columns the last one names the lost row; those before it say where that belongs. */
function clearLink(target: Connection, { table, rowid, fkid }: LooseEnd): boolean {
  const key = target.pragma(`foreign_key_list(${quoted(table)})`) as { id: number; from: string; on_delete: string }[]
  const mayBeEmpty = new Set(columnsOf(target, table).flatMap(({ name, notnull }) => (notnull ? [] : name)))
  const clearable = key.filter(
    ({ id, from, on_delete }) => id === fkid && on_delete !== 'CASCADE' && mayBeEmpty.has(from),
  )
  return clearable.reverse().some(({ from }) => {
    try {
      return target.prepare(`UPDATE ${quoted(table)} SET ${quoted(from)} = NULL WHERE rowid = ?`).run(rowid).changes > 0
    } catch {
      return false
    }
  })
}

const remove = (target: Connection, { table, rowid }: LooseEnd) =>
  target.prepare(`DELETE FROM ${quoted(table)} WHERE rowid = ?`).run(rowid)
