/*
 * Stores a tree of labels as one row per label and rebuilds the tree on load. Saving walks from
 * the roots down and gives each row the id of its parent and its index among its siblings. Loading
 * parses the rows into a map by id, then hangs each label on its parent in the order of the query.
 */
import type { Connection } from '../../store/database-runtime'
import { parseJsonRecord, requireRecord, requireText, toJson } from '../../store/stored-values'
import type { DomainRows } from './domain-rows'
import { requireList } from './values'

/** A label's row holds the label without its children; these are rows that name it as their parent. */
export const labelRows: DomainRows = {
  load(connection, workspaceId) {
    const rows = connection
      .prepare<[string], { id: string; parent_id: string | null; definition_json: string }>(
        `SELECT id, parent_id, definition_json FROM workspace_labels WHERE workspace_id = ?
         ORDER BY parent_id IS NOT NULL, parent_id, position, id`,
      )
      .all(workspaceId)
    // All labels are parsed before the first is linked, because the rows are sorted by parent id
    // and not by depth, so a child's row can come before that of its parent. The map holds shared
    // objects: children added later also show in a label that already hangs in the tree.
    const labels = new Map(rows.map(row => [row.id, parseJsonRecord(`label:${row.id}`, row.definition_json)]))
    const roots: unknown[] = []
    for (const { id, parent_id } of rows) {
      if (!parent_id) {
        roots.push(labels.get(id))
        continue
      }
      const parent = labels.get(parent_id)
      if (!parent) throw new Error(`SQLite label parent is missing: ${parent_id}`)
      const siblings = Array.isArray(parent.children) ? parent.children : []
      parent.children = [...siblings, labels.get(id)]
    }
    return roots
  },

  replace(connection, workspaceId, value, now) {
    const labels = requireList('labels', value)
    connection.prepare('DELETE FROM workspace_labels WHERE workspace_id = ?').run(workspaceId)
    insertLabels(connection, workspaceId, null, labels, now)
  },
}

function insertLabels(
  connection: Connection,
  workspaceId: string,
  parentId: string | null,
  labels: readonly unknown[],
  now: number,
): void {
  const insert = connection.prepare(
    `INSERT INTO workspace_labels (workspace_id, id, parent_id, position, definition_json, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  )
  for (const [position, label] of labels.entries()) {
    // Takes the children out of the definition, so that a nested label is stored in its own row
    // and not a second time inside its parent.
    const { children, ...definition } = requireRecord('label', label)
    const id = requireText('label.id', definition.id)
    insert.run(workspaceId, id, parentId, position, toJson('label', definition), now, now)
    if (Array.isArray(children)) insertLabels(connection, workspaceId, id, children, now)
  }
}
