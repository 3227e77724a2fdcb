/*
 * Derives what a turn card shows from the list of the turn's activities: its phase, whether it is
 * worth showing, its groups of steps and its one-line preview. Everything is computed from the
 * arguments, and the given activities are not changed. The preview text alone depends on the
 * current language. In most of these functions the order of the checks is the rule itself, since
 * several conditions can hold at once.
 */
import { t } from '../../shell/i18n'
import { getToolDisplayName } from './tool-display'
import type { TurnActivity, TurnResponse } from './types'

/** Tool calls with nothing else between them. */
export interface ToolCollectionGroup {
  groupType: 'tool-collection'
  items: TurnActivity[]
}

/** A subagent's call and what was done in it. */
export interface ParentTaskGroup {
  groupType: 'parent-task'
  /** The call. */
  parent: TurnActivity
  children: TurnActivity[]
  taskOutputData?: { durationMs?: number; inputTokens?: number; outputTokens?: number }
}

/**
 * A groupType field is what tells a group from a bare activity, and callers test for it with "in".
 * TurnActivity must therefore not get a field of that name.
 */
export type ActivityListItem = TurnActivity | ToolCollectionGroup | ParentTaskGroup

export type TurnPhase = 'pending' | 'awaiting' | 'tool_active' | 'streaming' | 'complete'

interface TurnState {
  activities: readonly TurnActivity[]
  response?: Pick<TurnResponse, 'isStreaming'>
  isComplete: boolean
}

/**
 * The first match wins, so a complete turn stays complete even if a tool is still marked as
 * running. 'awaiting' means that there are steps but no running tool, as between two calls.
 */
export function deriveTurnPhase({ activities, response, isComplete }: TurnState): TurnPhase {
  if (isComplete) return 'complete'
  if (response?.isStreaming) return 'streaming'
  if (activities.some(({ type, status }) => type === 'tool' && status === 'running')) return 'tool_active'
  return activities.length > 0 ? 'awaiting' : 'pending'
}

/** A turn that ended with nothing but thoughts and failed calls has nothing to tell. */
export function shouldHideNoMeaningfulWorkTurn(turn: TurnState & { isStreaming: boolean }): boolean {
  if (turn.isStreaming || !turn.isComplete || turn.response) return false
  // A turn without any activities is not hidden here. The length check is needed because some() is
  // false for an empty list, which would otherwise hide it.
  return turn.activities.length > 0 && !turn.activities.some(hasWeight)
}

/**
 * A call counts unless it failed, so a running one counts too. Narration needs more than white
 * space, and a type not named here, such as 'thinking', has no weight.
 */
function hasWeight({ type, status, content }: TurnActivity): boolean {
  if (type === 'tool') return status !== 'error'
  if (type === 'status') return status === 'completed'
  return type === 'plan' || (type === 'intermediate' && Boolean(content?.trim()))
}

/** What the agent says or thinks parts its tool calls into collections. */
export function groupActivitiesByNarration(activities: readonly TurnActivity[]): ActivityListItem[] {
  const items: ActivityListItem[] = []
  for (const activity of activities) {
    // Only the last entry can take another call, so order is kept and calls on both sides of a
    // thought stay apart: tool, tool, thinking, tool gives a collection of 2, the thought and a
    // collection of 1.
    const last = items.at(-1)
    if (activity.type !== 'tool') items.push(activity)
    else if (last && 'groupType' in last && last.groupType === 'tool-collection') last.items.push(activity)
    else items.push({ groupType: 'tool-collection', items: [activity] })
  }
  return items
}

/**
 * A collection is named after its first call, so its id stays the same while more calls are added
 * at its end.
 */
export const getGroupId = (group: ToolCollectionGroup | ParentTaskGroup): string =>
  group.groupType === 'parent-task' ? group.parent.id : `collection-${group.items[0]?.id ?? 'empty'}`

/** The one line that stands for all steps of a turn. */
export function getPreviewText(
  activities: readonly TurnActivity[],
  intent: string | undefined,
  isStreaming: boolean,
  hasResponse: boolean,
  isComplete: boolean,
  isInterrupted: boolean,
): string {
  // From here on the first text found is returned. A given intent beats even an interruption, and
  // an interruption beats whatever the activities say.
  if (intent) return intent
  if (isInterrupted) return t('turnCard.interrupted')
  const stated = activities.find(activity => activity.intent)?.intent
  if (stated) return stated
  if (isStreaming && hasResponse) return t('turnCard.responding')

  const runningTask = getTaskDescription(activities.find(isRunningTask))
  if (runningTask) return runningTask
  if (isStreaming && !isComplete) {
    // Takes the newest narration and returns it as it is, Markdown included: 'I **read** it' keeps
    // its asterisks.
    const said = activities.findLast(({ type, content }) => type === 'intermediate' && content)?.content
    if (said) return said
  }
  // flatMap drops the empty arrays, which leaves the names of running tools and skips steps that
  // have no tool name.
  const running = activities.flatMap(({ toolName, status }) => (status === 'running' && toolName) || [])
  if (running.length > 0) return `${running.slice(0, 3).map(getToolDisplayName).join(', ')}...`

  const failures = activities.filter(({ status }) => status === 'error').length
  // Is appended without a space, so the translated text has to bring its own separator, as in ' ·
  // 1 个错误'.
  const suffix = failures > 0 ? t('turnCard.errorCount', { count: failures }) : ''
  const task = getTaskDescription(activities.find(({ toolName }) => toolName === 'Task'))
  if (task) return task + suffix
  // A turn that has stopped streaming counts as done when it has steps, even if it was never
  // marked complete.
  if (isComplete || (!isStreaming && activities.length > 0)) return t('turnCard.stepsCompleted') + suffix
  return t('turnCard.starting')
}

const isRunningTask = ({ toolName, status }: TurnActivity): boolean => toolName === 'Task' && status === 'running'

/**
 * Tool input can hold anything, so only a string is accepted. An empty one is returned but counts
 * as missing for the callers, which test for truth.
 */
function getTaskDescription(task: TurnActivity | undefined): string | undefined {
  const description = task?.toolInput?.description
  return typeof description === 'string' ? description : undefined
}
