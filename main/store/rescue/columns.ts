import type { Connection } from '../database-runtime'

export interface Column {
  name: string
  /** 1 where it can't be empty. */
  notnull: number
}

export const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`

export const columnsOf = (connection: Connection, table: string): Column[] =>
  connection.pragma(`table_info(${quoted(table)})`) as Column[]
