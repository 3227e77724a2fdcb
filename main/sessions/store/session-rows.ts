/*
 * Translates between session objects and rows of the sessions table, and keeps the link of a
 * branch in session_branches. The column maps drive reading as well as writing, while persistent
 * fields that no list names travel together in one JSON column. Reading starts from a shared
 * select whose joined row becomes a header or, with count, usage and preview added, the metadata
 * for a list. Writing derives those extra columns from the transcript, but leaves storing the
 * messages, and the transaction around the statements, to the caller.
 */
import type {
  SessionHeader,
  SessionMetadata,
  StoredMessage,
  StoredSession,
  TokenUsage,
} from '../../../common/sessions/session-types'
import { SESSION_PERSISTENT_FIELDS } from '../../config/sessions/session-fields'
import type { Connection } from '../../store/database-runtime'
import { withoutMarkup } from '../records/without-markup'
import { readJson, requireText, requireTime, toJson, toTime } from './values'

const PREVIEW_LENGTH = 150
/**
 * A transcript that ends in a message of another type gets no last role at all.
 */
const LISTED_ROLES = ['user', 'assistant', 'plan', 'tool', 'error']

/**
 * Plain strings, each with its column. These names are pasted into the SQL text, so they must stay
 * constants; the values are bound as parameters.
 */
const TEXT_COLUMNS = {
  sdkSessionId: 'sdk_session_id',
  name: 'name',
  sessionStatus: 'session_status',
  permissionMode: 'permission_mode',
  previousPermissionMode: 'previous_permission_mode',
  lastReadMessageId: 'last_read_message_id',
  workingDirectory: 'working_directory',
  sdkCwd: 'sdk_cwd',
  model: 'model',
  llmConnection: 'llm_connection',
  thinkingLevel: 'thinking_level',
  businessWorkspaceCode: 'business_workspace_code',
  agentId: 'agent_id',
  appToolsetRevision: 'app_toolset_revision',
  appToolsetStaleReason: 'app_toolset_stale_reason',
  source: 'source',
} as const satisfies Partial<Record<keyof SessionHeader, string>>

/**
 * Stored as 1 or 0. A false flag reads back as a missing field: isFlagged: false is written as 0,
 * and rowToHeader then drops it.
 */
const FLAG_COLUMNS = {
  isFlagged: 'is_flagged',
  hasUnread: 'has_unread',
  connectionLocked: 'connection_locked',
  appToolsetStale: 'app_toolset_stale',
  hidden: 'hidden',
  isArchived: 'is_archived',
} as const satisfies Partial<Record<keyof SessionHeader, string>>

/**
 * Fields that are converted one by one further down. The list keeps them out of the additional
 * JSON, where they would be stored a second time.
 */
const OTHER_STORED_FIELDS: readonly (keyof SessionHeader)[] = [
  'id',
  'workspaceRootPath',
  'createdAt',
  'lastUsedAt',
  'lastMessageAt',
  'archivedAt',
  'appToolsetStaleAt',
  'labels',
  'enabledSourceSlugs',
  'branchFromSessionId',
  'branchFromMessageId',
  'branchFromSdkSessionId',
  'branchFromSdkCwd',
  'branchFromSdkTurnId',
]

/** The header fields without a column of their own; they share one as JSON. */
const ADDITIONAL_FIELDS = SESSION_PERSISTENT_FIELDS.filter(
  field => !(field in TEXT_COLUMNS || field in FLAG_COLUMNS || OTHER_STORED_FIELDS.includes(field)),
)

type ColumnValue = string | number | null

/** A session with the root folder of its workspace and its link to the parent of a branch. */
export const SESSION_SELECT = `
  SELECT s.*, w.root_path AS workspace_root_path,
         b.parent_session_id, b.parent_message_id, b.provider_anchor, b.parent_sdk_session_id, b.parent_sdk_cwd
  FROM sessions s
  JOIN workspaces w ON w.id = s.workspace_id
  LEFT JOIN session_branches b ON b.child_session_id = s.id`

/**
 * Keyed by column name. The columns of the parent link are null for a session that is no linked
 * branch, because the select uses a left join for them.
 */
export type SessionRow = Record<string, ColumnValue>

/**
 * Deleted sessions are not found. With a root path the session must also belong to that workspace;
 * without one the id alone decides.
 */
export function findSessionRow(connection: Connection, sessionId: string, rootPath?: string): SessionRow | undefined {
  const query = `${SESSION_SELECT} WHERE s.id = ? AND s.deleted_at IS NULL`
  // The test is for undefined, so an empty path still restricts the search instead of widening it
  // to all workspaces.
  return rootPath === undefined
    ? connection.prepare<[string], SessionRow>(query).get(sessionId)
    : connection.prepare<[string, string], SessionRow>(`${query} AND w.root_path = ?`).get(sessionId, rootPath)
}

export function rowToHeader(row: SessionRow): SessionHeader {
  const id = String(row.id)
  const texts = Object.entries(TEXT_COLUMNS).map(([field, column]) => [field, row[column]])
  // The number has to become a real boolean here, since the filter below drops what is falsy and
  // would otherwise let a bare 1 through as the flag.
  const flags = Object.entries(FLAG_COLUMNS).map(([field, column]) => [field, row[column] === 1])
  const branch = {
    branchFromSessionId: row.parent_session_id,
    branchFromMessageId: row.parent_message_id,
    branchFromSdkSessionId: row.parent_sdk_session_id,
    branchFromSdkCwd: row.parent_sdk_cwd,
    branchFromSdkTurnId: row.provider_anchor,
  }
  const staleAt = row.app_toolset_stale_at
  // Later spreads win, so a column overrides a field of the same name in the additional JSON. The
  // filter drops null, empty strings and false, which leaves such fields absent. The times are
  // tested by type instead, so that 0 survives as a valid time.
  return {
    ...readJson<Partial<SessionHeader>>(`session additional:${id}`, String(row.additional_json)),
    ...Object.fromEntries([...texts, ...flags, ...Object.entries(branch)].filter(([, value]) => value)),
    id,
    workspaceRootPath: String(row.workspace_root_path),
    createdAt: Number(row.created_at),
    lastUsedAt: Number(row.last_used_at),
    labels: readJson(`session labels:${id}`, String(row.labels_json)),
    enabledSourceSlugs: readJson(`session sources:${id}`, String(row.enabled_source_slugs_json)),
    ...(typeof row.last_message_at === 'number' && { lastMessageAt: row.last_message_at }),
    ...(typeof row.archived_at === 'number' && { archivedAt: row.archived_at }),
    ...(typeof staleAt === 'number' && { appToolsetStaleAt: new Date(staleAt).toISOString() }),
  }
}

/**
 * Count, preview and last ids come from the session's own row, as the last write left them, so a
 * list of sessions needs no look at the messages.
 */
export function rowToMetadata(row: SessionRow): SessionMetadata {
  const { last_message_role: lastMessageRole, preview, last_final_message_id: lastFinalMessageId } = row
  return {
    ...rowToHeader(row),
    messageCount: Number(row.message_count),
    tokenUsage: readTokenUsage(row),
    ...(lastMessageRole ? { lastMessageRole: String(lastMessageRole) } : {}),
    ...(preview ? { preview: String(preview) } : {}),
    ...(lastFinalMessageId ? { lastFinalMessageId: String(lastFinalMessageId) } : {}),
  }
}

export const readTokenUsage = (row: SessionRow): TokenUsage =>
  readJson(`session tokens:${row.id}`, String(row.token_usage_json))

/** Inserts the session or replaces what is stored of it. Other subsystems' columns and the creation time stay. */
export function writeSessionRow(connection: Connection, workspaceId: string, session: StoredSession): void {
  // Count, last role, preview and last final id are derived from the same messages in one go, so
  // they agree with each other. The count replaces the stored one; a caller who needs the old
  // count must read it first.
  const { messages, tokenUsage } = session
  const columns: Record<string, ColumnValue> = {
    workspace_id: workspaceId,
    ...headerColumns(session),
    token_usage_json: toJson(`session tokens:${session.id}`, tokenUsage),
    message_count: messages.length,
    last_message_role: extractLastMessageRole(messages),
    preview: extractPreview(messages),
    last_final_message_id: extractLastFinalMessageId(messages),
  }
  // These names alone reach the SET clause. The id and created_at stand only in the INSERT part,
  // so a session created at 1 and written again with createdAt 77 keeps 1.
  const names = Object.keys(columns)
  connection
    .prepare(
      `INSERT INTO sessions (id, created_at, ${names.join(', ')})
       VALUES (@id, @created_at, ${names.map(name => `@${name}`).join(', ')})
       ON CONFLICT (id) DO UPDATE SET ${names.map(name => `${name} = excluded.${name}`).join(', ')}`,
    )
    .run({
      ...columns,
      id: requireText('session.id', session.id),
      created_at: requireTime('session.createdAt', session.createdAt),
    })
}

/** Replaces the header alone; transcript, counts and usage stay. */
export function updateHeaderRow(connection: Connection, header: SessionHeader): void {
  // Needs a complete header: a text field missing from it is written as null and a missing flag as
  // 0, so a partial header would erase stored values. An unknown id changes no row.
  const columns = headerColumns(header)
  const assignments = Object.keys(columns).map(name => `${name} = @${name}`)
  connection.prepare(`UPDATE sessions SET ${assignments.join(', ')} WHERE id = @id`).run({ ...columns, id: header.id })
}

function headerColumns(header: SessionHeader): Record<string, ColumnValue> {
  const { id, labels = [], enabledSourceSlugs = [] } = header
  const texts = Object.entries(TEXT_COLUMNS).map(([field, column]) => {
    const value: unknown = Reflect.get(header, field)
    // One odd field must not keep the whole session from being written.
    return [column, typeof value === 'string' ? value : null]
  })
  // Nothing but true itself counts as set; other truthy values are stored as 0.
  const flags = Object.entries(FLAG_COLUMNS).map(([field, column]) => [
    column,
    Reflect.get(header, field) === true ? 1 : 0,
  ])
  // Taken afresh from the given header, not merged with the stored JSON, so a field that was
  // cleared there does not linger.
  const additional = Object.fromEntries(ADDITIONAL_FIELDS.map(field => [field, header[field]]))
  return {
    ...Object.fromEntries([...texts, ...flags]),
    app_toolset_stale_at: toTime(header.appToolsetStaleAt),
    archived_at: header.archivedAt ?? null,
    last_message_at: header.lastMessageAt ?? null,
    last_used_at: requireTime('session.lastUsedAt', header.lastUsedAt),
    labels_json: toJson(`session labels:${id}`, labels),
    enabled_source_slugs_json: toJson(`session sources:${id}`, enabledSourceSlugs),
    additional_json: toJson(`session additional:${id}`, additional),
  }
}

/** A branch whose parent message is gone keeps its messages, but not the link. */
export function writeBranchRow(connection: Connection, header: SessionHeader): void {
  // The link needs both ids and a stored parent message. The lookup checks both together, so a
  // message id that exists in another session does not count.
  const { id, branchFromSessionId, branchFromMessageId } = header
  const isLinked =
    branchFromSessionId &&
    branchFromMessageId &&
    connection
      .prepare('SELECT 1 FROM session_messages WHERE session_id = ? AND id = ?')
      .get(branchFromSessionId, branchFromMessageId)
  // An earlier link has to go as well, because rowToHeader takes the branch fields from this table
  // and would bring it back.
  if (!isLinked) {
    connection.prepare('DELETE FROM session_branches WHERE child_session_id = ?').run(id)
    return
  }
  // On a conflict created_at is left out of the update, so it keeps the time at which the link was
  // first stored.
  connection
    .prepare(
      `INSERT INTO session_branches (child_session_id, parent_session_id, parent_message_id, provider_anchor,
                                     parent_sdk_session_id, parent_sdk_cwd, created_at)
       VALUES (@id, @branchFromSessionId, @branchFromMessageId, @anchor, @sdkSessionId, @sdkCwd, @now)
       ON CONFLICT (child_session_id) DO UPDATE SET
         parent_session_id = excluded.parent_session_id, parent_message_id = excluded.parent_message_id,
         provider_anchor = excluded.provider_anchor, parent_sdk_session_id = excluded.parent_sdk_session_id,
         parent_sdk_cwd = excluded.parent_sdk_cwd`,
    )
    .run({
      id,
      branchFromSessionId,
      branchFromMessageId,
      anchor: header.branchFromSdkTurnId ?? null,
      sdkSessionId: header.branchFromSdkSessionId ?? null,
      sdkCwd: header.branchFromSdkCwd ?? null,
      now: Date.now(),
    })
}

/** The start of the first user message as a person would read it. */
export function extractPreview(messages: readonly StoredMessage[]): string | null {
  const content = messages.find(({ type }) => type === 'user')?.content ?? ''
  // Mentions go before the whitespace is collapsed, since removing one leaves a gap: "this
  // [file:/a/b.ts]  now" turns into "this   now" and then "this now". A mention with more than
  // 1024 characters after its colon stays in the text.
  const text = withoutMarkup(content)
    .replace(/\[(?:skill|source|file|folder):[^\]]{1,1024}\]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  // Cut last, so that markup and mentions use up none of the 150 characters. If nothing readable
  // is left, the preview is null, not an empty string.
  return text.slice(0, PREVIEW_LENGTH) || null
}

/**
 * Looks at the very last message and does not search further back if its type is not listed. An
 * empty transcript gives null.
 */
function extractLastMessageRole(messages: readonly StoredMessage[]): string | null {
  const type = messages.at(-1)?.type
  return type && LISTED_ROLES.includes(type) ? type : null
}

/**
 * Searches backwards past tools, errors and intermediate answers. With a final answer a, an
 * intermediate b and a tool message c, the result is a. A message without the isIntermediate mark
 * counts as final.
 */
const extractLastFinalMessageId = (messages: readonly StoredMessage[]): string | null =>
  messages.findLast(({ type, isIntermediate }) => type === 'assistant' && isIntermediate !== true)?.id ?? null
