/*
 * Reserves shares of the budget that one root run has for one output of a workset. The budget row
 * is ensured first, then the expenses are taken in an inner transaction. A refusal leaves that
 * transaction as an exception and becomes an ordinary answer outside it, so the code relies on
 * nested transactions that roll back on their own.
 */
import {
  type BudgetCounts,
  type BudgetOperationKind,
  ensureOutputBudget,
  reserveOutputBudget,
} from '../../digital-humans/runs/output-budgets'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { derivedId } from '../../store/derived-id'
import type { BudgetAnswer, BudgetRequest } from '../ports'

const DEFAULT_BUDGET: BudgetCounts = {
  repairRounds: 2,
  visualRequests: 4,
  visualInputTokens: 32_768,
  visualOutputTokens: 8_192,
}

/** One counter's share of a reservation. */
export type Expense = [suffix: string, kind: BudgetOperationKind, units: number]

const EXHAUSTED = { ok: false, code: 'BUDGET_EXHAUSTED' } as const

/**
 * Thrown rather than returned, since a normal return would let the expenses already taken stand.
 */
class Refused extends Error {}

/** Spends all of it or nothing. A repeated request is granted without spending again. */
export function reserveBudget(database: DatabaseRuntime, request: BudgetRequest, expenses: Expense[]): BudgetAnswer {
  const { context, worksetId, outputKey, idempotencyKey: key, ...terms } = request
  const rootExecutionRunId = context.execution?.rootExecutionRunId
  // Budgets are kept for each root run, so a request without one has nothing to draw on and is
  // refused.
  if (!rootExecutionRunId) return EXHAUSTED
  const owner = { workspaceId: context.workspaceId, rootExecutionRunId, worksetId, outputKey }

  const spend = () =>
    database.transaction(connection => {
      const replays = expenses.map(([suffix, operationKind, units]) => {
        const idempotencyKey = `${key}:${suffix}`
        // A repair id is built from the joined key, "k:repair", the others from two parts, "k" and
        // "input". Stored reservations are found under these ids, so both forms have to stay as
        // they are.
        const idParts = operationKind === 'repair_rounds' ? [idempotencyKey] : [key, suffix]
        const id = derivedId('reservation', 40, rootExecutionRunId, ...idParts)
        const spent = reserveOutputBudget(connection, { ...terms, ...owner, id, idempotencyKey, operationKind, units })
        if (!spent.ok) throw new Refused()
        return spent.replayed
      })
      // Either all expenses are new or all are repeats. A mixture means that only part of the
      // bundle was on record; this plain error is not taken for a refusal and goes on to the
      // caller.
      if (new Set(replays).size > 1) throw new Error('Incomplete visual budget reservation bundle')
    })

  return database.transaction(connection => {
    const id = derivedId('budget', 40, rootExecutionRunId, worksetId, outputKey)
    ensureOutputBudget(connection, { ...owner, id, limits: DEFAULT_BUDGET, createdAt: terms.createdAt })
    try {
      spend()
      return { ok: true }
    } catch (error) {
      if (error instanceof Refused) return EXHAUSTED
      throw error
    }
  })
}
