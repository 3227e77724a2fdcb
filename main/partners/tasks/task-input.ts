/*
 * Loosely typed input is brought into a fixed shape here: text is collapsed to single spaces,
 * steps are deduplicated and cut, and a query becomes a filter with known statuses and a bounded
 * limit. Odd values fall back to a default or drop out, and only requireCompact passes its text on
 * to a check.
 */
import type { NewWorkspaceTask, WorkspaceTaskQuery, WorkspaceTaskStatus } from '../../../common/partners/task'
import { requireText } from '../../store/stored-values'
import type { TaskFilter } from './workspace-task-repository'

// What pages and models hand in, made fit for storing and asking.

const UNTITLED = '未命名任务'
const MAX_STEPS = 100
export const DEFAULT_TASK_LIMIT = 20
export const MAX_TASK_LIMIT = 100
export const ACTIVE_TASK_STATUSES: readonly WorkspaceTaskStatus[] = ['todo', 'active', 'paused']
const UNARCHIVED_STATUSES: readonly WorkspaceTaskStatus[] = [...ACTIVE_TASK_STATUSES, 'completed']
const ALL_STATUSES: readonly WorkspaceTaskStatus[] = [...UNARCHIVED_STATUSES, 'archived']

/**
 * Anything but a string becomes the empty string, so callers need to test for emptiness only.
 */
export const compact = (text: unknown): string => (typeof text === 'string' ? text.replace(/\s+/g, ' ').trim() : '')

export const requireCompact = (label: string, text: unknown): string => requireText(label, compact(text))

export function describeNewTask(input: NewWorkspaceTask): { title: string; goal: string; steps: string[] } {
  const title = compact(input.title) || UNTITLED
  const steps = new Map<string, string>()
  for (const item of input.steps ?? []) {
    const step = compact(typeof item === 'string' ? item : item?.title)
    // Steps are compared in lower case but keep their first spelling and place: 'Report', 'report
    // ', '  ', 'Send' gives 'Report', 'Send'.
    if (step && !steps.has(step.toLocaleLowerCase())) steps.set(step.toLocaleLowerCase(), step)
  }
  return { title, goal: compact(input.goal) || title, steps: [...steps.values()].slice(0, MAX_STEPS) }
}

export function toTaskFilter(workspaceId: string, query: WorkspaceTaskQuery): TaskFilter {
  const { scope = 'session', limit: askedLimit } = query
  // Filtering the known statuses by the asked ones, not the reverse, drops unknown values and
  // duplicates.
  const asked = ALL_STATUSES.filter(status => query.statuses?.includes(status))
  const isNumber = typeof askedLimit === 'number' && !Number.isNaN(askedLimit)
  // Examples: 0 gives 1, 7.9 gives 7, 500 gives 100, and NaN or a non-number gives 20.
  const limit = isNumber ? Math.min(MAX_TASK_LIMIT, Math.max(1, Math.floor(askedLimit))) : DEFAULT_TASK_LIMIT
  const askedOr = (usual: readonly WorkspaceTaskStatus[]) => (asked.length > 0 ? asked : usual)
  if (scope === 'session') {
    // Without a session this finds nothing: no task is linked to the empty id.
    return { workspaceId, limit, statuses: askedOr(ALL_STATUSES), sessionId: compact(query.sessionId) }
  }
  // Asked statuses are narrowed, not replaced: asking for 'archived' among the active ones leaves
  // an empty list, which finds nothing.
  const statuses =
    scope === 'workspace_active'
      ? askedOr(ALL_STATUSES).filter(status => ACTIVE_TASK_STATUSES.includes(status))
      : askedOr(UNARCHIVED_STATUSES)
  return { workspaceId, limit, statuses }
}
