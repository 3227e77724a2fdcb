/*
 * Sums up tool calls in one GroupLine: icon, verb and seconds follow from the statuses of the
 * items, and the items themselves are the members that unfold.
 */
import type { ToolCollectionGroup } from '../activities'
import { getGroupId } from '../activities'
import { useRunningSeconds } from '../use-running-seconds'
import { ActivityStatusIcon } from './activity-status-icon'
import { GroupLine, type GroupRowProps, Seconds } from './group-line'

/** Tool calls in a row, counted in one line. */
export function ToolCollectionGroupRow({ group, ...props }: GroupRowProps & { group: ToolCollectionGroup }) {
  const { items } = group
  // The first running item gives the seconds their start. Running outranks failure in the icon,
  // but the failures are counted in the text either way.
  const running = items.find(({ status }) => status === 'running')
  const failures = items.filter(({ status }) => status === 'error').length
  const seconds = useRunningSeconds(running !== undefined, running?.timestamp ?? 0)
  return (
    <GroupLine {...props} id={getGroupId(group)} members={items}>
      <ActivityStatusIcon status={running ? 'running' : failures > 0 ? 'error' : 'completed'} />
      <span className="truncate">
        {running ? '执行' : '已执行'} {items.length} 项操作
        {failures > 0 && <span className="ml-1.5">({failures} 失败)</span>}
      </span>
      {running && <Seconds>{seconds}</Seconds>}
    </GroupLine>
  )
}
