/*
 * Stores sessions, their messages and the provider anchors of messages in the database, and
 * answers lookups, page requests and searches on them. Methods open a read or a transaction on the
 * shared runtime and pass its connection to the row helpers, so that everything inside sees one
 * connection. Persisting writes the session row, then the messages, the branch link and the
 * anchors. Deleting just marks the row, which the normal lookups then skip, while a separate
 * listing finds deleted sessions that still have something to remove. Lookups by workspace treat a
 * session of another workspace as not found.
 */
import { MAX_SESSION_PAGE } from '../../../common/limits'
import type { SessionHeader, StoredMessage, StoredSession } from '../../../common/sessions/session-types'
import type {
  DeletedSession,
  MemoryDistillationState,
  MessagePage,
  MessagePageOptions,
  MessageProviderAnchor,
  MessageSearchOptions,
  ProviderAnchorKind,
  ProviderTurnAnchor,
  SessionPage,
  SessionPageOptions,
  SessionSearchResult,
  SessionStateStore,
} from '../../config/sessions/session-state-store'
import { requireWorkspaceId } from '../../config/structured-state/values'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { markAppToolsetsStale } from '../../store/stale-app-toolsets'
import { DEFAULT_TOKEN_USAGE } from '../records/message-records'
import { deleteAllMessages, parseMessage, writeMessages } from './message-rows'
import { searchSessionMessages } from './message-search'
import {
  findSessionRow,
  readTokenUsage,
  rowToHeader,
  rowToMetadata,
  SESSION_SELECT,
  type SessionRow,
  updateHeaderRow,
  writeBranchRow,
  writeSessionRow,
} from './session-rows'
import { pageLimit, requireText, requireTime } from './values'

const MAX_MESSAGE_PAGE_SIZE = 500

/** Sessions with their transcripts in the application's database. Every write is one transaction. */
export class SqliteSessionStateStore implements SessionStateStore {
  /**
   * The runtime is handed in and shared; closing it is left to its owner.
   */
  constructor(private readonly database: DatabaseRuntime) {}

  listSessionIds(workspaceRootPath: string): string[] {
    return this.database.read(connection =>
      connection
        .prepare<[string], string>('SELECT id FROM sessions WHERE workspace_id = ? AND deleted_at IS NULL ORDER BY id')
        .pluck()
        .all(workspaceIdOf(connection, workspaceRootPath)),
    )
  }

  /**
   * Includes deleted sessions, unlike listSessionIds. An empty prefix matches every id, while "ab"
   * matches "ab" and "abz" but not "b".
   */
  listAllSessionIds(prefix = ''): string[] {
    // The end of the range is the last character that there is. Unlike LIKE, a range is looked up in the index.
    const sql = 'SELECT id FROM sessions WHERE id BETWEEN @prefix AND @prefix || char(0x10FFFF)'
    return this.database.read(connection => connection.prepare<{ prefix: string }, string>(sql).pluck().all({ prefix }))
  }

  /**
   * Replaces the stored session with the given one, so the caller passes the whole transcript, not
   * just what is new. The changed ids are a hint for the message writer, and leaving them out
   * differs from passing an empty list. Any error undoes all the steps.
   */
  persistSession(
    session: StoredSession,
    anchors: readonly MessageProviderAnchor[] = [],
    changedIds?: readonly string[],
  ): void {
    this.database.transaction(connection => {
      const workspaceId = workspaceIdOf(connection, session.workspaceRootPath)
      // Has to be read before the row is written, because writeSessionRow overwrites message_count
      // with the new length. When "abc" grows to "abcde", the message writer must be told 3, not
      // 5. No row means a new session with a count of 0.
      const stored = connection
        .prepare<[string], { count: number; isDeleted: number }>(
          'SELECT message_count AS count, deleted_at IS NOT NULL AS isDeleted FROM sessions WHERE id = ?',
        )
        .get(session.id)
      // A turn may still be ending when its session is deleted.
      if (stored?.isDeleted) return
      writeSessionRow(connection, workspaceId, session)
      writeMessages(connection, session.id, session.messages, { storedCount: stored?.count ?? 0, changedIds })
      writeBranchRow(connection, session)
      // Anchors for messages that are not in this transcript are skipped. The set is filled only
      // if there are anchors, which spares ordinary writes the pass over all ids.
      const messageIds = new Set(anchors.length > 0 ? session.messages.map(({ id }) => id) : [])
      // Runs after writeMessages, so the message that an anchor refers to has been stored by then.
      for (const { messageId, providerKind, anchor } of anchors) {
        if (messageIds.has(messageId)) writeAnchor(connection, session.id, messageId, providerKind, anchor)
      }
    })
  }

  loadSession(workspaceRootPath: string, sessionId: string): StoredSession | null {
    // Header and messages come from two queries. One read transaction keeps a write from slipping
    // in between and pairing an old header with a new transcript.
    return this.database.readTransaction(connection => {
      const row = findOwnedRow(connection, workspaceRootPath, sessionId)
      if (!row) return null
      const messages = connection
        .prepare<[string], { id: string; payload: string }>(
          'SELECT id, payload_json AS payload FROM session_messages WHERE session_id = ? ORDER BY sequence',
        )
        .all(sessionId)
        .map(parseMessage)
      return { ...rowToHeader(row), messages, tokenUsage: readTokenUsage(row) }
    })
  }

  loadSessionConfig(workspaceRootPath: string, sessionId: string): SessionHeader | null {
    const row = this.database.read(connection => findOwnedRow(connection, workspaceRootPath, sessionId))
    return row ? rowToHeader(row) : null
  }

  /**
   * Finds the session by id in whichever workspace it is. Deleted sessions give null here too.
   */
  loadSessionConfigById(sessionId: string): SessionHeader | null {
    const row = this.database.read(connection => findSessionRow(connection, requireText('sessionId', sessionId)))
    return row ? rowToHeader(row) : null
  }

  /**
   * Newest first, with the id deciding between equal times. Without the archived option both kinds
   * are listed; false gives just those not archived.
   */
  listSessions(workspaceRootPath: string, { limit, cursor, archived }: SessionPageOptions = {}): SessionPage {
    const size = pageLimit(limit, MAX_SESSION_PAGE)
    // Asks for one row more than the page holds, to learn whether another page follows. The cursor
    // compares time and id as a pair: after (20, f) come ids below f with time 20, then everything
    // older. A cursor without values falls back to the largest time and so begins at the top.
    const rows = this.database.read(connection =>
      connection
        .prepare<Record<string, string | number>, SessionRow>(
          `${SESSION_SELECT}
           WHERE s.workspace_id = @workspaceId AND s.deleted_at IS NULL
             ${archived === undefined ? '' : 'AND s.is_archived = @archived'}
             ${cursor ? 'AND (s.last_used_at, s.id) < (@lastUsedAt, @id)' : ''}
           ORDER BY s.last_used_at DESC, s.id DESC
           LIMIT @count`,
        )
        .all({
          workspaceId: workspaceIdOf(connection, workspaceRootPath),
          count: size + 1,
          archived: archived ? 1 : 0,
          lastUsedAt: cursor?.lastUsedAt ?? Number.MAX_SAFE_INTEGER,
          id: cursor?.id ?? '',
        }),
    )
    const items = rows.slice(0, size).map(rowToMetadata)
    const last = items.at(-1)
    // The cursor names the last session given, not the extra row, as the next page starts strictly
    // after it. With a size of 2 and exactly 2 rows it is null.
    return { items, nextCursor: rows.length > size && last ? { lastUsedAt: last.lastUsedAt, id: last.id } : null }
  }

  /** Without a position, the newest messages. */
  loadMessages(
    workspaceRootPath: string,
    sessionId: string,
    { limit, beforeSequence, afterSequence }: MessagePageOptions = {},
  ): MessagePage {
    // Checked before the database is touched, so a bad limit or contradictory positions fail
    // without a query.
    const size = pageLimit(limit, MAX_MESSAGE_PAGE_SIZE)
    if (beforeSequence !== undefined && afterSequence !== undefined) {
      throw new Error('Message pagination accepts either beforeSequence or afterSequence')
    }
    const isForward = afterSequence !== undefined
    // A session that is missing or belongs elsewhere throws, so an empty page means that no
    // messages lie in that direction. Backward pages are read in descending order, because the
    // limit must keep the messages nearest to the position instead of the oldest ones.
    const rows = this.database.read(connection => {
      requireOwnedSession(connection, workspaceRootPath, sessionId)
      return connection
        .prepare<[string, number, number], { id: string; sequence: number; payload: string }>(
          `SELECT id, sequence, payload_json AS payload FROM session_messages
           WHERE session_id = ? AND sequence ${isForward ? '> ? ORDER BY sequence' : '< ? ORDER BY sequence DESC'}
           LIMIT ?`,
        )
        .all(sessionId, afterSequence ?? beforeSequence ?? Number.MAX_SAFE_INTEGER, size + 1)
    })
    const kept = rows.slice(0, size)
    // Must be worked out before the next line, which reverses kept in place. Of 250 messages a
    // backward page of 100 reads sequences 249 to 149, keeps 249 to 150 and goes on from 150;
    // after the reversal the last element would be 249.
    const nextSequence = rows.length > size ? (kept.at(-1)?.sequence ?? null) : null
    // Messages are given oldest first in both directions.
    const items: StoredMessage[] = (isForward ? kept : kept.reverse()).map(parseMessage)
    return { items, nextSequence }
  }

  searchMessages(workspaceRootPath: string, query: string, options: MessageSearchOptions = {}): SessionSearchResult[] {
    // Checked first, so an unusable query fails before the workspace is looked up.
    const text = requireText('query', query)
    return this.database.read(connection =>
      searchSessionMessages(connection, workspaceIdOf(connection, workspaceRootPath), text, options),
    )
  }

  updateSessionMetadata(workspaceRootPath: string, sessionId: string, updates: Partial<SessionHeader>): void {
    // Reading and writing share one transaction, so no other change to the header can fall between
    // them and be overwritten.
    this.database.transaction(connection => {
      const row = findOwnedRow(connection, workspaceRootPath, sessionId)
      if (!row) return
      const stored = rowToHeader(row)
      const { id, workspaceRootPath: rootPath, createdAt } = stored
      // The updates override the stored header, and one that is undefined clears its field. The
      // id, workspace and creation time come last, so updates cannot change them.
      const header = { ...stored, ...updates, id, workspaceRootPath: rootPath, createdAt }
      updateHeaderRow(connection, header)
      // Branch fields live in a table of their own, which updateHeaderRow does not touch. This
      // also drops a link whose parent message has gone since.
      writeBranchRow(connection, header)
    })
  }

  clearSessionMessages(workspaceRootPath: string, sessionId: string): void {
    this.database.transaction(connection => {
      requireOwnedSession(connection, workspaceRootPath, sessionId)
      // The columns derived from the transcript are reset along with it. The count matters beyond
      // display, since the next persistSession passes it on as the number of stored messages.
      // Name, labels and other settings stay.
      deleteAllMessages(connection, sessionId)
      connection
        .prepare(
          `UPDATE sessions SET sdk_session_id = NULL, last_message_role = NULL, preview = NULL,
             last_final_message_id = NULL, message_count = 0, token_usage_json = ?, last_used_at = ?
           WHERE id = ?`,
        )
        .run(JSON.stringify(DEFAULT_TOKEN_USAGE), Date.now(), sessionId)
    })
  }

  /**
   * Marks the session as deleted and keeps its row. That row is how persistSession recognises a
   * late write and ignores it, instead of creating the session again.
   */
  deleteSession(workspaceRootPath: string, sessionId: string): boolean {
    return this.database.transaction(connection => {
      requireOwnedSession(connection, workspaceRootPath, sessionId)
      const { changes } = connection
        .prepare(
          'UPDATE sessions SET deleted_at = @now, last_used_at = @now WHERE id = @sessionId AND deleted_at IS NULL',
        )
        .run({ now: Date.now(), sessionId })
      return changes > 0
    })
  }

  /**
   * Lists deleted sessions still marked as having leftovers, each with the conversations that
   * nothing waits for any more. It changes nothing itself.
   */
  listSessionsWithLeftovers(): DeletedSession[] {
    return this.database.read(connection => {
      // A session's conversations are its current one and those recorded with its anchors; UNION
      // removes duplicates. One is awaited as long as a branch that is not deleted names it as its
      // parent conversation.
      const conversations = connection.prepare<[{ id: string }], { id: string; isAwaited: number }>(
        `SELECT own.id, EXISTS (
           SELECT 1 FROM session_branches AS branch JOIN sessions AS child ON child.id = branch.child_session_id
           WHERE branch.parent_sdk_session_id = own.id AND child.deleted_at IS NULL
         ) AS isAwaited
         FROM (SELECT sdk_session_id AS id FROM sessions WHERE id = @id
               UNION SELECT sdk_session_id FROM message_provider_anchors WHERE session_id = @id) AS own
         WHERE own.id IS NOT NULL`,
      )
      return connection
        .prepare<[], string>('SELECT id FROM sessions WHERE deleted_at IS NOT NULL AND has_leftovers = 1')
        .pluck()
        .all()
        .map(id => {
          const own = conversations.all({ id })
          const free = own.filter(({ isAwaited }) => !isAwaited)
          // With conversations x and y, of which a branch still needs x, the result lists y and
          // sets isAwaited, as 1 is less than 2. A session without conversations gives an empty
          // list and false.
          return { id, conversations: free.map(conversation => conversation.id), isAwaited: free.length < own.length }
        })
    })
  }

  /**
   * Takes the session off the list above, so it belongs after the removal has succeeded; called
   * earlier, a failed removal would not come up again.
   */
  noteLeftoversRemoved(sessionId: string): void {
    this.database.transaction(connection =>
      connection.prepare('UPDATE sessions SET has_leftovers = 0 WHERE id = ?').run(sessionId),
    )
  }

  /**
   * Returns the ids of the sessions whose mark is new or has a new reason, so repeating a call
   * with the same reason gives an empty list.
   */
  markWorkspaceAppToolsetsStale(businessWorkspaceCode: string, reason: string, staleAt: number): string[] {
    const input = {
      code: requireText('businessWorkspaceCode', businessWorkspaceCode),
      reason: requireText('reason', reason),
      staleAt: requireTime('staleAt', staleAt),
    }
    // Shared by the query and the update, so that both speak of the same sessions.
    const ofWorkspace = 'business_workspace_code = @code AND deleted_at IS NULL'
    return this.database.transaction(connection => {
      // The ids are collected before the update, since afterwards the rows would already carry the
      // reason and no longer match. The reason is compared with IS because a stored null would
      // make = yield null, and NOT would then leave that session out.
      const changedIds = connection
        .prepare<typeof input, string>(
          `SELECT id FROM sessions
           WHERE ${ofWorkspace}
             AND NOT (app_toolset_stale = 1 AND app_toolset_stale_reason IS @reason AND app_toolset_stale_at IS NOT NULL)`,
        )
        .pluck()
        .all(input)
      if (changedIds.length === 0) return []
      markAppToolsetsStale(connection, ofWorkspace, input)
      return changedIds
    })
  }

  /**
   * An anchor belongs to a session, a message and a provider kind together, so one of another kind
   * is not returned in its place.
   */
  getProviderTurnAnchor(sessionId: string, messageId: string, kind: ProviderAnchorKind): ProviderTurnAnchor | null {
    const row = this.database.read(connection =>
      connection
        .prepare<[string, string, string], { anchorId: string; sdkSessionId: string | null }>(
          `SELECT anchor_id AS anchorId, sdk_session_id AS sdkSessionId FROM message_provider_anchors
           WHERE session_id = ? AND message_id = ? AND provider_kind = ?`,
        )
        .get(sessionId, messageId, kind),
    )
    if (!row) return null
    // A missing conversation id is left out instead of being returned as null.
    return { anchorId: row.anchorId, ...(row.sdkSessionId && { sdkSessionId: row.sdkSessionId }) }
  }

  /**
   * Stores a single anchor without writing the session again. An existing one for the same message
   * and kind is replaced.
   */
  saveProviderTurnAnchor(
    sessionId: string,
    messageId: string,
    kind: ProviderAnchorKind,
    anchor: ProviderTurnAnchor,
  ): void {
    this.database.transaction(connection => writeAnchor(connection, sessionId, messageId, kind, anchor))
  }

  /**
   * A session that was never distilled gives an empty object, while an unknown or deleted one
   * throws.
   */
  getMemoryDistillationState(sessionId: string): MemoryDistillationState {
    const id = requireText('sessionId', sessionId)
    const row = this.database.read(connection => findSessionRow(connection, id))
    if (!row) throw new Error(`Session not found: ${id}`)
    const { memory_distilled_message_id: messageId, memory_distilled_at: distilledAt } = row
    return {
      ...(messageId ? { lastFinalMessageId: String(messageId) } : {}),
      ...(typeof distilledAt === 'number' && { updatedAt: new Date(distilledAt).toISOString() }),
    }
  }

  /**
   * Writes columns that writeSessionRow does not name, so a later persistSession keeps them.
   */
  saveMemoryDistillationState(sessionId: string, state: Required<MemoryDistillationState>): void {
    const id = requireText('sessionId', sessionId)
    const messageId = requireText('lastFinalMessageId', state.lastFinalMessageId)
    const distilledAt = requireTime('memoryDistilledAt', state.updatedAt)
    const { changes } = this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE sessions SET memory_distilled_message_id = ?, memory_distilled_at = ?
           WHERE id = ? AND deleted_at IS NULL`,
        )
        .run(messageId, distilledAt, id),
    )
    // The update itself tells whether the session exists: no changed row means that it is unknown
    // or deleted, and then nothing was written.
    if (changes !== 1) throw new Error(`Session not found: ${id}`)
  }
}

/**
 * Takes the caller's connection, so the lookup belongs to the same read or transaction as the
 * statement that uses the id.
 */
const workspaceIdOf = (connection: Connection, workspaceRootPath: string): string =>
  requireWorkspaceId(connection, requireText('workspaceRootPath', workspaceRootPath))

/**
 * Gives undefined alike for a session that is unknown, deleted or in another workspace. Callers
 * choose whether that is an error.
 */
const findOwnedRow = (connection: Connection, workspaceRootPath: string, sessionId: string): SessionRow | undefined =>
  findSessionRow(connection, requireText('sessionId', sessionId), requireText('workspaceRootPath', workspaceRootPath))

/**
 * For methods that must not pass over a missing session; its error does not tell which of those
 * cases applied.
 */
function requireOwnedSession(connection: Connection, workspaceRootPath: string, sessionId: string): void {
  if (!findOwnedRow(connection, workspaceRootPath, sessionId)) throw new Error(`Session not found: ${sessionId}`)
}

/**
 * Opens no transaction of its own, so persistSession can include it in its larger one. On a
 * conflict created_at keeps its first value and updated_at moves on. An anchor without a
 * conversation id overwrites a stored one with null.
 */
function writeAnchor(
  connection: Connection,
  sessionId: string,
  messageId: string,
  kind: ProviderAnchorKind,
  { anchorId, sdkSessionId }: ProviderTurnAnchor,
): void {
  connection
    .prepare(
      `INSERT INTO message_provider_anchors (session_id, message_id, provider_kind, anchor_id, sdk_session_id,
                                             created_at, updated_at)
       VALUES (@sessionId, @messageId, @kind, @anchorId, @sdkSessionId, @now, @now)
       ON CONFLICT (session_id, message_id, provider_kind) DO UPDATE SET
         anchor_id = excluded.anchor_id, sdk_session_id = excluded.sdk_session_id, updated_at = excluded.updated_at`,
    )
    .run({
      sessionId,
      messageId: requireText('messageId', messageId),
      kind: requireText('providerKind', kind),
      anchorId: requireText('anchorId', anchorId),
      sdkSessionId: sdkSessionId ?? null,
      now: Date.now(),
    })
}
