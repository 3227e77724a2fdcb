/*
 * Draws a line whose click folds its member steps in or out. Which groups are open is a set of
 * ids, held by the caller when it passes one and by the line itself otherwise, and one toggle
 * serves both. The action stands beside the button and not within it, so a click on it leaves the
 * fold alone.
 */
import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { cn } from '../../../ui'
import { Entering, Fold } from '../fold'
import type { TurnActivity } from '../types'
import { ActivityRow } from './activity-row'
import type { ActivityRowProps } from './row-props'

export interface GroupRowProps extends Pick<ActivityRowProps, 'sessionFolderPath' | 'displayMode'> {
  /** The ids of the open groups. Without them each group remembers for itself. */
  expandedGroups?: ReadonlySet<string>
  /**
   * Receives the whole new set, and is called only where expandedGroups is given too.
   */
  onExpandedGroupsChange?: (groups: ReadonlySet<string>) => void
  onOpenActivityDetails?: (activity: TurnActivity) => void
}

interface GroupLineProps extends GroupRowProps {
  id: string
  members: readonly TurnActivity[]
  /** Stands at the end of the line and takes clicks of its own. */
  action?: ReactNode
  children: ReactNode
}

const NONE: ReadonlySet<string> = new Set()

/** A line that opens to the steps it stands for. */
export function GroupLine({
  id,
  members,
  action,
  children,
  expandedGroups,
  onExpandedGroupsChange,
  onOpenActivityDetails,
  sessionFolderPath,
  displayMode,
}: GroupLineProps) {
  const [ownGroups, setOwnGroups] = useState(NONE)
  // A caller's empty set still wins over the own state, because ?? passes over only null and
  // undefined.
  const groups = expandedGroups ?? ownGroups
  const isOpen = groups.has(id)
  const toggle = () => {
    // A copy, since the set may belong to the caller or be the shared NONE, and React skips a
    // state update that brings the same object.
    const next = new Set(groups)
    // delete tells whether the id was there, so {a, b} becomes {a} for id b, and {a} becomes {a,
    // b}.
    if (!next.delete(id)) next.add(id)
    if (expandedGroups) onExpandedGroupsChange?.(next)
    else setOwnGroups(next)
  }
  // A group without members keeps its fold shut even while its id is in the set.
  return (
    <div>
      <div className="group/row flex h-6 items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={toggle}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-sm text-left hover:text-foreground"
        >
          <ChevronRight
            className={cn('size-3 shrink-0 transition-transform duration-150 ease-out', isOpen && 'rotate-90')}
          />
          {children}
        </button>
        {action}
      </div>
      <Fold isOpen={isOpen && members.length > 0}>
        <div className="ml-1.5 border-l pl-3.5">
          {members.map((member, index) => (
            <Entering key={member.id} delay={index * 0.02} from={4}>
              <ActivityRow
                activity={member}
                onOpenDetails={onOpenActivityDetails}
                sessionFolderPath={sessionFolderPath}
                displayMode={displayMode}
              />
            </Entering>
          ))}
        </div>
      </Fold>
    </div>
  )
}

/** Changes each second, which is nothing to be read aloud. */
export const Seconds = ({ children }: { children: number }) =>
  children > 0 && (
    <span aria-hidden="true" className="shrink-0 tabular-nums">
      {children}s
    </span>
  )
