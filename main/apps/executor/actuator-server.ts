import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import type { WebSocket } from 'ws'
import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type { RunningAppInstance } from '../../../common/apps/workspace-apps'
import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import { endChrome, findChrome, isUsedByPerson } from '../../../platform/chrome/running-chrome'
import { log } from '../../logging/product-log'
import { textOrNull } from '../../store/stored-values'
import { ExecutorProcess, type ExecutorProgram } from './executor-process'
import { listenForExecutors, type ReportedStatus, sendToExecutor } from './executor-socket'
import { normalizeLiveLogLines } from './live-logs'
import { type RunAudience, RunReport } from './run-report'
import type { ExecutionStopPolicy } from './stop-policy'
import type { PreparedExecutionPayload } from './task-file'

const { WAITING, RUNNING, SUCCESS, FAILED, CANCELLED, STOPPING } = APP_STATUS
const STARTUP_WARN_TIMEOUT_MS = 12_000
const CLOSING_TABS_MS = 3_000

interface Run {
  readonly item: RunQueueItem
  readonly payload: PreparedExecutionPayload
  readonly report: RunReport
  process?: ExecutorProcess
  /** None as long as the run is starting: its first status brings it. */
  connection?: WebSocket
  slowStartWarning?: NodeJS.Timeout
  /** While a stop or the clearing up after a lost executor is under way, nothing else may end the run: not a status, a lost connection or an exit. */
  stopping?: Promise<boolean>
}

/**
 * The program's end of every app run. A run ends exactly once, by the first of: its final status, the loss of its
 * connection, a failed start, a stop.
 */
export class ActuatorServer {
  private readonly runs = new Map<string, Run>()
  /** A connection outlives its run by a moment. */
  private readonly connections = new Map<WebSocket, Run>()
  private listening: { port: number; close(): void; findProgram(): ExecutorProgram } | undefined

  constructor(
    private readonly audience: RunAudience,
    private readonly queue: { onTaskComplete(wkpCode: string): void },
  ) {}

  async start(findProgram: () => ExecutorProgram): Promise<void> {
    const socket = await listenForExecutors({
      onStatus: (connection, status) => this.takeStatus(connection, status),
      onClose: connection => this.takeClose(connection),
    })
    this.listening = { ...socket, findProgram }
  }

  /** Takes no more runs. Executors that still work end when the program's exit cuts their connections. */
  close(): void {
    this.listening?.close()
    this.listening = undefined
  }

  getRunningInstances(): RunningAppInstance[] {
    return [...this.runs.values()].map(({ item: { id, appCode, appName, wkpCode } }) => ({
      taskId: id,
      appCode,
      appName,
      wkpCode,
    }))
  }

  /** The executor is launched before this returns. */
  executePreparedPayload(item: RunQueueItem, payload: PreparedExecutionPayload): void {
    const run: Run = { item, payload, report: new RunReport(item, payload, this.audience) }
    this.runs.set(item.id, run)
    try {
      this.launch(run)
    } catch (error) {
      log.error('[ActuatorServer] executeTask error:', error)
      this.failBeforeReady(run, errorText(error))
    }
  }

  /** False when the partner has no run, or when its executor has survived and goes on. */
  async stopInstance(wkpCode: string): Promise<boolean> {
    const run = [...this.runs.values()].find(({ item }) => item.wkpCode === wkpCode)
    if (!run) {
      log.info(`[ActuatorServer] stopInstance: no running instance found for wkpCode=${wkpCode}`)
      return false
    }
    run.stopping ??= this.stop(run)
    return run.stopping
  }

  private launch(run: Run): void {
    if (!this.listening) throw new Error('执行器服务未启动')
    const { report, payload } = run
    const program = this.listening.findProgram()
    if (!existsSync(program.file)) throw new Error(`执行器文件不存在: ${program.file}`)
    const tell = (text: string) => {
      if (this.isStarting(run)) report.tellOfStartup(text)
    }
    tell('已生成任务文件，开始启动 Python 执行器...')
    const listener = { onOutput: tell, onEnd: (reason: string) => this.failBeforeReady(run, reason) }
    run.process = new ExecutorProcess(program, { ...payload, port: this.listening.port }, listener)
    const warning = `[启动较慢] Python 启动超过 ${STARTUP_WARN_TIMEOUT_MS}ms，继续等待进程就绪...`
    run.slowStartWarning = setTimeout(tell, STARTUP_WARN_TIMEOUT_MS, warning).unref()
  }

  private failBeforeReady(run: Run, reason: string): void {
    if (!this.isStarting(run)) return
    log.error(`[ActuatorServer] [启动失败] taskId=${run.item.id} ${reason}`)
    run.report.tellOfStartup(`[启动失败] ${reason}`, RUNNING)
    run.report.announce(FAILED)
    this.end(run, FAILED)
  }

  private takeStatus(connection: WebSocket, { task_id, status, extends: detail }: ReportedStatus): void {
    const run = this.runs.get(task_id)
    if (!run?.process?.owns(connection)) return
    if (run.stopping) {
      log.info(`[ActuatorServer] ignored app_status from stopped taskId=${task_id}`)
      return
    }
    if (!run.connection) {
      run.connection = connection
      this.connections.set(connection, run)
    }
    const { report } = run
    const content = detail?.type === 'log' ? detail.content : undefined
    const lines = normalizeLiveLogLines(isRecord(content) ? (content.data ?? content) : content)
    const path = (isRecord(content) && textOrNull(content.log_file_path)) || undefined
    const isFinal = status === SUCCESS || status === FAILED
    if (isFinal) this.end(run, status, path, warningsOf(detail))
    else if (path && (status === WAITING || status === RUNNING)) report.record(status, path)

    if (lines.length === 0) report.announce(status, detail)
    else report.liveLog.add(lines, status)
    if (isFinal) report.liveLog.flush()
  }

  private takeClose(connection: WebSocket): void {
    const run = this.connections.get(connection)
    this.connections.delete(connection)
    if (!run || run.stopping) return
    if (this.isRegistered(run)) run.stopping = this.loseRun(run)
    else void run.process?.kill(run.payload.stopPolicy)
  }

  private async loseRun(run: Run): Promise<true> {
    await killOf(run, 'process-tree')
    if (run.item.is_close_chrome === 1) await closeChromeOf(run)
    run.report.tellOfEnd('[错误] 执行器意外退出，运行已中断，请重新运行')
    run.report.announce(FAILED)
    this.end(run, FAILED)
    return true
  }

  private async stop(run: Run): Promise<boolean> {
    const { item, payload, report, connection } = run
    report.announce(STOPPING)
    report.record(STOPPING)
    if (connection) sendToExecutor(connection, { event: 'stop', data: { task_id: item.id } })
    const isGone = await killOf(run, payload.stopPolicy)
    if (isGone) {
      connection?.terminate()
      if (payload.stopPolicy === 'process-tree') await closeChromeOf(run)
      this.end(run, CANCELLED)
      report.announce(CANCELLED)
      return true
    }
    log.error(`[ActuatorServer] stopInstance: process is still running taskId=${item.id}, policy=${payload.stopPolicy}`)
    report.record(RUNNING)
    report.announce(RUNNING)
    // Without its connection it could never report an end.
    run.stopping = connection && !this.connections.has(connection) ? this.loseRun(run) : undefined
    return false
  }

  /** The partner's next run starts before this returns. */
  private end(
    { item, payload, report, slowStartWarning }: Run,
    status: AppStatus,
    logPath?: string,
    warnings?: string[],
  ): void {
    this.runs.delete(item.id)
    clearTimeout(slowStartWarning)
    report.close(status, logPath, warnings)
    // The executor deletes it as soon as it has read it, but may not have got so far.
    if (payload.taskPath) {
      rm(payload.taskPath, { force: true }).catch(error => log.warn('[ActuatorServer] task file stays:', error))
    }
    this.queue.onTaskComplete(item.wkpCode)
  }

  private isRegistered(run: Run): boolean {
    return this.runs.has(run.item.id)
  }

  private isStarting(run: Run): boolean {
    return this.isRegistered(run) && !run.connection && !run.stopping
  }
}

const warningsOf = (detail: ReportedStatus['extends']): string[] =>
  detail?.type === 'warnings' && Array.isArray(detail.content) ? detail.content.map(String) : []

/** The user may be at work in a Chrome that the run has started. It stays, and the executor closes its own tabs there. */
async function killOf({ process, payload }: Run, policy: ExecutionStopPolicy): Promise<boolean> {
  if (!process) return true
  if (policy === 'process-only' || !(await isUsedByPerson(payload.userDir))) return process.kill(policy)
  await process.endsWithin(CLOSING_TABS_MS)
  return process.kill('process-only')
}

/**
 * A Chrome that was only attached, or whose executor has died, is in no process tree of the run. It has to be gone
 * before the run ends, or the next one would attach to it while it closes.
 */
async function closeChromeOf({ payload }: Run): Promise<void> {
  const chrome = await findChrome(payload.userDir)
  if (chrome) await endChrome(chrome)
}
