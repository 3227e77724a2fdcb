/*
 * Writes one run twice to an in-memory database, as running and then as ended, and checks which
 * columns the second write may change.
 */
import { expect, it } from 'vitest'
import { DatabaseRuntime } from './database-runtime'
import { type RootExecutionRun, upsertRootExecutionRun } from './root-execution-run'

it("keeps a run's first input and start, and moves it on to its end", () => {
  const database = DatabaseRuntime.open(':memory:')
  const run: RootExecutionRun = {
    id: 'r',
    workspaceId: 'w',
    sessionId: null,
    kind: 'workflow',
    status: 'running',
    input: { a: 1 },
    createdAt: 5,
    updatedAt: 5,
    endedAt: null,
  }
  const row = database.transaction(connection => {
    connection.exec("INSERT INTO workspaces (id, name, slug, created_at, updated_at) VALUES ('w', 'W', 'w', 1, 1)")
    upsertRootExecutionRun(connection, run)
    // The empty input and the creation time 7 must not reach the row. The update on conflict
    // leaves out `input_json` and `created_at`, and COALESCE keeps the start of 5 that the first
    // write set because the run was not queued.
    const end = {
      status: 'succeeded',
      input: {},
      output: { goal: 'x' },
      createdAt: 7,
      updatedAt: 9,
      endedAt: 9,
    } as const
    upsertRootExecutionRun(connection, { ...run, ...end })
    return connection.prepare('SELECT * FROM execution_runs').get()
  })
  database.close()
  expect(row).toMatchObject({
    root_execution_run_id: 'r',
    parent_execution_run_id: null,
    status: 'succeeded',
    input_json: '{"a":1}',
    output_json: '{"goal":"x"}',
    error_json: null,
    created_at: 5,
    started_at: 5,
    updated_at: 9,
    ended_at: 9,
  })
})
