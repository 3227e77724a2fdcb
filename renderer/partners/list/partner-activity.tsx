/*
 * Draws the activity row of a partner card in one of three states: a placeholder, the work that
 * runs, or the next scheduled run. Missing details win over everything else, so an app run that is
 * already known tints the row, yet its title waits until the details are there.
 */
import { AlarmClock } from 'lucide-react'
import { cn, EllipsisText, Skeleton, StatusDot } from '../../ui'
import type { WorkspaceCardExtras } from './card-details'
import { formatNextSchedule, type RunningTaskPreview } from './card-texts'

interface PartnerActivityProps {
  extras: WorkspaceCardExtras | undefined
  /** Its conversations that work, and its app that runs. */
  running?: readonly RunningTaskPreview[]
}

/** What the partner is doing, else when it begins by itself. */
export function PartnerActivity({ extras, running = [] }: PartnerActivityProps) {
  const isBusy = running.length > 0
  return (
    <div
      className={cn(
        'mt-3 flex h-7 items-center gap-1.5 whitespace-nowrap text-muted-foreground text-xs',
        isBusy && 'rounded-md bg-brand/6 px-2',
      )}
    >
      {!extras ? (
        <Skeleton className="h-3 w-16" />
      ) : isBusy ? (
        <RunningTasks previews={running} />
      ) : (
        <NextRun time={formatNextSchedule(extras.nextRunIso)} />
      )}
    </div>
  )
}

/**
 * Needs at least one preview, which `isBusy` ensures. Three previews give "3 进行中", the first title
 * and "+2".
 */
const RunningTasks = ({ previews }: { previews: readonly RunningTaskPreview[] }) => (
  <>
    <StatusDot status="running" className="font-medium text-brand-text">
      {previews.length} 进行中
    </StatusDot>
    <EllipsisText>{previews[0]?.title}</EllipsisText>
    {previews.length > 1 && <span>+{previews.length - 1}</span>}
  </>
)

/**
 * Without a time the partner counts as idle.
 */
const NextRun = ({ time }: { time: string | undefined }) =>
  time ? (
    <>
      <AlarmClock className="size-3.5" />
      下次定时 {time}
    </>
  ) : (
    <StatusDot status="stopped">空闲</StatusDot>
  )
