/*
 * Draws the floating panel of running and waiting apps, and the log dialog with it. The state of
 * `appExecutionStore` is turned into two lists of rows on each render; nothing is kept here but
 * where the panel was dragged to. Stopping, cancelling and opening a log start from the rows, and
 * the lists change when the store does.
 */
import { ListOrdered, X, Zap } from 'lucide-react'
import { useRef } from 'react'
import { runQueue } from '../../../common/ipc/channels/apps'
import { call } from '../../shell/bridge/call'
import { appExecutionStore } from '../../shell/stores/app-execution-store'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, EllipsisText, IconButton, StatusDot } from '../../ui'
import { LogPanel } from './log-panel'
import { RunningAppRow } from './running-app-row'
import { type RunningRow, runningRows, type WaitingRow, waitingRows } from './running-rows'
import { SourceTag } from './source-tag'
import { useCornerRoom } from './use-corner-room'
import { BAR_WIDTH, useDragPosition } from './use-drag-position'

/** Above whatever must not be covered there. */
const CORNER = { right: 20, bottom: 'anchor(--composer top, 20px)' }

/** What runs and what waits, over all partners. There only while there is something to show. */
export function GlobalRunningBar() {
  // The whole state, since the lists draw on several of its maps.
  const state = usePageState(appExecutionStore)
  const panel = useRef<HTMLElement>(null)
  // Kept here, so the panel comes back where the user left it.
  const { position, onPointerDown } = useDragPosition(panel)
  const running = runningRows(state)
  const waiting = waitingRows(state)
  const isShown = running.length + waiting.length > 0
  // Comes before the early return, since hooks must run in the same order on each render.
  // `isShown` is part of the condition because the ref is filled only while the panel is drawn:
  // when it turns true, the effect runs again and finds the element. A dragged panel no longer
  // claims room in the corner.
  useCornerRoom(panel, isShown && !position)
  if (!isShown) return null
  // `position` replaces `CORNER` as a whole, so `left` and `top` never meet `right` and `bottom`
  // in one style.
  return (
    <>
      <section
        ref={panel}
        aria-label="运行中的应用"
        style={{ width: BAR_WIDTH, ...(position ?? CORNER) }}
        className="window-no-drag fixed z-(--z-panel) overflow-hidden rounded-lg border bg-background shadow-layer"
      >
        <header
          onPointerDown={onPointerDown}
          className="flex h-9 cursor-grab select-none items-center gap-1.5 border-b px-3 active:cursor-grabbing"
        >
          <Zap className="size-4 fill-brand/15 text-brand" />
          <span className="font-medium">运行中</span>
          <Badge tone="brand" className="justify-center rounded-full tabular-nums">
            {running.length}
          </Badge>
          {waiting.length > 0 && (
            <span className="ml-auto flex items-center gap-1 text-muted-foreground text-xs tabular-nums">
              <ListOrdered className="size-3.5" />
              {waiting.length} 等待
            </span>
          )}
        </header>
        <RunLists running={running} waiting={waiting} />
      </section>
      <LogPanel />
    </>
  )
}

/**
 * The line between the lists is drawn only when both have rows.
 */
const RunLists = ({ running, waiting }: { running: RunningRow[]; waiting: WaitingRow[] }) => (
  <div className="max-h-60 overflow-y-auto py-1">
    <ul>
      {running.map(row => (
        <RunningAppRow key={row.key} row={row} />
      ))}
    </ul>
    {waiting.length > 0 && (
      <>
        {running.length > 0 && <hr className="mx-3 my-1" />}
        <h3 className="flex h-7 items-center gap-1.5 px-3 text-muted-foreground text-xs">
          <ListOrdered className="size-3.5" />
          等待队列
        </h3>
        <ul>
          {waiting.map(row => (
            <WaitingAppRow key={row.item.id} {...row} />
          ))}
        </ul>
      </>
    )}
  </div>
)

/**
 * `place` counts within one partner, so two rows can both say #1 when two partners have queues. A
 * cancel that fails is only logged, and the row stays.
 */
function WaitingAppRow({ item: { id, wkpCode, appName, triggerType }, place }: WaitingRow) {
  // The row goes when the partner's new queue arrives; a run that has begun meanwhile is not cancelled.
  const cancel = () =>
    call(runQueue.cancel, { wkpCode, itemId: id }).catch(error => console.error('Cancel run error:', error))
  return (
    <li className="flex h-8 items-center gap-2 pr-2 pl-3">
      <StatusDot status="waiting" dotOnly>
        等待中
      </StatusDot>
      <EllipsisText className="flex-1">{appName}</EllipsisText>
      <SourceTag source={triggerType} />
      <span className="text-muted-foreground text-xs tabular-nums">#{place}</span>
      <IconButton label={`取消 ${appName} 排队`} tooltip="取消排队" icon={<X />} size="xs" onClick={cancel} />
    </li>
  )
}
