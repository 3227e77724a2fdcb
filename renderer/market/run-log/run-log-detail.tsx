/*
 * Shows the text of one run's log in a dialog. The text is asked for by the record's path, split
 * into blocks by `splitLog`, and drawn in growing portions by `useBlocks`. Loading, failure and
 * text exclude one another in the body.
 */
import { CircleX, FileText } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import type { RunLogRecord } from '../../../common/apps/run-log'
import { runLog } from '../../../common/ipc/channels/apps'
import { call } from '../../shell/bridge/call'
import { Dialog, DialogLoadingBoundary, EmptyState } from '../../ui'
import { useAnswer } from '../lists/use-answer'
import { splitLog } from './run-log-view'

/**
 * The log is read once for each mount. For another record the dialog has to be mounted anew, as
 * the caller does by removing it on close.
 */
export function RunLogDetailDialog({ record, onClose }: { record: RunLogRecord; onClose: () => void }) {
  const answer = useAnswer(() => call(runLog.detail, { type: 'detail', data: { path: record.path } }), '读取日志失败')
  // There are two ways to fail: the call itself rejects, or it answers with an `error` in its
  // value.
  const error = answer.error ?? answer.value?.error
  const content = answer.value?.content || '日志内容为空'
  const blocks = useBlocks(content)
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={false}
      width={800}
      className="max-h-[min(70vh,680px)]"
      bodyClassName="flex flex-col"
      title={
        <span className="wrap-anywhere flex items-center gap-2">
          <FileText className="size-4.5 shrink-0 text-muted-foreground" />
          日志详情 - {record.appName}
        </span>
      }
      description={<span className="sr-only">查看所选应用的完整运行日志</span>}
    >
      <DialogLoadingBoundary loading={answer.loading} label="正在加载运行日志">
        {error ? (
          <div role="alert">
            <EmptyState picture={<CircleX className="text-destructive" />} title={error} />
          </div>
        ) : (
          <pre
            // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to be able to scroll it.
            tabIndex={0}
            className="wrap-anywhere min-h-0 select-text overflow-y-auto whitespace-pre-wrap rounded-lg bg-foreground-3 p-3 font-mono text-xs"
          >
            {blocks.map(({ start, text }) => (
              // Only what is in view is laid out: a log may have megabytes.
              <span
                key={start}
                className={
                  start === 0 ? 'block' : 'block [contain-intrinsic-height:auto_1800px] [content-visibility:auto]'
                }
              >
                {text}
              </span>
            ))}
          </pre>
        )}
      </DialogLoadingBoundary>
    </Dialog>
  )
}

const BLOCKS_PER_FRAME = 40

/** A long log enters the page over several frames, so that none of them is held up. */
function useBlocks(content: string) {
  // Without the memo each added portion would split the whole log again.
  const blocks = useMemo(() => splitLog(content), [content])
  // The count starts at 40 and is enough for the one-block text that stands in while loading. A
  // log of 100 blocks then grows by 40, 80 and 120, and `slice` copes with the surplus.
  const [count, setCount] = useState(BLOCKS_PER_FRAME)
  useEffect(() => {
    if (count >= blocks.length) return
    const frame = requestAnimationFrame(() => setCount(count + BLOCKS_PER_FRAME))
    return () => cancelAnimationFrame(frame)
  }, [count, blocks])
  return blocks.slice(0, count)
}
