/*
 * Shows a run's status as a badge, and makes that badge the trigger of a popover when the run has
 * gaps. The look comes from statusLook and the test from hasGaps, so both forms share one badge.
 */
import type { RunLogRecord } from '../../../common/apps/run-log'
import { Badge, Button, Popover } from '../../ui'
import { hasGaps, statusLook } from './run-log-view'

/** How a run stands. Of one with gaps a click tells what it has not done. */
export function RunOutcome({ run }: { run: Pick<RunLogRecord, 'status' | 'warnings'> }) {
  const { tone, text, Mark, turns } = statusLook(run)
  const badge = (
    <Badge tone={tone} icon={<Mark className={turns ? 'animate-spin' : undefined} />}>
      {text}
    </Badge>
  )
  // A run without gaps gets the bare badge, with no button to press or focus.
  if (!hasGaps(run)) return badge
  return (
    <Popover
      label="没有做到的事"
      width={360}
      className="max-h-80 overflow-y-auto"
      trigger={
        <Button variant="link" aria-label={`${text}，查看没有做到的事`}>
          {badge}
        </Button>
      }
    >
      <ul className="wrap-anywhere flex list-disc flex-col gap-1 pl-4">
        {run.warnings.map(warning => (
          <li key={warning}>{warning}</li>
        ))}
      </ul>
    </Popover>
  )
}
