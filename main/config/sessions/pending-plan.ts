/*
 * Keeps one accepted plan per session in the session's metadata and moves it through its stages:
 * set, marked when compaction is complete, marked as dispatched, then cleared. Reads go straight
 * to the session state store, writes through updateSessionMetadata. No function checks the order;
 * each mark changes its own flag only.
 */
import type { PendingPlanExecution } from '../../../common/sessions/session-types'
import { sanitizeSessionId } from './session-id'
import { getSessionStateStore } from './session-state-store'
import { updateSessionMetadata } from './session-storage'

// An accepted plan waits in the session's header until the context is compacted and the plan is handed to the agent.

export const setPendingPlanExecution = (
  workspaceRootPath: string,
  sessionId: string,
  planPath: string,
  draftInputSnapshot?: string,
): Promise<void> =>
  updateSessionMetadata(workspaceRootPath, sessionId, {
    pendingPlanExecution: { planPath, draftInputSnapshot, awaitingCompaction: true, executionDispatched: false },
  })

export const markCompactionComplete = (workspaceRootPath: string, sessionId: string): Promise<void> =>
  changePendingPlan(workspaceRootPath, sessionId, { awaitingCompaction: false })

export const markPendingPlanExecutionDispatched = (workspaceRootPath: string, sessionId: string): Promise<void> =>
  changePendingPlan(workspaceRootPath, sessionId, { executionDispatched: true })

export function getPendingPlanExecution(workspaceRootPath: string, sessionId: string): PendingPlanExecution | null {
  const plan = loadPendingPlan(workspaceRootPath, sessionId)
  // Anything but true, an absent flag included, reads as false, so callers get a real boolean.
  return plan ? { ...plan, executionDispatched: plan.executionDispatched === true } : null
}

export const clearPendingPlanExecution = (workspaceRootPath: string, sessionId: string): Promise<void> =>
  updateSessionMetadata(workspaceRootPath, sessionId, { pendingPlanExecution: undefined })

/**
 * Spreads the change over the stored plan and writes the whole back, so planPath and the draft
 * survive a mark. Without a stored plan it does nothing; a mark that comes after the clearing thus
 * can't bring back a plan made of a single flag.
 */
async function changePendingPlan(
  workspaceRootPath: string,
  sessionId: string,
  change: Partial<PendingPlanExecution>,
): Promise<void> {
  const plan = loadPendingPlan(workspaceRootPath, sessionId)
  if (!plan) return
  await updateSessionMetadata(workspaceRootPath, sessionId, { pendingPlanExecution: { ...plan, ...change } })
}

const loadPendingPlan = (workspaceRootPath: string, sessionId: string): PendingPlanExecution | undefined =>
  getSessionStateStore().loadSessionConfig(workspaceRootPath, sanitizeSessionId(sessionId))?.pendingPlanExecution
