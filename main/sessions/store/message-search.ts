/*
 * Finds messages through the full-text index and groups them by session, with a short snippet for
 * each match. The query runs as one phrase, and its rows arrive already sorted by session and
 * position. The grouping keeps that order, since a Map lists its keys as they were added. Both
 * limits are applied while grouping, so the row limit in the SQL is only a wider bound.
 */
import type { StoredMessage } from '../../../common/sessions/session-types'
import type {
  MessageSearchMatch,
  MessageSearchOptions,
  SessionSearchResult,
} from '../../config/sessions/session-state-store'
import type { Connection } from '../../store/database-runtime'
import { pageLimit, readJson } from './values'

const SNIPPET_LENGTH = 150
const MAX_MATCHES_PER_SESSION = 20
const MAX_SESSIONS = 200

interface FoundRow {
  sessionId: string
  sequence: number
  payload: string
}

/** What was said by the user or answered. The sessions used last come first. */
export function searchSessionMessages(
  connection: Connection,
  workspaceId: string,
  query: string,
  { maxMatchesPerSession = 3, maxSessions = 50, ignoreCase }: MessageSearchOptions,
): SessionSearchResult[] {
  const matchLimit = pageLimit(maxMatchesPerSession, MAX_MATCHES_PER_SESSION)
  const sessionLimit = pageLimit(maxSessions, MAX_SESSIONS)
  // Four times as many rows as can be shown: limits of 50 and 3 allow 600. This leaves spare rows
  // for those dropped later, but one session with very many matches can use up the others' share.
  const rows = connection
    .prepare<[string, string, number], FoundRow>(
      `SELECT m.session_id AS sessionId, m.sequence, m.payload_json AS payload
       FROM session_messages_fts f
       JOIN session_messages m ON m.session_id = f.session_id AND m.id = f.message_id
       JOIN sessions s ON s.id = m.session_id
       WHERE session_messages_fts MATCH ? AND s.workspace_id = ? AND s.deleted_at IS NULL AND s.hidden = 0
         AND m.message_type IN ('user', 'assistant') AND m.is_intermediate = 0
       ORDER BY s.last_used_at DESC, s.id DESC, m.sequence
       LIMIT ?`,
    )
    .all(toFtsPhrase(query), workspaceId, sessionLimit * matchLimit * 4)

  const results = new Map<string, SessionSearchResult>()
  for (const { sessionId, sequence, payload } of rows) {
    const { content } = readJson<StoredMessage>(`message search:${sessionId}`, payload)
    const text = typeof content === 'string' ? content : ''
    // Only an explicit false asks for exact case; left out, the index alone decides.
    if (ignoreCase === false && !text.includes(query)) continue
    const result = results.get(sessionId) ?? { sessionId, matchCount: 0, matches: [] }
    // A session takes a place only after a row has passed the case check. Skipping instead of
    // stopping lets the last admitted session count its remaining rows.
    if (!results.has(sessionId) && results.size >= sessionLimit) continue
    results.set(sessionId, result)
    // Counts on past the match limit, but only among the rows that were read.
    result.matchCount += 1
    if (result.matches.length < matchLimit) result.matches.push(toMatch(sessionId, sequence, text, query))
  }
  return [...results.values()]
}

/** The whole query as one phrase: whatever it holds, nothing of it is an operator. */
const toFtsPhrase = (query: string): string => `"${query.replaceAll('"', '""')}"`

const toMatch = (sessionId: string, sequence: number, text: string, query: string): MessageSearchMatch => ({
  sessionId,
  lineNumber: sequence + 1,
  snippet: extractSearchSnippet(text, query),
  matchText: query,
})

export function extractSearchSnippet(content: string, query: string): string {
  const text = content.replace(/\s+/g, ' ').trim()
  const found = text.toLowerCase().indexOf(query.toLowerCase())
  // Whitespace is collapsed in the text but not in the query, so a query with two spaces in a row
  // is not found here and gets the beginning of the text.
  if (found < 0) return text.slice(0, SNIPPET_LENGTH)
  // A match at 200 gives 125 to 275, with dots on each side that was cut. A match at 40 starts at
  // 0, without leading dots.
  const start = Math.max(0, found - SNIPPET_LENGTH / 2)
  const end = start + SNIPPET_LENGTH
  return `${start > 0 ? '...' : ''}${text.slice(start, end)}${end < text.length ? '...' : ''}`
}
