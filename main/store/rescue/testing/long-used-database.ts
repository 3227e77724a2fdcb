import type { Connection } from '../../database-runtime'
import { DatabaseRuntime } from '../../database-runtime'

interface Column {
  name: string
  type: string
  notnull: number
  pk: number
}

interface ForeignKeyColumn {
  id: number
  table: string
  from: string
  to: string
}

type Row = Record<string, unknown>

/** Rows of every other table. Workspaces are few, and a row and all that it points to belong to the same one. */
const ROWS = 60
const WORKSPACES = 10

/** What the rules of a table ask for beyond the form of its columns. */
const SPECIAL: Record<string, (index: number, id: string) => Row> = {
  workspaces: index => ({ status: 'active', deleted_at: null, root_path: `/home/ann/Korvane/partner-${index}` }),
  sessions: () => ({ deleted_at: null }),
  task_attempts: () => ({ status: 'succeeded' }),
  execution_runs: (_index, id) => ({ root_execution_run_id: id, parent_execution_run_id: null, status: 'succeeded' }),
  workspace_worksets: () => ({ head_revision_id: null }),
  workspace_content_commands: () => ({ command_kind: 'apply' }),
  run_logs: index => ({ status: index % 6 }),
  memories: index => ({ owner_kind: 'workspace', digital_human_id: null, confidence: (index % 10) / 10 }),
  audit_events: () => ({ aggregate_type: 'session' }),
  permission_rule_sets: index => ({
    scope_type: index % 2 ? 'workspace' : 'source',
    ...(index % 2 && { source_slug: null }),
  }),
}

/** Fills a new database as years of work would: rows in nearly every table, and `messages` messages of all lengths. */
export function makeLongUsedDatabase(file: string, messages: number): void {
  const database = DatabaseRuntime.open(file)
  database.transaction(connection => {
    // The guards ask for a story behind each row.
    const triggers = connection
      .prepare<[], { name: string; sql: string }>(
        "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND name NOT LIKE 'session_messages_fts%'",
      )
      .all()
    for (const { name } of triggers) connection.exec(`DROP TRIGGER ${name}`)
    for (const table of inOrderOfKeys(connection)) {
      const count = table === 'workspaces' ? WORKSPACES : table === 'session_messages' ? messages : ROWS
      fillTable(connection, table, count)
    }
    for (const { sql } of triggers) connection.exec(sql)
  })
  database.close()
}

const keysOf = (connection: Connection, table: string) =>
  connection.pragma(`foreign_key_list(${table})`) as ForeignKeyColumn[]

function inOrderOfKeys(connection: Connection): string[] {
  const open = new Set(
    connection
      .prepare<[], string>("SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND strict")
      .pluck()
      .all(),
  )
  const ordered: string[] = []
  while (open.size > 0) {
    const isReady = (table: string) =>
      keysOf(connection, table).every(key => key.table === table || !open.has(key.table))
    const next = [...open].find(isReady) ?? 'workspace_worksets'
    open.delete(next)
    ordered.push(next)
  }
  return ordered
}

function fillTable(connection: Connection, table: string, count: number): void {
  const sql = connection.prepare<[string], string>('SELECT sql FROM sqlite_schema WHERE name = ?').pluck().get(table)
  const columns = connection.pragma(`table_info(${table})`) as Column[]
  const parts = keysOf(connection, table)
  // The key to the workspace alone comes first, so that those over two columns have the last word.
  const keys = [...new Set(parts.map(({ id }) => id))]
    .map(id => parts.filter(part => part.id === id))
    .sort((one, other) => one.length - other.length)
  const insert = connection.prepare(
    `INSERT OR IGNORE INTO ${table} (${columns.map(({ name }) => name).join(', ')})
     VALUES (${columns.map(({ name }) => `@${name}`).join(', ')})`,
  )
  for (let index = 0; index < count; index++) {
    const row: Row = {}
    for (const column of columns) row[column.name] = exampleOf(column, table, sql ?? '', index)
    for (const key of keys) Object.assign(row, parentKey(connection, key, index))
    Object.assign(row, SPECIAL[table]?.(index, String(row.id)))
    if (table === 'session_messages') Object.assign(row, message(index))
    try {
      insert.run(row)
    } catch {
      // Some tables ask for more than this.
    }
  }
}

function parentKey(connection: Connection, key: readonly ForeignKeyColumn[], index: number): Row {
  const parent = key[0]?.table ?? ''
  const values = connection
    .prepare<[number], Row>(`SELECT ${key.map(({ to }) => to).join(', ')} FROM ${parent} WHERE rowid = ?`)
    .get((index % (parent === 'workspaces' ? WORKSPACES : ROWS)) + 1)
  if (values) return Object.fromEntries(key.map(({ from, to }) => [from, values[to]]))
  // Rows of the same table, or of one that is filled later.
  return { [key.at(-1)?.from ?? '']: null }
}

function exampleOf({ name, type }: Column, table: string, sql: string, index: number): unknown {
  const allowed = new RegExp(`\\b${name} IN \\(([^)]*)\\)`).exec(sql)?.[1]?.split(',')
  const chosen = allowed?.[index % allowed.length]?.trim()
  if (chosen) return chosen.startsWith("'") ? chosen.slice(1, -1) : Number(chosen)
  if (sql.includes(`json_valid(${name})`)) return `{"number":${index}}`
  if (type === 'INTEGER') return index + 1
  if (type === 'REAL') return 1
  return name.endsWith('sha256') ? String(index).padStart(64, '0') : `${table} ${name} ${index}`
}

const SENTENCE = '请把上个月的销售数据整理成表格，并说明哪些门店下降了。The report lists 12 stores. '

/** Some answers are longer than a page of the file. */
function message(index: number): Row {
  const content = `${index} ${SENTENCE.repeat(index % 50 === 0 ? 60 : 1 + (index % 9))}`
  return { sequence: index, search_text: content.slice(0, 400), payload_json: JSON.stringify({ content }) }
}
