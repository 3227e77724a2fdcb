/*
 * Shows a cron expression in words and, in a popover, the times it runs next. The words are worked
 * out here by describeCron, while the times are asked for over the bridge in Times, which also
 * covers loading and the lack of an answer.
 */
import { scheduledTask } from '../../../common/ipc/channels/apps'
import { call } from '../../shell/bridge/call'
import { Button, Popover, Spinner } from '../../ui'
import { useAnswer } from '../lists/use-answer'
import { describeCron, formatScheduledTime } from './cron-form'

const NEXT_RUN_PREVIEW_COUNT = 5

/** An expression in words; a click shows when it runs next, counted from that moment. */
export const NextRuns = ({ cronExpr }: { cronExpr: string }) => (
  <Popover
    label="运行时间预览"
    trigger={
      <Button variant="link" className="font-normal">
        {describeCron(cronExpr)}
      </Button>
    }
  >
    <Times key={cronExpr} cronExpr={cronExpr} />
  </Popover>
)

/**
 * The key in NextRuns gives each expression its own instance, so the times of a former one can't
 * stand under a new one.
 */
function Times({ cronExpr }: { cronExpr: string }) {
  const { value, loading } = useAnswer(
    () => call(scheduledTask.previewNextRuns, { cronExpr, count: NEXT_RUN_PREVIEW_COUNT }),
    '暂无可预览时间',
  )
  if (loading) {
    return (
      <p className="flex items-center gap-2 text-muted-foreground">
        <Spinner decorative />
        加载中…
      </p>
    )
  }
  // No answer, a reply without success and an empty list all end in the same line.
  if (!value?.success || value.data.length === 0) return <p className="text-muted-foreground">暂无可预览时间</p>
  return (
    <>
      <p className="mb-1.5 font-medium">将在以下时间点运行</p>
      <ol className="flex flex-col gap-1 tabular-nums">
        {value.data.map(time => (
          <li key={time}>{formatScheduledTime(time)}</li>
        ))}
      </ol>
      <p className="text-muted-foreground">…</p>
    </>
  )
}
