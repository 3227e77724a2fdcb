/*
 * Builds the load and replace pair for lists without nesting, so that statuses and views share one
 * implementation and differ in their table and in the words of their errors. A save deletes the
 * rows of the workspace and writes one for each item, with its index as position. A load sorts by
 * that position and parses the JSON again, so the saved order comes back.
 */
import { parseJson, requireRecord, requireText, toJson } from '../../store/stored-values'
import type { DomainRows } from './domain-rows'
import { requireList } from './values'

/** Statuses and views: flat lists of definitions with an id. */
function definitionRows(domain: 'statuses' | 'views', singular: 'status' | 'view'): DomainRows {
  const table = `workspace_${domain}`
  return {
    load: (connection, workspaceId) =>
      connection
        .prepare<[string], { id: string; definition_json: string }>(
          `SELECT id, definition_json FROM ${table} WHERE workspace_id = ? ORDER BY position, id`,
        )
        .all(workspaceId)
        .map(row => parseJson(`${singular}:${row.id}`, row.definition_json)),

    replace(connection, workspaceId, value, now) {
      const definitions = requireList(domain, value)
      // Items are checked one by one after this delete. A bad item therefore throws when the old
      // rows are already gone, and it takes the caller's transaction to bring them back.
      connection.prepare(`DELETE FROM ${table} WHERE workspace_id = ?`).run(workspaceId)
      const insert = connection.prepare(
        `INSERT INTO ${table} (workspace_id, id, position, definition_json, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?)`,
      )
      for (const [position, item] of definitions.entries()) {
        const definition = requireRecord(`${table} definition`, item)
        const id = requireText(`${table}.id`, definition.id)
        insert.run(workspaceId, id, position, toJson(`${table} definition`, definition), now, now)
      }
    },
  }
}

export const statusRows = definitionRows('statuses', 'status')
export const viewRows = definitionRows('views', 'view')
