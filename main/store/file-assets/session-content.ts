/*
 * Turns a session, a kind and a relative path into one path in the content area, and records which
 * file assets belong to which session. Writing and lookup build the path with the same function,
 * so the same three values lead back to the file. Linking takes the asset's id and therefore
 * follows the write of the asset.
 */
import type { Connection } from '../database-runtime'
import { normalizeRelativePath, validateIdentifier } from './managed-paths'

const CONTENT_FOLDERS = {
  attachment: 'attachments',
  download: 'downloads',
  large_response: 'large-responses',
  note: 'notes',
} as const

export type SessionContentKind = keyof typeof CONTENT_FOLDERS

export interface SessionContentPlace {
  sessionId: string
  kind: SessionContentKind
  relativeFilePath: string
}

/** Where a session's file lies below the content area. */
export function sessionContentPath({ sessionId, kind, relativeFilePath }: SessionContentPlace): string {
  const session = validateIdentifier('sessionId', sessionId)
  // Session "s1", kind "large_response" and "a\b.txt" give "sessions/s1/large-responses/a/b.txt".
  return `sessions/${session}/${CONTENT_FOLDERS[kind]}/${normalizeRelativePath(relativeFilePath)}`
}

/** A session has one note, which a new one replaces; other files are listed in the order of their arrival. */
export function linkSessionContent(
  connection: Connection,
  { sessionId: givenId, kind }: SessionContentPlace,
  assetId: string,
): void {
  const sessionId = validateIdentifier('sessionId', givenId)
  if (kind === 'note') {
    connection
      .prepare(
        `INSERT INTO session_notes (session_id, file_asset_id, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (session_id) DO UPDATE SET file_asset_id = excluded.file_asset_id, updated_at = excluded.updated_at`,
      )
      .run(sessionId, assetId, Date.now())
    return
  }
  // Positions count per session and kind: with no rows MAX is null and the first file gets 0, and
  // after 0 and 1 the next gets 2. Linking the same asset again keeps its old position.
  connection
    .prepare(
      `INSERT INTO session_content_assets (session_id, file_asset_id, content_kind, position, created_at)
       SELECT @sessionId, @assetId, @kind, COALESCE(MAX(position) + 1, 0), @now FROM session_content_assets
       WHERE session_id = @sessionId AND content_kind = @kind
       ON CONFLICT (session_id, file_asset_id, content_kind) DO NOTHING`,
    )
    .run({ sessionId, assetId, kind, now: Date.now() })
}

/** The id of the session's file at this place, if it was linked. */
export function findSessionContent(connection: Connection, place: SessionContentPlace): string | undefined {
  const linked =
    place.kind === 'note'
      ? 'SELECT file_asset_id FROM session_notes WHERE session_id = @sessionId'
      : 'SELECT file_asset_id FROM session_content_assets WHERE session_id = @sessionId AND content_kind = @kind'
  // The path alone isn't enough, the asset must also be linked: once a session's note points to
  // another file, the earlier note's path gives nothing.
  const row = connection
    .prepare<[object], { id: string }>(
      `SELECT id FROM file_assets WHERE storage_area = 'content' AND relative_path = @path AND id IN (${linked})`,
    )
    .get({
      path: sessionContentPath(place),
      sessionId: validateIdentifier('sessionId', place.sessionId),
      kind: place.kind,
    })
  return row?.id
}
