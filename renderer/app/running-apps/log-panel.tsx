import { ChevronDown, ScrollText } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import { showTime } from '../../shell/show-time'
import { type AppLogItem, appExecutionStore } from '../../shell/stores/app-execution-store'
import { usePageState } from '../../shell/stores/page-store'
import { Button, Dialog } from '../../ui'

const MAX_VISIBLE_LOG_COUNT = 200
const LOG_BOTTOM_THRESHOLD = 48

const STATUS_TEXTS: Partial<Record<AppStatus, string>> = {
  [APP_STATUS.WAITING]: '执行中...',
  [APP_STATUS.RUNNING]: '执行中...',
  [APP_STATUS.STOPPING]: '停止中...',
  [APP_STATUS.SUCCESS]: '已完成',
  [APP_STATUS.FAILED]: '执行失败',
}

const NO_LOGS: AppLogItem[] = []
const close = () => appExecutionStore.closeLogPanel()

/** The log of one run as it arrives. Only its button closes it, so nobody loses it by a stray click. */
export function LogPanel() {
  const open = usePageState(appExecutionStore, state => state.logPanelOpen)
  const title = usePageState(appExecutionStore, state => state.logPanelTitle)
  const run = usePageState(appExecutionStore, ({ executionStates, logPanelAppCode = '' }) =>
    executionStates.get(logPanelAppCode),
  )
  return (
    <Dialog
      open={open}
      onOpenChange={close}
      width={800}
      closeButton={false}
      dismissible={false}
      title={
        <span className="flex items-baseline gap-2.5">
          <span className="truncate">{title}</span>
          <span className="shrink-0 font-normal text-muted-foreground text-sm">{run && STATUS_TEXTS[run.status]}</span>
        </span>
      }
      actions={
        <Button size="sm" icon={<ChevronDown />} onClick={close}>
          收起
        </Button>
      }
    >
      <LogLines logs={run?.logs ?? NO_LOGS} />
    </Dialog>
  )
}

const keys = new WeakMap<AppLogItem, number>()
let lastKey = 0

/** A line keeps its place on the screen while older ones go, so somebody can read on. */
function keyOf(item: AppLogItem) {
  const key = keys.get(item) ?? ++lastKey
  keys.set(item, key)
  return key
}

/** Stays at the last line until somebody scrolls up, and again when he comes back down. */
function LogLines({ logs }: { logs: AppLogItem[] }) {
  const area = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const shown = logs.slice(-MAX_VISIBLE_LOG_COUNT)

  // biome-ignore lint/correctness/useExhaustiveDependencies: new lines are what moves the end.
  useLayoutEffect(() => {
    const toEnd = () => {
      if (follows.current) area.current?.scrollTo(0, area.current.scrollHeight)
    }
    toEnd()
    // The dialog may still be growing.
    const frame = requestAnimationFrame(toEnd)
    return () => cancelAnimationFrame(frame)
  }, [logs])

  return (
    <div
      ref={area}
      role="log"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls has to scroll by keyboard too.
      tabIndex={0}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        follows.current = scrollHeight - (scrollTop + clientHeight) <= LOG_BOTTOM_THRESHOLD
      }}
      className="h-[60vh] overflow-y-auto rounded-lg bg-foreground p-3 font-mono text-background/90 text-xs leading-5"
    >
      {shown.length === 0 && (
        <div className="flex h-full flex-col items-center justify-center gap-2 font-sans text-background/50">
          <ScrollText className="size-7" />
          暂无日志
        </div>
      )}
      {logs.length > shown.length && (
        <p className="mb-2 font-sans text-background/50">
          仅展示最近 {shown.length} 条实时日志，较早内容请查看运行日志文件
        </p>
      )}
      {shown.map(item => (
        <div key={keyOf(item)} className="flex gap-3">
          <time className="shrink-0 select-none text-background/40">{showTime(item.timestamp, 'HH:mm:ss')}</time>
          <span className="wrap-anywhere min-w-0 whitespace-pre-wrap">{item.content}</span>
        </div>
      ))}
    </div>
  )
}
