/*
 * Draws one app in progress: its name, state and origin, with a button for the log and one to stop
 * it. The row holds no state; a stop is sent to `appExecutionStore`, and what comes of it arrives
 * as a new `row`.
 */
import { FileText, Pause } from 'lucide-react'
import { APP_STATUS } from '../../../common/apps/run-log'
import { appExecutionStore } from '../../shell/stores/app-execution-store'
import { EllipsisText, IconButton, StatusDot } from '../../ui'
import { type RunningRow, statusBadge } from './running-rows'
import { SourceTag } from './source-tag'

/**
 * `key` is a field of the row, not React's key: it joins app and partner and is what the log panel
 * is opened with. Stopping takes the two codes apart.
 */
export function RunningAppRow({ row: { key, appCode, name, wkpCode, status, source } }: { row: RunningRow }) {
  const { dot, text } = statusBadge(status)
  // While this holds, the stop button shows as loading and its label says so.
  const stopping = status === APP_STATUS.STOPPING
  return (
    <li className="flex flex-col gap-0.5 py-1.5 pr-2 pl-3">
      <EllipsisText className="font-medium">{name}</EllipsisText>
      <div className="flex h-6 items-center gap-2">
        <StatusDot status={dot} className="text-muted-foreground text-xs">
          {text}
        </StatusDot>
        <SourceTag source={source} />
        <span className="flex-1" />
        <IconButton
          label={`查看 ${name} 的运行日志`}
          tooltip="查看日志"
          icon={<FileText />}
          size="xs"
          onClick={() => appExecutionStore.openLogPanel(key, `${name} - 运行日志`, wkpCode)}
        />
        <IconButton
          label={stopping ? `正在停止 ${name}` : `停止 ${name}`}
          tooltip={stopping ? '正在停止' : '停止运行'}
          icon={<Pause />}
          size="xs"
          loading={stopping}
          // A refused stop puts the row back to what it was; that says it all.
          onClick={() => appExecutionStore.stopApp(appCode, wkpCode).catch(() => {})}
        />
      </div>
    </li>
  )
}
