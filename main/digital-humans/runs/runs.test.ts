/*
 * Runs the run repository and the output budgets against a real database in memory, so its
 * constraints take part in the tests. Each test starts with a new database that holds one
 * workspace, `ws`. The helpers supply valid defaults and let a test override just the field it is
 * about. Besides results, the tests check the recorded events and what remains after a refusal.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { DatabaseRuntime } from '../../store/database-runtime'
import { type NewExecutionRun, SqliteExecutionRunRepository } from './execution-run-repository'
import { ensureOutputBudget, type NewBudgetReservation, reserveOutputBudget } from './output-budgets'

/**
 * Gives the exact form that toISOString produces, so times can be compared as text after their way
 * through the millisecond columns.
 */
const at = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString()

let database: DatabaseRuntime
let runs: SqliteExecutionRunRepository
beforeEach(() => {
  database = DatabaseRuntime.open(':memory:')
  // Runs refer to a workspace by foreign key, so without this row `create` would fail.
  database.transaction(connection =>
    connection.exec(`
      INSERT INTO workspaces (id, name, slug, created_at, updated_at) VALUES ('ws', 'Home', 'home', 1, 1);
    `),
  )
  runs = new SqliteExecutionRunRepository(database)
})
// Each test opened its own database, so each closes it.
afterEach(() => database.close())

/**
 * The default id is `root`, so a second run in the same test needs an id of its own.
 */
const create = (run: Partial<NewExecutionRun> = {}) =>
  runs.create({ id: 'root', workspaceId: 'ws', kind: 'agent', createdAt: at(0), ...run })
/**
 * The payloads of the events in the order they were written; rowid keeps that order even when
 * times are equal.
 */
const events = () =>
  database.read(connection =>
    connection.prepare('SELECT details_json FROM audit_events ORDER BY rowid').pluck().all().map(String).map(toObject),
  )
const toObject = (text: string): unknown => JSON.parse(text)

describe('a run', () => {
  it('goes from queued to succeeded only through running, and tells each step', () => {
    expect(create({ input: { goal: 'x' } })).toMatchObject({ status: 'queued', rootExecutionRunId: 'root' })
    // The refused step leaves no event, as the full list at the end of this test shows.
    expect(() => runs.transition('ws', 'root', 'succeeded', at(1))).toThrow(
      'Invalid Execution Run transition: queued -> succeeded',
    )
    runs.transition('ws', 'root', 'running', at(2))
    // Repeats the status on purpose: `startedAt` must stay at second 2, yet the repetition counts
    // as an event of its own.
    runs.transition('ws', 'root', 'running', at(3))
    runs.transition('ws', 'root', 'succeeded', at(4), { output: { answer: 42 } })
    expect(runs.get('ws', 'root')).toEqual({
      schemaVersion: 1,
      id: 'root',
      workspaceId: 'ws',
      rootExecutionRunId: 'root',
      kind: 'agent',
      status: 'succeeded',
      input: { goal: 'x' },
      output: { answer: 42 },
      createdAt: at(0),
      updatedAt: at(4),
      startedAt: at(2),
      endedAt: at(4),
    })
    // Output is replaced on each call, so repeating the final status without a result removes the
    // 42.
    expect(runs.transition('ws', 'root', 'succeeded', at(5))).not.toHaveProperty('output')
    expect(events()).toEqual([
      { executionRunId: 'root', rootExecutionRunId: 'root', kind: 'agent' },
      { executionRunId: 'root', from: 'queued', to: 'running' },
      { executionRunId: 'root', from: 'running', to: 'running' },
      { executionRunId: 'root', from: 'running', to: 'succeeded' },
      { executionRunId: 'root', from: 'succeeded', to: 'succeeded' },
    ])
  })

  it('lists its tree, oldest first', () => {
    create()
    // Inserted in an order that is neither by time nor by id. `c` is oldest at second 1; `a` and
    // `b` share second 2 and fall back to their ids.
    for (const [id, second] of [
      ['b', 2],
      ['a', 2],
      ['c', 1],
    ] as const) {
      create({ id, rootExecutionRunId: 'root', parentExecutionRunId: 'root', createdAt: at(second) })
    }
    // Becomes a root itself, in the same workspace, and so must not show up in the other tree.
    create({ id: 'other' })
    expect(runs.listTree('ws', 'root').map(({ id }) => id)).toEqual(['root', 'c', 'a', 'b'])
  })

  it('can be cancelled before it starts', () => {
    create()
    // The run ends without ever running, so it has an end but no start.
    const cancelled = runs.transition('ws', 'root', 'cancelled', at(1))
    expect(cancelled).toMatchObject({ endedAt: at(1) })
    expect(cancelled).not.toHaveProperty('startedAt')
  })

  // The cases fail at different depths. Mismatched parents, the blank id and the bad time are
  // refused before the transaction; the BigInt fails while the insert's values are prepared, the
  // unknown workspace on the insert itself, and the array only when the inserted row is read back.
  it.each<[Partial<NewExecutionRun>, string]>([
    [{ rootExecutionRunId: 'other' }, 'Root Execution Run must have no parent; child Run must have a parent'],
    [{ parentExecutionRunId: 'other' }, 'Root Execution Run must have no parent; child Run must have a parent'],
    [{ id: ' ' }, 'run.id is required'],
    [{ createdAt: 'yesterday' }, 'createdAt must be an ISO timestamp'],
    [{ input: ['a'] as unknown as Record<string, unknown> }, 'Execution Run input:root is not an object'],
    [{ input: { big: 1n } }, 'run.input must be JSON serializable'],
    [{ workspaceId: 'unknown' }, 'FOREIGN KEY constraint failed'],
  ])('leaves nothing behind when it is refused: %#', (run, message) => {
    expect(() => create(run)).toThrow(message)
    // For the array this proves the rollback, since its row had already been inserted.
    expect(runs.get('ws', 'root')).toBeUndefined()
    expect(events()).toEqual([])
  })
})

describe('the budget of an output', () => {
  const owner = { workspaceId: 'ws', rootExecutionRunId: 'root', worksetId: 'set', outputKey: 'report' }
  const limits = { repairRounds: 2, visualRequests: 4, visualInputTokens: 100, visualOutputTokens: 100 }
  // Uses the run's id as the budget's id too, so budgets for different runs don't clash on it.
  const ensure = (rootExecutionRunId = 'root') =>
    database.transaction(connection =>
      ensureOutputBudget(connection, {
        ...owner,
        rootExecutionRunId,
        id: rootExecutionRunId,
        limits,
        createdAt: at(0),
      }),
    )
  // The payload hash is the same for all calls, so a repeated key differs only in what a test
  // changes.
  const reserve = (idempotencyKey: string, units: number, change: Partial<NewBudgetReservation> = {}) =>
    database.transaction(connection =>
      reserveOutputBudget(connection, {
        ...owner,
        id: `reservation-${idempotencyKey}`,
        idempotencyKey,
        operationKind: 'visual_requests',
        units,
        payloadSha256: 'a'.repeat(64),
        policyVersion: 1,
        policyFingerprint: 'policy',
        createdAt: at(1),
        ...change,
      }),
    )

  // Runs after the outer beforeEach, which has made the repository that `create` needs. It adds
  // the root run, the workset and the output that the budget names.
  beforeEach(() => {
    create()
    database.transaction(connection =>
      connection.exec(`
        INSERT INTO workspace_worksets (id, workspace_id, workset_kind, created_at, updated_at)
          VALUES ('set', 'ws', 'document', 1, 1);
        INSERT INTO workset_outputs (id, workspace_id, workset_id, output_key, media_intent, delivery_intent,
          delivery_profile, base_policy_manifest, base_policy_fingerprint, specification_version, created_at, updated_at)
          VALUES ('out', 'ws', 'set', 'report', 'text', 'file', 'plain-markdown', '{}', 'policy', 1, 1, 1);
      `),
    )
  })

  it('is spent up to its limit, and once for each key', () => {
    ensure()
    expect(reserve('a', 3)).toMatchObject({ ok: true, replayed: false, budget: { consumed: { visualRequests: 3 } } })
    expect(reserve('a', 3)).toMatchObject({ ok: true, replayed: true, budget: { consumed: { visualRequests: 3 } } })
    // Same key with other units: a conflict, not a replay and not a second spend.
    expect(() => reserve('a', 2)).toThrow('BUDGET_IDEMPOTENCY_CONFLICT')
    // 3 of 4 requests are used, so 2 more don't fit, and nothing is taken in part.
    expect(reserve('b', 2)).toMatchObject({ ok: false, code: 'BUDGET_EXHAUSTED' })
    // The refusal left `b` unused, so the key works again with 1 unit and fills the budget
    // exactly. The other counters stay at 0.
    expect(reserve('b', 1)).toMatchObject({ ok: true, budget: { consumed: { visualRequests: 4, repairRounds: 0 } } })
    // Ensuring an existing budget must not give back what was spent.
    expect(ensure()).toMatchObject({ limits, consumed: { visualRequests: 4 } })
  })

  it('belongs to a root run, and counts in whole units', () => {
    expect(() => reserve('a', 1)).toThrow('Execution Run output budget not found: root/report')
    // There is still no budget at this point: units are checked before the budget is looked up, so
    // this error comes first.
    expect(() => reserve('a', 0.5)).toThrow('units must be positive integer')
    // A valid child run, so that the refusal below is due to its not being a root.
    create({ id: 'child', rootExecutionRunId: 'root', parentExecutionRunId: 'root' })
    expect(() => ensure('child')).toThrow('budget must belong to a root execution run')
  })
})
