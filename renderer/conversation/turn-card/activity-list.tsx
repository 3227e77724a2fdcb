/*
 * Draws the steps of a turn as a list in a box that can scroll. The activities are first grouped,
 * then each entry goes to the row component for its kind, with the remaining props passed through
 * unchanged. While the turn runs, a hook watches the height of the content and keeps the box at
 * its end unless the reader has scrolled up.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import { type ActivityListItem, getGroupId, groupActivitiesByNarration } from './activities'
import { Entering } from './fold'
import { ActivityGroupRow } from './rows/activity-group-row'
import { ActivityRow } from './rows/activity-row'
import type { GroupRowProps } from './rows/group-line'
import { ToolCollectionGroupRow } from './rows/tool-collection-row'
import { SIZE_CONFIG } from './sizes'
import type { TurnActivity } from './types'

const { activityRowHeight, maxVisibleActivities, staggeredAnimationLimit } = SIZE_CONFIG

interface ActivityListProps extends GroupRowProps {
  activities: readonly TurnActivity[]
  /** More steps may come. */
  isRunning: boolean
  /** The last line. */
  children?: ReactNode
}

/** The steps of a turn. While it runs the newest one stays in view. */
export function ActivityList({ activities, isRunning, children, ...rowProps }: ActivityListProps) {
  const box = useNewestInView(isRunning)
  // Counts single activities, not the grouped rows. Up to the limit there is no maximum height and
  // the box grows with its content.
  const scrolls = activities.length > maxVisibleActivities
  return (
    <div
      ref={box}
      className="ml-1.5 select-none overflow-y-auto border-l pl-3.5 text-muted-foreground text-sm"
      style={{ maxHeight: scrolls ? maxVisibleActivities * activityRowHeight : undefined }}
    >
      <div>
        {groupActivitiesByNarration(activities).map((item, index) => (
          <Entering key={getKey(item)} delay={Math.min(index, staggeredAnimationLimit) * 0.03}>
            <ListItem item={item} {...rowProps} />
          </Entering>
        ))}
        {children}
      </div>
    </div>
  )
}

/**
 * Group ids stay the same while a group grows, so React keeps the row and its state instead of
 * mounting it anew.
 */
const getKey = (item: ActivityListItem) => ('groupType' in item ? getGroupId(item) : item.id)

function ListItem({ item, ...props }: GroupRowProps & { item: ActivityListItem }) {
  if (!('groupType' in item))
    return <ActivityRow activity={item} {...props} onOpenDetails={props.onOpenActivityDetails} />
  return item.groupType === 'parent-task' ? (
    <ActivityGroupRow group={item} {...props} />
  ) : (
    <ToolCollectionGroupRow group={item} {...props} />
  )
}

/** Holds the end of a box while it grows. Only a move upwards lets go of it, since growth moves the end away too. */
function useNewestInView(isActive: boolean) {
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = box.current
    // The inner element is observed because the box stops growing at its maximum height, while its
    // content goes on.
    const content = element?.firstElementChild
    if (!isActive || !element || !content) return
    // Starts held, and a ResizeObserver also reports once when it begins to observe, so the box
    // goes to its end without waiting for growth.
    let isHeld = true
    let lastTop = 0
    const follow = () => {
      if (isHeld) element.scrollTop = element.scrollHeight
    }
    const onScroll = () => {
      const { scrollTop, scrollHeight, clientHeight } = element
      // Less than one row from the end counts as the end: with a height of 500, a view of 300 and
      // a top of 195, 5 pixels are left. Coming back there by hand takes hold again.
      if (scrollHeight - clientHeight - scrollTop < activityRowHeight) isHeld = true
      else if (scrollTop < lastTop) isHeld = false
      // Has to be stored after the comparison, which needs the position of the previous event to
      // tell up from down.
      lastTop = scrollTop
    }
    const observer = new ResizeObserver(follow)
    observer.observe(content)
    element.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', onScroll)
    }
  }, [isActive])
  return box
}
