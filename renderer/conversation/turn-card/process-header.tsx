import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Badge, cn } from '../../ui'
import { ProcessLabel, type ProcessLabelProps } from './process-label'
import { ActivitySpinner } from './rows/activity-status-icon'

interface ProcessHeaderProps extends ProcessLabelProps {
  /** How many steps the turn has. */
  count: number
  isExpanded: boolean
  /** Whether the agent is busy with something that shows nowhere else. */
  isWorking: boolean
  onToggle: () => void
  /** Stands at the end of the line. */
  menu?: ReactNode
}

/** Stands for all steps of a turn and opens them. The sign of work gives way to the chevron under the pointer. */
export const ProcessHeader = ({ words, seconds, count, isExpanded, isWorking, onToggle, menu }: ProcessHeaderProps) => {
  const showsSpinner = isWorking && !isExpanded
  return (
    <div className="group/header flex h-7 select-none items-center gap-1 text-muted-foreground text-sm">
      <button
        type="button"
        aria-expanded={isExpanded}
        onClick={onToggle}
        className="-ml-1.5 flex h-full min-w-0 flex-1 items-center gap-2 rounded-md px-1.5 text-left transition-colors hover:bg-hover hover:text-foreground"
      >
        <span className="relative inline-flex size-3.5 shrink-0 items-center justify-center">
          {showsSpinner && (
            <ActivitySpinner className="text-accent group-focus-within/header:opacity-0 group-hover/header:opacity-0" />
          )}
          <ChevronRight
            className={cn(
              'absolute size-3.5 transition-transform duration-150 ease-out',
              isExpanded && 'rotate-90',
              showsSpinner && 'opacity-0 group-focus-within/header:opacity-100 group-hover/header:opacity-100',
            )}
          />
        </span>
        <Badge className="h-4 min-w-5 justify-center px-1 tabular-nums">{count}</Badge>
        <ProcessLabel words={words} seconds={seconds} />
      </button>
      {menu}
    </div>
  )
}

/** Stands where the header will be, as long as there are no steps to open. */
export const WaitingRow = (label: ProcessLabelProps) => (
  <div role="status" className="flex h-7 select-none items-center gap-2 text-muted-foreground text-sm">
    <span className="inline-flex size-3.5 shrink-0 items-center justify-center">
      <ActivitySpinner className="text-accent" />
    </span>
    <ProcessLabel {...label} />
  </div>
)
