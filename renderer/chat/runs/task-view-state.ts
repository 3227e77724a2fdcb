import { isRecord } from '../../../common/is-record'
import { isTerminalTaskStatus } from '../../conversation/model/task-status'

// Which conversations the user has seen since they ended. The page keeps this by itself, for each partner.

const TASK_VIEW_STORAGE_PREFIX = 'ai-workbench:task-viewed:'
const BADGE_CAP = 9

export interface TaskViewState {
  /** Whatever was last changed up to this time counts as seen. ISO-8601, like the times below. */
  watermark: string
  /** When the user last had each conversation open. */
  viewed: Readonly<Record<string, string>>
}

export const taskViewStorageKey = (wkpCode: string) => TASK_VIEW_STORAGE_PREFIX + wkpCode

export const createStateWithWatermark = (watermark: string): TaskViewState => ({ watermark, viewed: {} })

export function parseTaskViewState(stored: string | null): TaskViewState | undefined {
  let value: unknown
  try {
    value = JSON.parse(stored ?? '')
  } catch {
    return undefined
  }
  if (!isRecord(value) || typeof value.watermark !== 'string') return undefined
  const viewed = isRecord(value.viewed) ? Object.entries(value.viewed) : []
  const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string'
  return { watermark: value.watermark, viewed: Object.fromEntries(viewed.filter(isText)) }
}

/** At the first visit everything that there is counts as seen. */
export function ensureTaskViewState(wkpCode: string, now: string): TaskViewState {
  const fresh = createStateWithWatermark(now)
  if (!wkpCode) return fresh
  try {
    const stored = parseTaskViewState(localStorage.getItem(taskViewStorageKey(wkpCode)))
    if (!stored) writeTaskViewState(wkpCode, fresh)
    return stored ?? fresh
  } catch {
    return fresh
  }
}

export function writeTaskViewState(wkpCode: string, state: TaskViewState) {
  if (!wkpCode) return
  try {
    localStorage.setItem(taskViewStorageKey(wkpCode), JSON.stringify(state))
  } catch {
    // The marks then last as long as the page.
  }
}

export const markTaskViewed = (state: TaskViewState, taskId: string, now: string): TaskViewState =>
  taskId ? { ...state, viewed: { ...state.viewed, [taskId]: now } } : state

export const toTime = (value: string | undefined): number => (value ? Date.parse(value) : Number.NaN)

export function isTaskUnread(
  { watermark, viewed }: TaskViewState,
  { id, updatedAt }: { id: string; updatedAt?: string },
) {
  const updated = toTime(updatedAt)
  if (Number.isNaN(updated) || updated <= toTime(watermark)) return false
  const seen = toTime(viewed[id])
  return Number.isNaN(seen) || seen < updated
}

export const needsAttention = ({ status, unread }: { status: string; unread: boolean }): boolean =>
  unread && isTerminalTaskStatus(status)

export function formatAttentionBadge(count: number): string | undefined {
  if (count <= 0) return undefined
  return count > BADGE_CAP ? `${BADGE_CAP}+` : String(count)
}
