/*
 * Checks the translation of outbox events into workspace notices against an in-memory database.
 * One artifact and one workset, both in workspace w1, are the only rows, so each case turns on
 * which id the code looks up.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { DatabaseRuntime } from '../../store/database-runtime'
import type { OutboxEvent } from '../../store/outbox-dispatcher'
import { toWorkspaceContentChangedEvent } from './content-change-notice'

let database: DatabaseRuntime

beforeAll(() => {
  database = DatabaseRuntime.open(':memory:')
  // Two plain tables in place of the real ones, whose rows need a whole publication around them.
  database.read(connection =>
    connection.exec(`
      PRAGMA foreign_keys = OFF;
      DROP TABLE artifacts;
      DROP TABLE workspace_worksets;
      CREATE TABLE artifacts (id TEXT, workspace_id TEXT);
      CREATE TABLE workspace_worksets (id TEXT, workspace_id TEXT);
      INSERT INTO artifacts VALUES ('a1', 'w1');
      INSERT INTO workspace_worksets VALUES ('s1', 'w1');
    `),
  )
})
// Runs once after all cases, since they share the one connection and only read from it.
afterAll(() => database.close())

const notice = (aggregateType: string, aggregateId: string, payload: unknown) => {
  // createdAt 0 is the epoch, which is why the expected time is 1970-01-01T00:00:00.000Z.
  const event = { eventType: 'changed', aggregateType, aggregateId, payload, version: 7, createdAt: 0 }
  return toWorkspaceContentChangedEvent(database, event as OutboxEvent)
}

// The second row has an array as its payload: it is ignored, and the workset's id comes from the
// aggregate id instead.
it.each([
  ['workset_revision', 'r1', { worksetId: 's1', revisionId: 'r1' }, { worksetId: 's1', revisionId: 'r1' }],
  ['workset', 's1', ['no record'], { worksetId: 's1' }],
  ['artifact', 'a1', {}, { artifactId: 'a1' }],
])('names the workspace of a changed %s', (aggregateType, aggregateId, payload, ids) => {
  expect(notice(aggregateType, aggregateId, payload)).toEqual({
    workspaceId: 'w1',
    aggregateType,
    aggregateId,
    version: 7,
    action: 'changed',
    occurredAt: '1970-01-01T00:00:00.000Z',
    ...ids,
  })
})

// The revision names no workset to look up, and a2 has no row. The run log carries the id of an
// existing workset, yet its type alone rules it out.
it.each([
  ['a revision without its workset', 'workset_revision', 'r1'],
  ['an artifact that is gone', 'artifact', 'a2'],
  ['a run log', 'run_log', 's1'],
])('has nothing to tell of %s', (_case, aggregateType, aggregateId) => {
  expect(notice(aggregateType, aggregateId, {})).toBeUndefined()
})
