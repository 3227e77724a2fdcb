/*
 * Derives the short texts on a partner card from raw records: titles of running conversations and
 * the time of the next run.
 */
import { isSameDay } from 'date-fns'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import type { AITask } from '../../shell/bridge/task-records'
import { showTime } from '../../shell/show-time'

const MAX_PREVIEWS = 2
const MAX_TITLE = 24

export interface RunningTaskPreview {
  /** The id of the conversation or the app run. */
  id: string
  title: string
}

/**
 * Filters before it cuts, so finished tasks use up no place. The order of the input decides which
 * are named.
 */
export const getRunningTaskPreviews = (
  tasks: readonly Pick<AITask, 'id' | 'status' | 'summary'>[],
  max = MAX_PREVIEWS,
): RunningTaskPreview[] =>
  tasks
    .filter(({ status }) => status === 'running')
    .slice(0, max)
    .map(task => ({ id: task.id, title: formatRunningTaskTitle(task) }))

export function formatRunningTaskTitle({ summary }: Pick<AITask, 'summary'>): string {
  // Spreading splits by code point, so the cut cannot tear a surrogate pair such as an emoji in
  // half.
  const letters = [...summary.replace(/\s+/g, ' ').trim()]
  if (letters.length === 0) return '进行中任务'
  return letters.length > MAX_TITLE ? `${letters.slice(0, MAX_TITLE).join('')}…` : letters.join('')
}

/** The earliest run that is still to come, as an ISO-8601 text. */
export function getNextScheduledRunAt(
  schedules: readonly Pick<ScheduledTask, 'enabled' | 'nextRunTime'>[],
  now = Date.now(),
): string | undefined {
  // A missing or unreadable time parses to NaN, which fails the comparison with now and so never
  // reaches Math.min.
  const times = schedules
    .filter(({ enabled }) => enabled)
    .map(({ nextRunTime }) => Date.parse(nextRunTime ?? ''))
    .filter(time => time >= now)
  // Without the length check, Math.min would give Infinity and toISOString would throw.
  return times.length > 0 ? new Date(Math.min(...times)).toISOString() : undefined
}

/** The time alone for a run of today. */
export const formatNextSchedule = (iso = '', now = new Date()): string | undefined =>
  showTime(iso, isSameDay(iso, now) ? 'HH:mm' : 'M月d日 HH:mm') || undefined
