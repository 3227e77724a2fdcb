/*
 * Checks on an in-memory database what the schema does when a workflow is started twice or its
 * owner is deleted. Each test gets a new database with one workspace and one session, adds
 * workflows through startWorkflow, and reads single columns back to see which rows are left.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { DatabaseRuntime } from '../../database-runtime'

let database: DatabaseRuntime

const run = (sql: string) => database.transaction(connection => void connection.exec(sql))
const column = (sql: string) => database.read(connection => connection.prepare(sql).pluck().all())

function startWorkflow(id: string, idempotencyKey: string | null): void {
  // A missing key must become the bare word NULL: the unique index skips only NULL, so a quoted
  // 'NULL' would make the second workflow without a key collide.
  const key = idempotencyKey ? `'${idempotencyKey}'` : 'NULL'
  // The root run goes in first because the other rows refer to it. It names itself as root, has no
  // parent and has a start time, as the CHECKs ask of a running root.
  run(`
    INSERT INTO execution_runs (id, root_execution_run_id, workspace_id, kind, status, input_json, created_at, updated_at, started_at)
      VALUES ('${id}', '${id}', 'ws', 'workflow', 'running', '{}', 1, 1, 1);
    INSERT INTO workflow_runs (id, execution_run_id, workspace_id, session_id, agent_id, conversation_task_id, idempotency_key, goal, status, definition_json, created_at, updated_at)
      VALUES ('${id}', '${id}', 'ws', 'chat', 'agent', 'chat', ${key}, 'goal', 'running', '{}', 1, 1);
    INSERT INTO workflow_run_steps (run_id, step_id, definition_id, step_type, label, status, position)
      VALUES ('${id}', 's1', 'd1', 'app_run', 'Step', 'pending', 0);
    INSERT INTO audit_events (id, event_type, aggregate_type, aggregate_id, workspace_id, execution_run_id, occurred_at)
      VALUES ('audit-${id}', 'workflow_run.saved', 'execution_run', '${id}', 'ws', '${id}', 1);
  `)
}

beforeEach(() => {
  database = DatabaseRuntime.open(':memory:')
  run(`
    INSERT INTO workspaces (id, name, slug, created_at, updated_at) VALUES ('ws', 'Home', 'home', 1, 1);
    INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at) VALUES ('chat', 'ws', '{}', 1, 1);
  `)
})
afterEach(() => database.close())

it('starts a workflow once for each key, and as often as asked without one', () => {
  startWorkflow('a', 'chat::key')
  expect(() => startWorkflow('b', 'chat::key')).toThrow('UNIQUE constraint failed')
  startWorkflow('c', null)
  startWorkflow('d', null)
  expect(column('SELECT id FROM workflow_runs ORDER BY id')).toEqual(['a', 'c', 'd'])
})

it('deletes a workflow with its root run and keeps the audit trail', () => {
  startWorkflow('a', null)
  run(`DELETE FROM execution_runs WHERE id = 'a'`)
  expect(column('SELECT id FROM workflow_runs UNION ALL SELECT run_id FROM workflow_run_steps')).toEqual([])
  // Clearing the link passes the CHECK that compares it with aggregate_id, since comparing with
  // NULL gives NULL and not false.
  expect(column('SELECT aggregate_id FROM audit_events WHERE execution_run_id IS NULL')).toEqual(['a'])
})

it('deletes the runs and scheduled tasks of a workspace with it', () => {
  startWorkflow('a', null)
  // Only the table as rebuilt in version 13 accepts 'prompt', so this insert also needs that step
  // to have run.
  run(`INSERT INTO scheduled_tasks (id, workspace_id, target_type, target_id, target_name, cron_expr, last_session_id, created_at, updated_at)
    VALUES ('t', 'ws', 'prompt', 'p', 'Report', '0 9 * * *', 'chat', 1, 1)`)
  run('DELETE FROM workspaces')
  expect(column('SELECT id FROM workflow_runs UNION ALL SELECT id FROM scheduled_tasks')).toEqual([])
  expect(column('SELECT aggregate_id FROM audit_events WHERE workspace_id IS NULL')).toEqual(['a'])
})
