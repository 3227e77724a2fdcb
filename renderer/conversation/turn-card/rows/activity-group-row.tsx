/*
 * Draws the line of a parent task and gives its child steps to GroupLine, which folds them. The
 * parent's status decides what else the line shows: seconds while it runs, its cost and a details
 * button once it has completed or failed. A pending or backgrounded task gets none of these.
 */
import { Badge } from '../../../ui'
import type { ParentTaskGroup } from '../activities'
import { getGroupId } from '../activities'
import { formatDuration, formatTokens } from '../figures'
import { useRunningSeconds } from '../use-running-seconds'
import { ActivityStatusIcon } from './activity-status-icon'
import { GroupLine, type GroupRowProps, Seconds } from './group-line'
import { OpenDetailsButton } from './open-details'

/** A subagent's task, with what it cost. */
export function ActivityGroupRow({ group, ...props }: GroupRowProps & { group: ParentTaskGroup }) {
  const { parent, children, taskOutputData } = group
  const { onOpenActivityDetails } = props
  const isRunning = parent.status === 'running'
  const isFinished = parent.status === 'completed' || parent.status === 'error'
  const seconds = useRunningSeconds(isRunning, parent.timestamp)
  const getText = (field: string) => {
    const value = parent.toolInput?.[field]
    // A missing field, a value that is not a string and an empty string all end as "Task".
    return (typeof value === 'string' && value) || 'Task'
  }
  return (
    <GroupLine
      {...props}
      id={getGroupId(group)}
      members={children}
      action={isFinished && onOpenActivityDetails && <OpenDetailsButton onOpen={() => onOpenActivityDetails(parent)} />}
    >
      <ActivityStatusIcon status={parent.status} toolName={parent.toolName} />
      <Badge className="h-4 px-1">{getText('subagent_type')}</Badge>
      <span className="truncate">{getText('description')}</span>
      {isRunning && <Seconds>{seconds}</Seconds>}
      {isFinished && taskOutputData && <span className="shrink-0 tabular-nums">{describeCost(taskOutputData)}</span>}
    </GroupLine>
  )
}

/**
 * Leaves out each part that is unknown, so without any figures the result is an empty string. One
 * missing count is taken as 0: 1200 input tokens alone are formatted as a sum of 1200.
 */
function describeCost({ durationMs, inputTokens, outputTokens }: NonNullable<ParentTaskGroup['taskOutputData']>) {
  const hasTokens = inputTokens !== undefined || outputTokens !== undefined
  return [
    durationMs !== undefined && formatDuration(durationMs),
    hasTokens && `${formatTokens((inputTokens ?? 0) + (outputTokens ?? 0))} tokens`,
  ]
    .filter(Boolean)
    .join(' · ')
}
