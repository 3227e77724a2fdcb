/*
 * Limits what a root run spends on one output, with four separate counters per budget. A budget
 * has to be made by `ensureOutputBudget` before `reserveOutputBudget` can draw on it. A
 * reservation first looks for an earlier one under its key, then raises the counter only if the
 * limit allows it, and last records itself, so counters and recorded reservations stay in step.
 * Both functions use the caller's connection, and the steps belong together only because the
 * caller holds a transaction.
 */
import type { Connection } from '../../store/database-runtime'
import { parseIsoTime } from './iso-time'

/** What a root run may spend on one output of a workset before the user has to decide. */
export interface BudgetCounts {
  repairRounds: number
  visualRequests: number
  visualInputTokens: number
  visualOutputTokens: number
}

export interface ExecutionRunOutputBudget extends BudgetOwner {
  schemaVersion: 1
  id: string
  limits: BudgetCounts
  consumed: BudgetCounts
  createdAt: string
  updatedAt: string
}

/**
 * These four values together pick out one budget; reservations carry them too.
 */
export interface BudgetOwner {
  workspaceId: string
  rootExecutionRunId: string
  worksetId: string
  outputKey: string
}

export interface NewOutputBudget extends BudgetOwner {
  id: string
  limits: BudgetCounts
  createdAt: string
}

export interface NewBudgetReservation extends BudgetOwner {
  id: string
  /** A repeated call with the same key spends once. */
  idempotencyKey: string
  operationKind: BudgetOperationKind
  units: number
  payloadSha256: string
  policyVersion: number
  policyFingerprint: string
  createdAt: string
}

/**
 * On a replay, `budget` shows the present state, not that of the first call. On a refusal it is
 * the unchanged budget, from which the caller can tell what is left.
 */
export type BudgetReservationResult =
  | { ok: true; replayed: boolean; budget: ExecutionRunOutputBudget }
  | { ok: false; code: 'BUDGET_EXHAUSTED'; budget: ExecutionRunOutputBudget }

export type BudgetOperationKind = keyof typeof BUDGET_COLUMNS

/**
 * Ties each kind of operation to its counter and its limit. The kinds and the row type are derived
 * from it, so a new kind needs an entry here, the columns in the table, and a field in
 * `BudgetCounts`.
 */
const BUDGET_COLUMNS = {
  repair_rounds: { used: 'repair_rounds_used', limit: 'repair_round_limit' },
  visual_requests: { used: 'visual_requests_used', limit: 'visual_request_limit' },
  visual_input_tokens: { used: 'visual_input_tokens_used', limit: 'visual_input_token_limit' },
  visual_output_tokens: { used: 'visual_output_tokens_used', limit: 'visual_output_token_limit' },
} as const

type CountColumn = (typeof BUDGET_COLUMNS)[BudgetOperationKind]['used' | 'limit']
type BudgetRow = { id: string; created_at: number; updated_at: number } & Record<CountColumn, number>
interface ReservationRow {
  operation_kind: string
  units: number
  payload_sha256: string
}

/**
 * Shared by the queries below, whose bound object must therefore hold all four fields of a
 * `BudgetOwner`.
 */
const OF_OWNER = `workspace_id = @workspaceId AND root_execution_run_id = @rootExecutionRunId
  AND workset_id = @worksetId AND output_key = @outputKey`

/** The budget of an output, made with these limits when there is none. Call it inside a transaction. */
export function ensureOutputBudget(connection: Connection, budget: NewOutputBudget): ExecutionRunOutputBudget {
  const createdAt = parseIsoTime('createdAt', budget.createdAt)
  // Zero is a valid limit: it refuses every reservation of that kind, as units start at 1.
  for (const [name, limit] of Object.entries(budget.limits)) requireCount(`limits.${name}`, limit, 'non-negative')
  const owner = ownerOf(budget)
  // On a conflict the existing row stays untouched, so calling again neither resets what was spent
  // nor changes the limits. The result is read back for that reason: it may hold other limits than
  // those passed in.
  connection
    .prepare(
      `INSERT INTO execution_run_output_budgets (
        id, workspace_id, root_execution_run_id, workset_id, output_key,
        repair_round_limit, visual_request_limit, visual_input_token_limit, visual_output_token_limit,
        created_at, updated_at
      ) VALUES (
        @id, @workspaceId, @rootExecutionRunId, @worksetId, @outputKey,
        @repairRounds, @visualRequests, @visualInputTokens, @visualOutputTokens, @createdAt, @createdAt
      ) ON CONFLICT (root_execution_run_id, workset_id, output_key) DO NOTHING`,
    )
    .run({ ...budget.limits, ...owner, id: budget.id, createdAt })
  return readBudget(connection, owner)
}

/**
 * Spends units of a budget, all of them or none. Call it inside a transaction; several reservations that belong
 * together are undone by throwing when one of them is refused.
 */
export function reserveOutputBudget(
  connection: Connection,
  reservation: NewBudgetReservation,
): BudgetReservationResult {
  const { idempotencyKey, operationKind, units, payloadSha256 } = reservation
  requireCount('units', units, 'positive')
  const createdAt = parseIsoTime('createdAt', reservation.createdAt)
  const owner = ownerOf(reservation)
  // The key is looked up within its owner, so two outputs may use the same key independently.
  const earlier = connection
    .prepare<[object], ReservationRow>(
      `SELECT operation_kind, units, payload_sha256 FROM execution_run_budget_reservations
      WHERE ${OF_OWNER} AND idempotency_key = @idempotencyKey`,
    )
    .get({ ...owner, idempotencyKey })
  // Comes before the update, because it throws when the budget is missing. An update that changes
  // no row can then only mean that the limit was reached.
  const budget = readBudget(connection, owner)
  if (earlier) {
    // A key stands for one operation with one payload. Differences in id, policy or time don't
    // count, and the call is still taken as a replay.
    const isSame =
      earlier.units === units && earlier.operation_kind === operationKind && earlier.payload_sha256 === payloadSha256
    if (!isSame) throw new Error('BUDGET_IDEMPOTENCY_CONFLICT')
    return { ok: true, replayed: true, budget }
  }

  // Column names can't be bound as parameters, so they come from the constant table.
  const { used, limit } = BUDGET_COLUMNS[operationKind]
  // Check and increase are one statement. With 3 used of 4, two more units give 5 and change no
  // row, while one more gives 4 and passes.
  const spent = connection
    .prepare(
      `UPDATE execution_run_output_budgets SET ${used} = ${used} + @units, updated_at = @createdAt
      WHERE ${OF_OWNER} AND ${used} + @units <= ${limit}`,
    )
    .run({ ...owner, units, createdAt })
  // Nothing is recorded for a refusal, so the same key may be tried again, also with fewer units.
  if (spent.changes === 0) return { ok: false, code: 'BUDGET_EXHAUSTED', budget }
  // The parsed `createdAt` comes last to replace the reservation's ISO text with milliseconds.
  connection
    .prepare(
      `INSERT INTO execution_run_budget_reservations (
        id, workspace_id, root_execution_run_id, workset_id, output_key, idempotency_key, operation_kind, units,
        payload_sha256, policy_version, policy_fingerprint, created_at
      ) VALUES (
        @id, @workspaceId, @rootExecutionRunId, @worksetId, @outputKey, @idempotencyKey, @operationKind, @units,
        @payloadSha256, @policyVersion, @policyFingerprint, @createdAt
      )`,
    )
    .run({ ...reservation, createdAt })
  return { ok: true, replayed: false, budget: readBudget(connection, owner) }
}

function readBudget(connection: Connection, owner: BudgetOwner): ExecutionRunOutputBudget {
  const row = connection
    .prepare<[BudgetOwner], BudgetRow>(`SELECT * FROM execution_run_output_budgets WHERE ${OF_OWNER}`)
    .get(owner)
  if (!row) {
    throw new Error(`Execution Run output budget not found: ${owner.rootExecutionRunId}/${owner.outputKey}`)
  }
  // Picks either side of the column table, so limits and consumption have the same shape.
  const counts = (column: 'used' | 'limit'): BudgetCounts => ({
    repairRounds: row[BUDGET_COLUMNS.repair_rounds[column]],
    visualRequests: row[BUDGET_COLUMNS.visual_requests[column]],
    visualInputTokens: row[BUDGET_COLUMNS.visual_input_tokens[column]],
    visualOutputTokens: row[BUDGET_COLUMNS.visual_output_tokens[column]],
  })
  return {
    schemaVersion: 1,
    id: row.id,
    ...owner,
    limits: counts('limit'),
    consumed: counts('used'),
    createdAt: new Date(row.created_at).toISOString(),
    updatedAt: new Date(row.updated_at).toISOString(),
  }
}

/**
 * Copies just the four fields. `readBudget` spreads the owner after the row's id, so a whole
 * reservation passed there would put its own id over the budget's.
 */
const ownerOf = ({ workspaceId, rootExecutionRunId, worksetId, outputKey }: BudgetOwner): BudgetOwner => ({
  workspaceId,
  rootExecutionRunId,
  worksetId,
  outputKey,
})

/**
 * The safe-integer test also turns away NaN, infinities and fractions such as 0.5.
 */
function requireCount(label: string, value: number, kind: 'positive' | 'non-negative'): void {
  if (!Number.isSafeInteger(value) || value < (kind === 'positive' ? 1 : 0)) {
    throw new Error(`${label} must be ${kind} integer`)
  }
}
