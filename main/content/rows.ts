import { parseIsoTime } from '../digital-humans/runs/iso-time'
import type { Connection } from '../store/database-runtime'

// The content tables name their columns as the records name their members, in snake case, and every "…At" is a time.

type Row = Record<string, unknown>

/** Queries take their `@parameters` from a record. */
export const OF_WORKSET = 'workspace_id = @workspaceId AND workset_id = @worksetId'
export const OF_REVISION = `${OF_WORKSET} AND revision_id = @revisionId`
export const OF_SUBJECT = `${OF_REVISION} AND output_key = @outputKey`
/** The path of the file that a row of `workset_outputs` declares. */
export const SOURCE_PATH = "json_extract(base_policy_manifest, '$.sourcePath')"

export const isoTime = (time: number): string => new Date(time).toISOString()

/** Rows as records: times become ISO-8601 texts, and a NULL becomes an absent member. */
export function selectAll<T>(connection: Connection, query: string, parameters: object = {}): T[] {
  const statement = connection.prepare<[object], unknown[]>(query).raw()
  const names = statement.columns().map(({ name }) => name.replace(/_(.)/g, (_, letter) => letter.toUpperCase()))
  return statement.all(parameters).map(values => {
    const record: Row = {}
    names.forEach((name, index) => {
      const value = values[index]
      if (value !== null) record[name] = name.endsWith('At') ? isoTime(Number(value)) : value
    })
    // The query says what its rows hold.
    return record as T
  })
}

export const selectOne = <T>(connection: Connection, query: string, parameters: object): T | undefined =>
  selectAll<T>(connection, query, parameters)[0]

/** The way back. Lists and records are stored as JSON; `schemaVersion` has no column. */
export function insertRow(connection: Connection, table: string, ...records: object[]): void {
  // Preparing a statement takes longer than running it.
  const statements = new Map<string, ReturnType<Connection['prepare']>>()
  for (const record of records) {
    const members = Object.entries(record).filter(([name, value]) => name !== 'schemaVersion' && value != null)
    const columns = members.map(([name]) => name.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`))
    const values = members.map(([name, value]) => {
      if (name.endsWith('At')) return parseIsoTime(name, value)
      return typeof value === 'object' ? JSON.stringify(value) : value
    })
    const query = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`
    const statement = statements.get(query) ?? connection.prepare(query)
    statements.set(query, statement)
    statement.run(values)
  }
}
