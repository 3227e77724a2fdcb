import { randomUUID } from 'node:crypto'
import { parseJson, requireRecord, textOrNull, toJson } from '../../store/stored-values'
import type { DomainRows } from './domain-rows'
import { requireList } from './values'

/** The matchers of each event. A matcher's own `enabled` counts; the column is there for queries. */
export const automationRows: DomainRows = {
  load(connection, workspaceId) {
    const rows = connection
      .prepare<[string], { id: string; event_name: string; matcher_json: string }>(
        `SELECT id, event_name, matcher_json FROM automations WHERE workspace_id = ?
         ORDER BY event_name, position, id`,
      )
      .all(workspaceId)
    const matchersOfEvent = new Map<string, unknown[]>()
    for (const { id, event_name, matcher_json } of rows) {
      const matchers = matchersOfEvent.get(event_name) ?? []
      matchers.push(parseJson(`automation:${workspaceId}:${id}`, matcher_json))
      matchersOfEvent.set(event_name, matchers)
    }
    return Object.fromEntries(matchersOfEvent)
  },

  replace(connection, workspaceId, value, now) {
    const automations = requireRecord('automations', value ?? {})
    connection.prepare('DELETE FROM automations WHERE workspace_id = ?').run(workspaceId)
    const insert = connection.prepare(
      `INSERT INTO automations (workspace_id, id, event_name, position, enabled, matcher_json, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    const ids = new Set<string>()
    for (const [event, matchers] of Object.entries(automations)) {
      for (const [position, item] of requireList(`automations.${event}`, matchers).entries()) {
        const given = requireRecord('automation matcher', item)
        const givenId = textOrNull(given.id)
        // A copied automation still has the id of the first, which keeps it, with its history.
        const matcher = { ...given, id: givenId && !ids.has(givenId) ? givenId : newMatcherId() }
        ids.add(matcher.id)
        const enabled = given.enabled === false ? 0 : 1
        const json = toJson('automation matcher', matcher)
        insert.run(workspaceId, matcher.id, event, position, enabled, json, now, now)
      }
    }
  },
}

const newMatcherId = (): string => randomUUID().replaceAll('-', '').slice(0, 12)
