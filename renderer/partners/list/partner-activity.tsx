import { AlarmClock } from 'lucide-react'
import { cn, EllipsisText, Skeleton, StatusDot } from '../../ui'
import type { WorkspaceCardExtras } from './card-details'
import { formatNextSchedule } from './card-texts'

/** What the partner is doing, else when it begins by itself. */
export function PartnerActivity({ extras }: { extras: WorkspaceCardExtras | undefined }) {
  const [first, ...others] = extras?.runningPreviews ?? []
  const nextRun = formatNextSchedule(extras?.nextRunIso)
  return (
    <div
      className={cn(
        'mt-3 flex h-7 items-center gap-1.5 whitespace-nowrap text-muted-foreground text-xs',
        first && 'rounded-md bg-brand/6 px-2',
      )}
    >
      {!extras && <Skeleton className="h-3 w-16" />}
      {first && (
        <>
          <StatusDot status="running" className="font-medium text-brand-text">
            {others.length + 1} 进行中
          </StatusDot>
          <EllipsisText>{first.title}</EllipsisText>
          {others.length > 0 && <span>+{others.length}</span>}
        </>
      )}
      {extras && !first && nextRun && (
        <>
          <AlarmClock className="size-3.5" />
          下次定时 {nextRun}
        </>
      )}
      {extras && !first && !nextRun && <StatusDot status="stopped">空闲</StatusDot>}
    </div>
  )
}
