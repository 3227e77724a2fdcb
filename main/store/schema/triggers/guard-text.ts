import type { Transitions } from '../state-machines'

// Each writer gives the text of one trigger that refuses a write with its message. Triggers that exist are left
// alone, since migration 11 states some of migration 9 again.

/** `write` names the guarded statement, such as "INSERT ON artifacts" or "UPDATE OF status ON artifacts". */
export function refuse(name: string, write: string, message: string): string {
  return guard(name, write, '', message)
}

export function refuseWhen(name: string, write: string, condition: string, message: string): string {
  return guard(name, write, `WHEN ${condition}`, message)
}

export function refuseUnless(name: string, write: string, condition: string, message: string): string {
  return guard(name, write, `WHEN NOT (${condition})`, message)
}

export function neverChanges(name: string, table: string, message: string): string {
  return refuse(name, `UPDATE ON ${table}`, message)
}

export function columnsFixed(name: string, table: string, columns: readonly string[], message: string): string {
  return refuseWhen(name, `UPDATE ON ${table}`, changed(...columns), message)
}

/** Lets `status` move only along the given transitions; leaving it as it is always passes. */
export function allowedMoves(name: string, table: string, moves: Transitions<string>, message: string): string {
  const allowed = Object.entries(moves)
    .filter(([, next]) => next.length > 0)
    .map(([from, next]) => `OLD.status = '${from}' AND NEW.status IN (${list(next)})`)
  const condition = ['NEW.status = OLD.status', ...allowed].join('\n  OR ')
  return refuseUnless(name, `UPDATE OF status ON ${table}`, condition, message)
}

/** True when one of the columns gets another value; going to or from NULL counts as a change. */
export function changed(...columns: string[]): string {
  return `(${columns.map(column => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')})`
}

/** True for rows that share these columns with the written row. */
export function same(...columns: string[]): string {
  return columns.map(column => `${column} = NEW.${column}`).join(' AND ')
}

export function exists(table: string, ...conditions: string[]): string {
  return `EXISTS (SELECT 1 FROM ${table} WHERE ${conditions.join(' AND ')})`
}

/** The new row's status is one of those that allow no further move. */
export function hasEnded(moves: Transitions<string>): string {
  const ends = Object.keys(moves).filter(status => moves[status]?.length === 0)
  return `NEW.status IN (${list(ends)})`
}

function guard(name: string, write: string, when: string, message: string): string {
  return `CREATE TRIGGER IF NOT EXISTS ${name} BEFORE ${write} ${when}
BEGIN SELECT RAISE(ABORT, '${message}'); END;`
}

function list(values: readonly string[]): string {
  return values.map(value => `'${value}'`).join(', ')
}
