/*
 * Stores memories in SQLite and searches them by owner, filters and text. A write adds the memory
 * and its outbox notice in one transaction, so listeners are not told of a memory that was not
 * kept. A query builds its SQL from fixed fragments and binds the values, then ranks the rows by
 * how many pieces of the question they contain. toRecord turns the rows back into records, with
 * null columns becoming absent fields and times becoming ISO text.
 */
import type { MemoryRetention, MemorySensitivity, RuntimeMemorySource } from '../../common/digital-humans/memory'
import { questionPieces } from '../../common/question-pieces'
import type { DatabaseRuntime } from '../store/database-runtime'
import { insertOutbox } from '../store/domain-events'
import { requireText, textOrNull } from '../store/stored-values'
import { toIsoTime } from './stored-columns'

/** A memory belongs to a partner's role ("digital_human") or to a workspace. */
export interface RuntimeMemoryRecord {
  id: string
  ownerKind: 'digital_human' | 'workspace'
  workspaceId?: string
  digitalHumanId?: string
  /** The role instance that wrote it. */
  roleInstanceId?: string
  sourceSessionId?: string
  sourceTaskId?: string
  kind: string
  content: string
  sensitivity: MemorySensitivity
  retention: MemoryRetention
  confidence: number
  source: RuntimeMemorySource
  createdAt: string
}

export interface RuntimeMemoryFilter {
  kind?: string
  sourceSessionId?: string
  sourceTaskId?: string
  minConfidence?: number
  /** What to look for: key words or a question. One piece of it is enough; small and capital ASCII letters are alike. */
  textIncludes?: string
  /** At most 200, which is also the default. */
  limit?: number
}

/**
 * Ties each kind of owner to the id it needs, so a query cannot name a workspace and bring a
 * partner's id.
 */
export type RuntimeMemoryOwner =
  { ownerKind: 'digital_human'; digitalHumanId: string } | { ownerKind: 'workspace'; workspaceId: string }

/**
 * The row as the table holds it: source as JSON text and the time in milliseconds.
 */
interface MemoryRow {
  id: string
  owner_kind: RuntimeMemoryRecord['ownerKind']
  workspace_id: string | null
  digital_human_id: string | null
  role_instance_id: string | null
  source_session_id: string | null
  source_task_id: string | null
  kind: string
  content: string
  sensitivity: MemorySensitivity
  retention: MemoryRetention
  confidence: number
  source_json: string
  created_at: number
}

const MAX_RESULTS = 200
/**
 * Each piece adds a term and a bound value to the statement, so a long question must not make it
 * grow without end.
 */
const MAX_PIECES = 50
const DEFAULT_CONFIDENCE = 0.8

/** Memories are only ever added. They go with their owner. */
export class SqliteMemoryStore {
  constructor(private readonly database: DatabaseRuntime) {}

  write(record: RuntimeMemoryRecord): void {
    const { id, ownerKind, workspaceId, digitalHumanId, kind } = record
    // The column holds a number, so that ordering by it is ordering by time.
    const createdAt = Date.parse(record.createdAt)
    this.database.transaction(connection => {
      connection
        .prepare(
          `INSERT INTO memories (id, owner_kind, workspace_id, digital_human_id, role_instance_id, source_session_id,
             source_task_id, kind, content, sensitivity, retention, confidence, source_json, created_at, updated_at)
           VALUES (@id, @ownerKind, @workspaceId, @digitalHumanId, @roleInstanceId, @sourceSessionId,
             @sourceTaskId, @kind, @content, @sensitivity, @retention, @confidence, @source, @createdAt, @createdAt)`,
        )
        .run({
          ...record,
          workspaceId: textOrNull(workspaceId),
          digitalHumanId: textOrNull(digitalHumanId),
          roleInstanceId: textOrNull(record.roleInstanceId),
          sourceSessionId: textOrNull(record.sourceSessionId),
          sourceTaskId: textOrNull(record.sourceTaskId),
          source: JSON.stringify(record.source),
          createdAt,
        })
      // Carries ids and kind but not the content. An owner id that is undefined disappears when
      // the notice is written as JSON.
      const notice = { memoryId: id, ownerKind, workspaceId, digitalHumanId, kind }
      insertOutbox(connection, 'memory.written', 'memory', id, notice, createdAt)
    })
  }

  /** Those with the most pieces of the question first, and of these the newest. */
  query(owner: RuntimeMemoryOwner, filter: RuntimeMemoryFilter = {}): RuntimeMemoryRecord[] {
    const { kind, sourceSessionId, sourceTaskId, minConfidence, textIncludes = '', limit = MAX_RESULTS } = filter
    // Each condition stands beside its value, so the two cannot get out of step. The owner comes
    // first and is always there, which keeps the memories of other owners out of the result.
    const conditions: [string, unknown][] = [
      ['owner_kind = ?', owner.ownerKind],
      owner.ownerKind === 'workspace'
        ? ['workspace_id = ?', requireText('workspaceId', owner.workspaceId)]
        : ['digital_human_id = ?', requireText('digitalHumanId', owner.digitalHumanId)],
    ]
    // An empty string counts as no filter for these three. The confidence is compared with
    // undefined instead, because 0 is a valid minimum.
    if (kind) conditions.push(['kind = ?', kind])
    if (sourceSessionId) conditions.push(['source_session_id = ?', sourceSessionId])
    if (sourceTaskId) conditions.push(['source_task_id = ?', sourceTaskId])
    if (minConfidence !== undefined) conditions.push(['confidence >= ?', toConfidence(minConfidence)])
    const pieces = textIncludes.trim() ? questionPieces(textIncludes).slice(0, MAX_PIECES) : []
    // Adds up one 0 or 1 for each piece. With two of three pieces in the content, pieces_found is
    // 2. Without pieces the sum is the constant 1, so every row passes the test below and age
    // alone sets the order.
    const piecesFound = pieces.map(() => '(instr(lower(content), ?) > 0)').join(' + ') || '1'
    // Brings the limit to a whole number from 0 to 200: 2.9 becomes 2 and -1 becomes 0. The lower
    // bound matters because SQLite takes a negative LIMIT as no limit. NaN and infinity give 200.
    const maxResults = Number.isFinite(limit) ? Math.min(Math.max(Math.trunc(limit), 0), MAX_RESULTS) : MAX_RESULTS
    // SQLite lets WHERE use the alias pieces_found, which standard SQL does not. The id is the
    // last sort key, so memories of the same millisecond keep a fixed order. Placeholders are
    // filled by position: pieces from the SELECT list first, then the conditions, then the limit.
    return this.database
      .read(connection =>
        connection
          .prepare<unknown[], MemoryRow>(
            `SELECT *, ${piecesFound} AS pieces_found FROM memories
             WHERE ${conditions.map(([condition]) => condition).join(' AND ')} AND pieces_found > 0
             ORDER BY pieces_found DESC, created_at DESC, id DESC LIMIT ?`,
          )
          .all(...pieces.map(({ text }) => text), ...conditions.map(([, value]) => value), maxResults),
      )
      .map(toRecord)
  }
}

/** From 0 to 1; the usual one when nobody said. */
export const toConfidence = (value: number | undefined): number =>
  value !== undefined && Number.isFinite(value) ? Math.min(Math.max(value, 0), 1) : DEFAULT_CONFIDENCE

const toRecord = (row: MemoryRow): RuntimeMemoryRecord => ({
  id: row.id,
  ownerKind: row.owner_kind,
  ...(row.workspace_id && { workspaceId: row.workspace_id }),
  ...(row.digital_human_id && { digitalHumanId: row.digital_human_id }),
  ...(row.role_instance_id && { roleInstanceId: row.role_instance_id }),
  ...(row.source_session_id && { sourceSessionId: row.source_session_id }),
  ...(row.source_task_id && { sourceTaskId: row.source_task_id }),
  kind: row.kind,
  content: row.content,
  sensitivity: row.sensitivity,
  retention: row.retention,
  confidence: row.confidence,
  source: parseSource(row),
  createdAt: toIsoTime(row.created_at),
})

/**
 * Broken JSON in one row makes the whole query throw. The message names the memory, and the parse
 * error is kept as the cause.
 */
function parseSource({ id, source_json }: MemoryRow): RuntimeMemorySource {
  try {
    return JSON.parse(source_json)
  } catch (cause) {
    throw new Error(`Memory source JSON is corrupt: ${id}`, { cause })
  }
}
