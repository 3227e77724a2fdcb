import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { EXECUTOR_ENVIRONMENT } from '../../../common/apps/executor-contract'
import { log } from '../../logging/product-log'
import { SocketSecret } from '../socket-secret'
import { quickKillProcess } from './kill-process'
import { createRunTempFolder, removeRunTempFolder } from './run-temp-folders'
import type { ExecutionStopPolicy } from './stop-policy'

/** An exit can overtake the last output and the last messages of its process. */
const LAST_WORDS_MS = 100

export interface ExecutorProgram {
  file: string
  /** Whether the running Node has to start it. */
  isScript: boolean
  /** On top of the main process's own. */
  environment: NodeJS.ProcessEnv
}

/** Where an installation may bring along an executor of its own, the best place first. */
export function actuatorCandidates(resources: string, platform: NodeJS.Platform, arch: string): string[] {
  const system = platform === 'darwin' || platform === 'win32' ? platform : 'linux'
  const name = platform === 'win32' ? 'actuator.exe' : 'actuator'
  return [`${system}-${arch === 'arm64' ? arch : 'x64'}`, ''].map(folder => join(resources, 'actuator', folder, name))
}

export function findExecutor(resources: string, appPath: string): Omit<ExecutorProgram, 'environment'> {
  const shipped = actuatorCandidates(resources, process.platform, process.arch).find(path => existsSync(path))
  return { file: shipped ?? join(appPath, 'dist/executor/index.js'), isScript: !shipped }
}

export interface ExecutorListener {
  /** The first line of each piece of its output, marked with the stream. */
  onOutput(line: string): void
  /** The reason is worded for a process that had not reported yet. */
  onEnd(reason: string): void
}

/** The executor of one run, with a temporary folder that goes when it does. */
export class ExecutorProcess {
  private readonly child: ChildProcess
  /** An executor that an installation brings along knows nothing of it. */
  private readonly secret?: SocketSecret

  constructor(
    { file, isScript, environment }: ExecutorProgram,
    { taskId, taskPath, port }: { taskId: string; taskPath: string; port: number },
    listener: ExecutorListener,
  ) {
    const temp = createRunTempFolder(taskId)
    const [command, ...first] = isScript ? [process.execPath, file] : [file]
    if (isScript) this.secret = new SocketSecret()
    const own = {
      TMP: temp,
      TEMP: temp,
      TMPDIR: temp,
      [EXECUTOR_ENVIRONMENT.port]: String(port),
      [EXECUTOR_ENVIRONMENT.secret]: this.secret?.text,
    }
    this.child = spawn(command, [...first, '-p', taskPath], {
      env: { ...process.env, ...environment, ...own },
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    const end = (reason: string) => {
      void removeRunTempFolder(taskId)
      listener.onEnd(reason)
    }
    this.child.on('error', error => {
      log.error(`[ActuatorServer] executor error taskId=${taskId}:`, error)
      end(`子进程启动失败: ${error.message}`)
    })
    this.child.once('exit', (code, signal) => {
      log.info(`[ActuatorServer] executor exited taskId=${taskId}, code=${code}, signal=${signal}`)
      setTimeout(end, LAST_WORDS_MS, `子进程在启动阶段退出（code=${code}, signal=${signal}）`)
    })
    for (const stream of ['stdout', 'stderr'] as const) {
      this.child[stream]?.setEncoding('utf8').on('data', (text: string) => {
        const [line] = text.trim().split(/\r?\n/, 1)
        if (line) listener.onOutput(`[${stream}] ${line}`)
      })
    }
  }

  /** The task id proves nothing: every user of this computer can read it in the list of processes. */
  owns({ protocol }: { protocol: string }): boolean {
    return this.secret?.matches(protocol) ?? true
  }

  async endsWithin(time: number): Promise<void> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) return
    await once(this.child, 'exit', { signal: AbortSignal.timeout(time) }).catch(() => {})
  }

  /** Says whether it is gone. Never fails. */
  async kill(policy: ExecutionStopPolicy): Promise<boolean> {
    const { pid, exitCode, signalCode } = this.child
    // The id of a process that has ended may be another's by now.
    if (!pid || exitCode !== null || signalCode !== null) return true
    return quickKillProcess(pid, policy).catch(error => {
      log.error(`[ActuatorServer] kill failed pid=${pid}:`, error)
      return false
    })
  }
}
