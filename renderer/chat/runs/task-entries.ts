/*
 * Turns task records into the rows of a conversation list and sorts those rows into groups by age.
 * buildTaskEntries makes one entry per task: title and tags come from its text, the group and time
 * label from updatedAt, the unread flag from the view marks. groupTaskEntries then filters and
 * orders such entries for display. Group and label are fixed when an entry is built, so they age
 * until the entries are built again.
 */
import { sanitizeUserVisibleMessageContent } from '../../conversation/model/user-text'
import type { AITask } from '../../shell/bridge/task-records'
import {
  type CapabilityTag,
  type ConversationStatusMeta,
  formatRelativeTime,
  getConversationStatusMeta,
  getTaskSourceMeta,
  type SkillNames,
  splitLeadingCapabilityTags,
} from '../page/model/conversation-labels'
import { isTaskUnread, needsAttention, type TaskViewState } from './task-view-state'

const DAY = 86_400_000

export const GROUP_ORDER = ['今天', '昨天', '最近 7 天', '更早'] as const
export type TaskGroup = (typeof GROUP_ORDER)[number]

/** One conversation in the partner's list. */
export interface TaskListEntry {
  id: string
  /** Without the tags at its beginning; may be empty. */
  title: string
  tags: CapabilityTag[]
  timeLabel: string
  timestamp: number
  group: TaskGroup
  status: ConversationStatusMeta
  source?: { label: string }
  /** It has ended, and the user has not seen how. */
  unread: boolean
}

type ListedTask = Pick<AITask, 'id' | 'summary' | 'prompt' | 'status' | 'updatedAt' | 'source' | 'labels'>

/** Spans of 24 hours back from now, not calendar days. */
export function getTaskGroup(time: string, now = Date.now()): TaskGroup {
  // Rounded down: 30 hours give 1, so 昨天. An unreadable time gives NaN, which fails each
  // comparison and ends in 更早.
  const days = Math.floor((now - Date.parse(time)) / DAY)
  if (days === 0) return '今天'
  if (days === 1) return '昨天'
  return days <= 7 ? '最近 7 天' : '更早'
}

/**
 * An empty summary falls back to the prompt. The text is sanitized before the tags are split off
 * its beginning.
 */
export const splitTaskTitle = (task: Pick<AITask, 'summary' | 'prompt'>, skillNames: SkillNames) =>
  splitLeadingCapabilityTags(sanitizeUserVisibleMessageContent(task.summary || task.prompt || ''), skillNames)

export const isUnseenResult = (task: ListedTask, marks: TaskViewState): boolean =>
  needsAttention({ status: task.status, unread: isTaskUnread(marks, task) })

export const buildTaskEntries = (
  tasks: readonly ListedTask[],
  marks: TaskViewState,
  skillNames: SkillNames,
): TaskListEntry[] =>
  tasks.map(task => {
    const [tags, title] = splitTaskTitle(task, skillNames)
    return {
      id: task.id,
      title,
      tags,
      timeLabel: formatRelativeTime(task.updatedAt),
      timestamp: Date.parse(task.updatedAt),
      group: getTaskGroup(task.updatedAt),
      status: getConversationStatusMeta(task.status),
      source: getTaskSourceMeta(task),
      unread: isUnseenResult(task, marks),
    }
  })

export interface TaskListGroup {
  name: TaskGroup
  entries: TaskListEntry[]
}

/** The groups that have anything to show, each with its newest entry first. */
export function groupTaskEntries(entries: readonly TaskListEntry[], attentionOnly: boolean): TaskListGroup[] {
  // filter returns a new array, so the sort that follows leaves the caller's entries in their
  // order. A difference of NaN, from an unreadable time, counts as a tie.
  const visible = entries
    .filter(({ unread }) => unread || !attentionOnly)
    .sort((a, b) => b.timestamp - a.timestamp || 0)
  // Filtering keeps the order, so each group inherits the sort made above.
  return GROUP_ORDER.map(name => ({ name, entries: visible.filter(({ group }) => group === name) })).filter(
    group => group.entries.length > 0,
  )
}
