import { randomBytes } from 'node:crypto'
import { closeSync, openSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import { readCommandOutput } from './command-output'
import { commandLineOf, processesWith, sendSignal, stopProcessTree } from './process-tree'
import { type ShellSurroundings, startShell } from './shell-process'
import type { BackgroundJob } from './tools/tool-types'

const KEPT_MS = 7 * 24 * 60 * 60 * 1000
const KILL_AFTER_MS = 1_500
/** What ends so soon after its command was not meant to stay; the sandbox's own processes are among it. */
const LAST_MOMENTS_MS = 1_000
/** Marks what a shell has started, which may outlive it (`server &`). */
const SHELL_ID = 'KORVANE_SHELL_ID'

export const newShellId = (): string => `shell-${randomBytes(5).toString('hex')}`
/** The variable for all that a shell starts. */
export const shellMark = (id: string) => ({ [SHELL_ID]: id })
/** What a shell has started and is still running. */
export const leftBy = (id: string): number[] => processesWith(`${SHELL_ID}=${id}`)

/**
 * Runs the command and reports its exit code on channel 3, even when this program is gone by then.
 * When something ends one of the two shells from outside, the whole group ends.
 */
const WATCHED_COMMAND = `
finish() { printf %s "$1" >&3; trap '' TERM; kill -TERM 0; exit "$1"; }
trap 'finish 143' TERM
eval "$1" 3>&- &
wait "$!"
code=$?
case $code in 137|143) finish "$code";; esac
printf %s "$code" >&3
exit "$code"`

const recordSchema = z.object({
  /** Missing where the shell has ended and only what it started goes on. */
  pid: z.number().int().positive().optional(),
  command: z.string(),
  owner: z.string().optional(),
  /** The folder of the room in which it runs. */
  room: z.string().optional(),
})

/** A background shell as it is now, also one of an earlier query. */
export interface BackgroundShellState {
  command: string
  isRunning: boolean
  /** Missing while it runs, and when something ended it from outside. */
  exitCode?: number
  output: string
}

/** Starts, finds and ends shells that outlive the query. All that is known about them lies in one folder. */
export class BackgroundShells {
  private readonly folder: string

  constructor(configFolder: string) {
    this.folder = join(configFolder, 'background')
  }

  async start(
    command: string,
    dangerouslyDisableSandbox: boolean | undefined,
    surroundings: ShellSurroundings,
  ): Promise<BackgroundJob> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 })
    await this.forgetOldShells()
    const id = newShellId()
    const output = openSync(this.file(id, 'log'), 'ax', 0o600)
    const report = openSync(this.file(id, 'exit'), 'ax', 0o600)
    try {
      const start = {
        shellArguments: ['-c', WATCHED_COMMAND, id, command],
        dangerouslyDisableSandbox,
        output,
        report,
        ownGroup: true,
      }
      const shell = await startShell(start, { ...surroundings, env: { ...surroundings.env, ...shellMark(id) } })
      await this.write(id, { pid: shell.pid, command, ...belongings(surroundings) })
      return {
        id,
        kind: 'shell',
        outputFile: this.file(id, 'log'),
        ended: shell.ended.then(code => ({
          status: code === 0 ? 'completed' : code === 143 || code === 137 ? 'stopped' : 'failed',
          summary: `Background command ended with exit code ${code}: ${shortened(command)}`,
        })),
        stop: () => void this.stop(id).catch(() => {}),
      }
    } catch (error) {
      await this.forget(id)
      throw error
    } finally {
      closeSync(output)
      closeSync(report)
    }
  }

  /**
   * Takes over what a command in the foreground has left running, with the file that it writes to. Nothing when all has
   * ended.
   */
  async adopt(
    id: string,
    command: string,
    outputFile: string,
    surroundings: ShellSurroundings,
  ): Promise<BackgroundJob | undefined> {
    const deadline = Date.now() + LAST_MOMENTS_MS
    while (leftBy(id).length > 0 && Date.now() < deadline) await pause(30)
    if (leftBy(id).length === 0) return undefined
    await mkdir(this.folder, { recursive: true, mode: 0o700 })
    const log = this.file(id, 'log')
    // On another disk the file can't be taken along, and shows only what it holds by now.
    await rename(outputFile, log).catch(() => copyFile(outputFile, log))
    await this.write(id, { command, ...belongings(surroundings) })
    return {
      id,
      kind: 'shell',
      outputFile: log,
      // Its parent is gone, and nobody else hears of its end.
      ended: new Promise(() => {}),
      stop: () => void this.stop(id).catch(() => {}),
    }
  }

  async find(id: string): Promise<BackgroundShellState | undefined> {
    const record = await this.read(id)
    if (!record) return undefined
    const isRunning = record.pid ? await this.isRunning(id, record.pid) : await this.hasProcesses(id)
    const exitCode = isRunning ? '' : await readFile(this.file(id, 'exit'), 'utf8').catch(() => '')
    return {
      command: record.command,
      isRunning,
      exitCode: exitCode === '' ? undefined : Number(exitCode),
      output: await readCommandOutput(this.file(id, 'log')).catch(() => ''),
    }
  }

  /** Whether anything of the shell was still running. */
  async stop(id: string): Promise<boolean> {
    const record = await this.read(id)
    if (!record || !(await this.hasProcesses(id, record.pid))) return false
    const { pid } = record
    if (process.platform === 'win32') {
      if (pid) await stopProcessTree(pid)
      return true
    }
    const send = (signal: NodeJS.Signals | 0) => (pid ? sendSignal([-pid], signal) : sendSignal(leftBy(id), signal))
    send('SIGTERM')
    const deadline = Date.now() + KILL_AFTER_MS
    while (send(0) && Date.now() < deadline) await pause(30)
    send('SIGKILL')
    return true
  }

  /** Ends the shells of the session that has this folder, or all. */
  async stopAll(sessionFolder?: string): Promise<void> {
    const shells = await this.list()
    const ended = shells.filter(({ owner }) => sessionFolder === undefined || owner === sessionFolder)
    await Promise.all(ended.map(({ id }) => this.stop(id)))
  }

  /** Whether a shell still works in the room that has this folder. */
  async hasRunningIn(room: string): Promise<boolean> {
    for (const shell of await this.list()) {
      if (shell.room === room && (await this.hasProcesses(shell.id, shell.pid))) return true
    }
    return false
  }

  private async list() {
    const names = await readdir(this.folder).catch(() => [])
    const ids = names.flatMap(name => /^(.+)\.json$/.exec(name)?.[1] ?? [])
    const records = await Promise.all(ids.map(async id => ({ id, ...(await this.read(id).catch(() => undefined)) })))
    return records.filter(({ command }) => command !== undefined)
  }

  /** A process number is used again some day; only the shell itself carries its id. */
  private async isRunning(id: string, pid: number): Promise<boolean> {
    return (await commandLineOf(pid))?.includes(id) ?? false
  }

  private async hasProcesses(id: string, pid?: number): Promise<boolean> {
    if (pid && (await this.isRunning(id, pid))) return true
    return (!pid || sendSignal([-pid], 0)) && leftBy(id).length > 0
  }

  private write(id: string, record: z.infer<typeof recordSchema>): Promise<void> {
    return writeFile(this.file(id, 'json'), JSON.stringify(record), { mode: 0o600 })
  }

  private async read(id: string) {
    if (!/^shell-[0-9a-f]+$/.test(id)) return undefined
    const text = await readFile(this.file(id, 'json'), 'utf8').catch(() => undefined)
    return text === undefined ? undefined : recordSchema.parse(JSON.parse(text))
  }

  private file(id: string, kind: 'json' | 'log' | 'exit'): string {
    return join(this.folder, `${id}.${kind}`)
  }

  private async forget(id: string): Promise<void> {
    await Promise.all((['json', 'log', 'exit'] as const).map(kind => rm(this.file(id, kind), { force: true })))
  }

  private async forgetOldShells(): Promise<void> {
    for (const name of await readdir(this.folder)) {
      const id = /^(.+)\.json$/.exec(name)?.[1]
      if (!id) continue
      // A server that still writes is not old.
      const newest = await stat(this.file(id, 'log')).catch(() => undefined)
      if (newest && Date.now() - newest.mtimeMs < KEPT_MS) continue
      const record = await this.read(id).catch(() => undefined)
      if (!record || !(await this.hasProcesses(id, record.pid))) await this.forget(id)
    }
  }
}

const belongings = ({ env, options }: ShellSurroundings) => ({
  owner: env.DRELLIS_SESSION_DIR,
  room: options.sandbox?.room?.folder,
})

function shortened(text: string): string {
  const [line = ''] = text.trim().split('\n')
  return line.length > 120 ? `${line.slice(0, 120)}…` : line
}
