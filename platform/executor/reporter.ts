/*
 * Tells the program about a run through a local WebSocket and appends each log line to a file. Log
 * lines go out at once, while rows are gathered for a moment and sent together. A stop message or
 * `finish` sets `isSilent`, after which `log` and `send` do nothing. `connect` is the only way to
 * get an instance, and `finish` has to be the last call.
 */
import { once } from 'node:events'
import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import WebSocket from 'ws'
import type { ActuatorSocketMessage, ActuatorStatusDetail, ResultRow } from '../../common/apps/executor-contract'
import { APP_STATUS, type AppStatus } from '../../common/apps/run-log'
import { cutText } from '../../common/cut-text'
import { logTime } from '../../common/log-time'
import type { Task } from './task-file'

/**
 * Limits the handshake, and at the end the wait for the socket to close.
 */
const CONNECTING_MS = 5_000
const ROWS_EVERY_MS = 250
const LONGEST_LINE = 2_000
const MOST_WARNINGS = 50

/** Everything that the program hears of a run, and the run's log file. */
export class Reporter {
  /** Each once, for the receipt. */
  readonly warnings = new Set<string>()
  private waitingRows: ResultRow[] = []
  private rowTimer?: NodeJS.Timeout
  private isSilent = false

  private constructor(
    private readonly socket: WebSocket,
    private readonly task: Task,
  ) {}

  static async connect(port: number, secret: string, task: Task): Promise<Reporter> {
    mkdirSync(dirname(task.logPath), { recursive: true })
    // The secret travels as the WebSocket's subprotocol. Without one, none is asked for.
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, secret || [], { handshakeTimeout: CONNECTING_MS })
    // Every error is followed by a close, which is what counts.
    socket.on('error', () => {})
    // This rejects if an error comes before the opening, and main.ts then ends the process.
    await once(socket, 'open')
    return new Reporter(socket, task)
  }

  /** From then on nothing is said or logged. */
  onStop(listener: () => void): void {
    this.socket.on('message', frame => {
      if (this.isSilent || !isStop(String(frame))) return
      // Set before the listener runs, so nothing it sets off is still reported, and a second stop
      // is ignored.
      this.isSilent = true
      listener()
    })
  }

  onLost(listener: () => void): void {
    // After a stop or `finish` a close is expected and isn't a loss.
    this.socket.once('close', () => this.isSilent || listener())
  }

  log(text: string): void {
    if (this.isSilent) return
    const data = `[${logTime()}] ${cutText(text, LONGEST_LINE)}`
    try {
      appendFileSync(this.task.logPath, `${data}\n`)
    } catch {
      // A full disk must not keep the user from hearing of it.
    }
    this.send(APP_STATUS.RUNNING, { type: 'log', content: { data, log_file_path: this.task.logPath } })
  }

  warn(text: string): void {
    // Past the limit a new warning is still logged but is missing from the receipt. A repeated one
    // is logged each time and kept once.
    if (this.warnings.size < MOST_WARNINGS) this.warnings.add(cutText(text, LONGEST_LINE))
    this.log(`[警告] ${text}`)
  }

  rows(...rows: ResultRow[]): void {
    this.waitingRows.push(...rows)
    // The first row starts the timer and later ones don't put it off: rows at 0, 100 and 200 ms
    // leave together at about 250 ms.
    this.rowTimer ??= setTimeout(() => this.sendRows(), ROWS_EVERY_MS)
  }

  /** The program starts the partner's next run when it hears this, and rewrites the log file. */
  async finish(status: AppStatus): Promise<void> {
    // The remaining rows have to go before the last status, and both before the silence that would
    // hold them back.
    this.sendRows()
    this.send(status, { type: 'warnings', content: [...this.warnings] })
    this.isSilent = true
    // A socket that has already closed sends no second close event, and waiting for one would use
    // up the whole limit.
    if (this.socket.readyState !== WebSocket.OPEN) return
    this.socket.close()
    // The process exits soon after this, so the last messages get time to leave.
    await Promise.race([new Promise(done => this.socket.once('close', done)), pause(CONNECTING_MS)])
  }

  private sendRows(): void {
    clearTimeout(this.rowTimer)
    // Without this reset `rows` would never start another timer.
    this.rowTimer = undefined
    const content = this.waitingRows.splice(0)
    if (content.length > 0) this.send(APP_STATUS.RUNNING, { type: 'result', content })
  }

  private send(status: AppStatus, detail?: ActuatorStatusDetail): void {
    // What can't be sent now is dropped, not kept for later.
    if (this.isSilent || this.socket.readyState !== WebSocket.OPEN) return
    const { task_id, app_id: appCode, app_name: appName } = this.task
    const message: ActuatorSocketMessage = {
      event: 'app_status',
      data: { task_id, status, appCode, appName, extends: detail },
    }
    this.socket.send(JSON.stringify(message))
  }
}

function isStop(frame: string): boolean {
  try {
    return JSON.parse(frame).event === 'stop'
  } catch {
    // A frame that isn't JSON, or is a bare null, is no stop.
    return false
  }
}
