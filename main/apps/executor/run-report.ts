import { join } from 'node:path'
import { APP_STATUS, type AppStatus, type RunLogRecord } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type { AppRunNotice } from '../../../common/ipc/channels/pushes'
import { log } from '../../logging/product-log'
import { saveOnceThereIsRoom } from '../../store/full-disk'
import type { RunLogRepository } from '../run-logs/run-log-repository'
import { LiveLogBuffer } from './live-logs'
import { appendLogLine, mergeStartupLog } from './startup-log'
import type { RunLogPlace } from './task-file'

export interface RunAudience {
  runLogs: Pick<RunLogRepository, 'createRunLog' | 'updateRunLog'>
  /** To all pages. */
  push(notice: AppRunNotice): void
}

/** All that the user gets to see of one run: its run log, its log file and the live view. Trouble here ends no run. */
export class RunReport {
  readonly liveLog = new LiveLogBuffer((data, status) =>
    this.send(status, { type: 'log', content: { data, log_file_path: this.path } }),
  )
  private runLog: RunLogRecord | undefined
  private readonly startupLogPath: string
  private status: AppStatus = APP_STATUS.WAITING
  private path: string
  private warnings: string[] = []

  constructor(
    private readonly item: RunQueueItem,
    { runtimeLogDir, runtimeLogPath }: RunLogPlace,
    private readonly audience: RunAudience,
  ) {
    this.startupLogPath = join(runtimeLogDir, `${item.id}.log`)
    this.path = runtimeLogPath
    this.save('创建运行日志失败')
    appendLogLine(this.startupLogPath, `[启动] task_id=${item.id}`)
  }

  /** A line of the program's own while the executor has not reported yet. */
  tellOfStartup(text: string, status: AppStatus = APP_STATUS.WAITING): void {
    appendLogLine(this.startupLogPath, text)
    this.announce(status, { type: 'log', content: { data: text } })
  }

  /** The last line of a log whose executor can't write it any more. */
  tellOfEnd(text: string): void {
    appendLogLine(this.path, text)
  }

  /** The log lines that still wait go first. */
  announce(status: AppStatus, detail?: AppRunNotice['data']['extends']): void {
    this.liveLog.flush()
    this.send(status, detail)
  }

  /** Every log line brings status and path along; only a change is written. */
  record(status: AppStatus, path = this.path): void {
    if (status === this.status && path === this.path) return
    this.status = status
    this.path = path
    this.save('更新运行日志失败')
  }

  /** The executor must have let go of its log by now. */
  close(status: AppStatus, path = this.path, warnings: string[] = []): void {
    this.liveLog.flush()
    this.warnings = warnings
    this.record(status, mergeStartupLog(this.item.id, this.startupLogPath, path))
  }

  /** A write that had to wait takes the state of its own moment. */
  private save(failure: string): void {
    const { runLogs } = this.audience
    const { appName, triggerType, scheduledTaskId } = this.item
    saveOnceThereIsRoom(() => {
      const { status, path, warnings, runLog } = this
      if (runLog) runLogs.updateRunLog(runLog.logId, { status, path, warnings }, runLog.userId)
      else this.runLog = runLogs.createRunLog({ appName, triggerType, scheduledTaskId, status, path })
    }).catch(error => log.error(`[ActuatorServer] ${failure}:`, error))
  }

  /** Each notice names its app and run: those of the partner's next run can overtake it. */
  private send(status: AppStatus, detail?: AppRunNotice['data']['extends']): void {
    const { id: task_id, appCode, appName, wkpCode } = this.item
    const data = { status, appCode, appName, wkpCode, task_id, ...(detail && { extends: detail }) }
    this.audience.push({ event: 'app_status', data })
  }
}
