import type { Connection } from '../database-runtime'

export interface Column {
  name: string
  /** 1 where it can't be empty. */
  notnull: number
  /** Its place in the primary key, from 1 on, or 0. */
  pk: number
}

export const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`

export const columnsOf = (connection: Connection, table: string): Column[] =>
  connection.pragma(`table_info(${quoted(table)})`) as Column[]

export const primaryKeyOf = (connection: Connection, table: string): string[] =>
  columnsOf(connection, table)
    .filter(({ pk }) => pk > 0)
    .sort((one, other) => one.pk - other.pk)
    .map(({ name }) => name)
