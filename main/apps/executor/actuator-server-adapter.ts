import { existsSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type { RunningAppInstance } from '../../../common/apps/workspace-apps'
import { errorText } from '../../../common/error-text'
import type { BrowserOutcome } from '../../../common/ipc/channels/system'
import { log } from '../../logging/product-log'
import type { ElectronQueueRuntime } from '../queue/queue-runtime'
import type { RunLogRepository } from '../run-logs/run-log-repository'
import { ActuatorServer } from './actuator-server'
import type { ExecutorProgram } from './executor-process'
import type { ExecutionPayloadBuilder } from './payload-builder'
import { dataDirOfLog, parseReceipt, receiptPath } from './run-receipt'
import { type RunAudience, RunReport } from './run-report'
import { removeRunTempFolder } from './run-temp-folders'
import { appendLogLine } from './startup-log'
import type { PreparedExecutionPayload } from './task-file'
import { WaitingRuns } from './waiting-runs'

const NEVER_BEGUN = '[未运行] 程序退出时，这次运行还在排队。请重新运行'

export interface ActuatorParts extends RunAudience {
  runLogs: RunLogRepository
  payloads: ExecutionPayloadBuilder
  settings: { getSetting(): { data_dir: string } }
  queue: Pick<ElectronQueueRuntime, 'onTaskComplete' | 'setExecutor' | 'watchWaiting' | 'cancel' | 'getAllQueues'>
}

/** How the rest of the program reaches the executor server. */
export class ActuatorServerAdapter {
  private readonly server: ActuatorServer

  constructor(private readonly parts: ActuatorParts) {
    this.server = new ActuatorServer(parts, parts.queue)
  }

  /** Clears up after the last process, then takes the runs that the queue starts. */
  async start(findProgram: () => ExecutorProgram): Promise<void> {
    const { runLogs, payloads, queue, settings } = this.parts
    await this.server.start(findProgram).catch(error => log.error('actuator server error', error))
    try {
      runLogs.settleInterruptedRuns(clearUpInterruptedRun)
      payloads.removeTaskFiles()
    } catch (error) {
      log.error('[ActuatorServer] cannot clear up interrupted runs:', error)
    }
    const waiting = new WaitingRuns(runLogs, item => payloads.logPathOf(item, settings.getSetting().data_dir))
    queue.watchWaiting(waiting.follow)
    queue.setExecutor(item => this.executeTask(item))
  }

  /** Runs that still wait are forgotten, and the user finds them in the run log. */
  close(): void {
    this.server.close()
    const { queue } = this.parts
    for (const item of queue.getAllQueues().flatMap(({ queue }) => queue)) {
      if (queue.cancel(item.wkpCode, item.id)) this.recordFailure(item, NEVER_BEGUN)
    }
  }

  getRunningInstances(): RunningAppInstance[] {
    return this.server.getRunningInstances()
  }

  stopInstance(wkpCode: string): Promise<boolean> {
    return this.server.stopInstance(wkpCode)
  }

  /** The same stop, with an answer for the user. */
  async stopActuator(partner?: { wkpCode?: string }): Promise<BrowserOutcome> {
    if (!partner?.wkpCode) return { status: 'error', message: '缺少 wkpCode 参数' }
    try {
      const isStopped = await this.stopInstance(partner.wkpCode)
      return isStopped ? { status: 'success' } : { status: 'error', message: '执行器进程未能停止' }
    } catch (error) {
      log.error('stopActuator error:', error)
      return { status: 'error', message: '停止执行器失败' }
    }
  }

  /** Nothing here may wait: the queue counts on a launched process or an error. */
  private executeTask(item: RunQueueItem): void {
    this.server.executePreparedPayload(item, this.prepare(item))
  }

  private prepare(item: RunQueueItem): PreparedExecutionPayload {
    const { payloads, settings } = this.parts
    const dataDir = settings.getSetting().data_dir
    try {
      return payloads.build(item, dataDir)
    } catch (error) {
      // The queue just drops the run. Whoever waits for it finds it by this run log.
      this.recordFailure(item, `[启动失败] ${errorText(error)}`)
      throw error
    }
  }

  /** For a run that never gets to an executor. */
  private recordFailure(item: RunQueueItem, reason: string): void {
    const { payloads, settings } = this.parts
    const place = payloads.createLogOfFailure(item, settings.getSetting().data_dir)
    const report = new RunReport(item, place, this.parts)
    report.tellOfStartup(reason, APP_STATUS.FAILED)
    report.close(APP_STATUS.FAILED)
  }
}

/** Gives the outcome if the executor got as far as its receipt. */
function clearUpInterruptedRun(logPath: string): AppStatus | undefined {
  const taskId = /^Task_([\w-]+)\.log/.exec(basename(logPath))?.[1]
  if (!taskId) return undefined
  // A run gets its log file when it starts.
  if (!existsSync(logPath)) appendLogLine(logPath, NEVER_BEGUN)
  void removeRunTempFolder(taskId)
  try {
    const { status } = parseReceipt(readFileSync(receiptPath(dataDirOfLog(logPath), taskId), 'utf8'), taskId)
    return status === 'success' || status === 'completed' ? APP_STATUS.SUCCESS : APP_STATUS.FAILED
  } catch {
    return undefined
  }
}
