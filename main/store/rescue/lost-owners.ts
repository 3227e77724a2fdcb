import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Connection } from '../database-runtime'
import { quoted } from './columns'

const NO_TOKENS = JSON.stringify({ inputTokens: 0, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 })

/**
 * A damaged page that held partners or conversations would take all that belongs to them along. They are made anew from
 * what is known of them. The cloud gives its partners their name and folder back at the next sign-in.
 */
export function makeLostOwners(target: Connection): void {
  const folders = process.env.KORVANE_ARTIFACTS_HOME ?? join(homedir(), 'Korvane')
  const addWorkspace = target.prepare(
    `INSERT INTO workspaces (id, name, slug, created_at, updated_at, root_path)
     VALUES (@id, '找回的伙伴', @id || '-found', @now, @now, @folder) ON CONFLICT DO NOTHING`,
  )
  for (const id of lostWorkspaces(target)) {
    // An id such as `a/../b` becomes the folder `a____b`, so it stays directly below `folders`.
    addWorkspace.run({ id, now: Date.now(), folder: join(folders, id.replaceAll(/[^\w-]/g, '_')) })
  }
  // Three messages created at 100, 250 and 300 give a count of 3, a start of 100 and a last use of
  // 300. Without a run that names the workspace, the active one accessed last takes the session;
  // if there is none either, no session is made.
  target
    .prepare(
      `INSERT INTO sessions (id, workspace_id, business_workspace_code, name, token_usage_json, message_count, created_at,
                             last_used_at, last_message_at)
       SELECT lost.id, w.id, w.business_code, coalesce(lost.question, '找回的对话'), ?, lost.count, lost.first, lost.last,
              lost.last
       FROM (SELECT session_id AS id, count(*) AS count, min(created_at) AS first, max(created_at) AS last,
                    (SELECT nullif(substr(trim(q.search_text), 1, 30), '') FROM session_messages q
                     WHERE q.session_id = m.session_id AND q.role = 'user' ORDER BY q.sequence LIMIT 1) AS question
             FROM session_messages m WHERE session_id NOT IN (SELECT id FROM sessions) GROUP BY session_id) lost
       JOIN workspaces w ON w.id = coalesce(
         (SELECT workspace_id FROM execution_runs WHERE session_id = lost.id),
         (SELECT id FROM workspaces WHERE status = 'active' ORDER BY last_accessed_at DESC LIMIT 1))`,
    )
    .run(NO_TOKENS)
}

/**
 * Asks the schema which columns refer to workspaces, so no list of tables has to be kept here.
 */
function lostWorkspaces(target: Connection): Set<string> {
  const keys = target
    .prepare<[], { table: string; column: string }>(
      `SELECT t.name AS "table", k."from" AS "column" FROM sqlite_schema t, pragma_foreign_key_list(t.name) k
       WHERE t.type = 'table' AND k."table" = 'workspaces'`,
    )
    .all()
  const idsIn = ({ table, column }: (typeof keys)[number]) =>
    target
      .prepare<[], string>(
        `SELECT DISTINCT ${quoted(column)} FROM ${quoted(table)}
         WHERE ${quoted(column)} NOT IN (SELECT id FROM workspaces)`,
      )
      .pluck()
      .all()
  return new Set(keys.flatMap(idsIn))
}
