import type { StoredMessage } from '../../../common/sessions/session-types'
import type { Connection } from '../../store/database-runtime'
import { readJson, requireText, toJson, toTime } from './values'

/** What is known of a transcript before it is written. */
export interface TranscriptState {
  /** How many messages the store has. */
  storedCount: number
  /** The messages that changed since then. Without the list, every message is compared. */
  changedIds?: readonly string[]
}

/** Writes what changed of a transcript. */
export function writeMessages(
  connection: Connection,
  sessionId: string,
  messages: readonly StoredMessage[],
  state: TranscriptState,
): void {
  const write = prepareMessageWrite(connection, sessionId)
  const positions = findChangedPositions(connection, sessionId, messages, state)
  if (positions) for (const position of positions) write(messages[position], position)
  else rewriteTranscript(connection, sessionId, messages, state.changedIds, write)
}

/** Nothing when the stored messages are not simply the beginning of the new ones. */
function findChangedPositions(
  connection: Connection,
  sessionId: string,
  messages: readonly StoredMessage[],
  { storedCount, changedIds }: TranscriptState,
): number[] | undefined {
  if (!changedIds) return undefined
  const lastPosition = storedCount - 1
  const last = messages[lastPosition]
  const lastStored = connection
    .prepare<[string, number], { id: string; payload: string }>(
      'SELECT id, payload_json AS payload FROM session_messages WHERE session_id = ? AND sequence = ?',
    )
    .get(sessionId, lastPosition)
  if (storedCount > 0 && (!last || lastStored?.id !== last.id)) return undefined

  const changed = new Set(changedIds)
  // The newest message may have been filled in place while it was streamed.
  if (last && lastStored?.payload !== serialize(last)) changed.add(last.id)
  const positions = messages.flatMap(({ id }, position) =>
    changed.delete(id) || position > lastPosition ? position : [],
  )
  const storedIdAt = connection.prepare('SELECT id FROM session_messages WHERE session_id = ? AND sequence = ?').pluck()
  const hasMoved = (position: number) =>
    position <= lastPosition && storedIdAt.get(sessionId, position) !== messages[position]?.id
  // What is left over was removed from the transcript.
  return changed.size === 0 && !positions.some(hasMoved) ? positions : undefined
}

/** Looks at every stored message. Rows keep their id, so that branches and provider anchors stay with them. */
function rewriteTranscript(
  connection: Connection,
  sessionId: string,
  messages: readonly StoredMessage[],
  changedIds: readonly string[] | undefined,
  write: MessageWrite,
): void {
  // The texts of a long conversation are only read when nobody knows which of them changed.
  const known = changedIds && new Set(changedIds)
  const stored = new Map(
    connection
      .prepare<[string], { id: string; sequence: number; payload: string }>(
        `SELECT id, sequence, ${known ? "''" : 'payload_json'} AS payload FROM session_messages WHERE session_id = ?`,
      )
      .all(sessionId)
      .map(row => [row.id, row]),
  )
  const ids = new Set(messages.map(({ id }) => id))
  deleteMessages(
    connection,
    sessionId,
    [...stored.keys()].filter(id => !ids.has(id)),
  )

  const changed = messages
    .map((message, sequence) => ({ message, sequence, row: stored.get(message.id) }))
    .filter(({ message, sequence, row }) => {
      if (row?.sequence !== sequence) return true
      return known ? known.has(message.id) : row.payload !== serialize(message)
    })
  // Sequences are unique, so whatever moves first leaves its place.
  const free = Math.max(messages.length, ...[...stored.values()].map(({ sequence }) => sequence + 1))
  const move = connection.prepare('UPDATE session_messages SET sequence = ? WHERE session_id = ? AND id = ?')
  for (const { sequence, row } of changed)
    if (row && row.sequence !== sequence) move.run(free + sequence, sessionId, row.id)
  for (const { message, sequence } of changed) write(message, sequence)
}

/** Branches that start at one of the messages lose their link to it. */
function deleteMessages(connection: Connection, sessionId: string, ids: readonly string[]): void {
  if (ids.length === 0) return
  const list = JSON.stringify(ids)
  connection
    .prepare(
      `DELETE FROM session_branches
       WHERE parent_session_id = ? AND parent_message_id IN (SELECT value FROM json_each(?))`,
    )
    .run(sessionId, list)
  connection
    .prepare('DELETE FROM session_messages WHERE session_id = ? AND id IN (SELECT value FROM json_each(?))')
    .run(sessionId, list)
}

export function deleteAllMessages(connection: Connection, sessionId: string): void {
  connection.prepare('DELETE FROM session_branches WHERE parent_session_id = ?').run(sessionId)
  connection.prepare('DELETE FROM session_messages WHERE session_id = ?').run(sessionId)
}

type MessageWrite = (message: StoredMessage | undefined, sequence: number) => void

function prepareMessageWrite(connection: Connection, sessionId: string): MessageWrite {
  const statement = connection.prepare(
    `INSERT INTO session_messages (id, session_id, sequence, role, message_type, status, is_intermediate,
                                   provider_message_id, created_at, completed_at, search_text, payload_json)
     VALUES (@id, @sessionId, @sequence, @type, @type, @status, @isIntermediate,
             @turnId, @createdAt, @completedAt, @searchText, @payload)
     ON CONFLICT (session_id, id) DO UPDATE SET
       sequence = excluded.sequence, role = excluded.role, message_type = excluded.message_type,
       status = excluded.status, is_intermediate = excluded.is_intermediate,
       provider_message_id = excluded.provider_message_id, completed_at = excluded.completed_at,
       search_text = excluded.search_text, payload_json = excluded.payload_json`,
  )
  return (message, sequence) => {
    if (!message) return
    const { type, content, turnId, timestamp, isIntermediate } = message
    const ownStatus: unknown = Reflect.get(message, 'status')
    const status = typeof ownStatus === 'string' ? ownStatus : 'complete'
    const createdAt = toTime(timestamp) ?? Date.now()
    statement.run({
      id: requireText('message.id', message.id),
      sessionId,
      sequence,
      type: requireText('message.type', type),
      status,
      isIntermediate: isIntermediate === true ? 1 : 0,
      turnId: turnId?.trim() ? turnId : null,
      createdAt,
      completedAt: status === 'complete' ? createdAt : null,
      searchText: typeof content === 'string' ? content : '',
      payload: serialize(message),
    })
  }
}

const serialize = (message: StoredMessage): string => toJson(`message:${message.id}`, message)

export const parseMessage = ({ id, payload }: { id: string; payload: string }): StoredMessage =>
  readJson(`message:${id}`, payload)
