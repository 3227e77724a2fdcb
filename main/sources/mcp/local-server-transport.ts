import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { toolServerEnvironment } from '../../../platform/child-environment'
import { endsWithin } from '../../../platform/ends-within'
import { findOnPath } from '../../environments/path-lists'
import { killProcessTree, processTree } from '../../environments/script-process'
import { commandLine } from '../../environments/windows-batch'

const KEPT_ERROR_OUTPUT = 10_000
/** Half of what a text can hold. */
const LONGEST_MESSAGE = 256 * 1024 * 1024
/** Some servers chat on the wrong channel. So many lines in a second come only from one that has lost its way. */
const MOST_NOISE = 10_000
const NOISE_MS = 1_000
/** How long a server may take to end by itself, once its input has ended. */
const GOODBYE_MS = 2_000
const KILL_AFTER_MS = 1_000
/** A child that left the process group can hold the pipes open for as long as it lives. */
const LAST_OUTPUT_MS = 500

export interface LocalServer {
  command: string
  args?: string[]
  /** Laid over the application's environment, of which secrets are withheld. */
  env?: Record<string, string>
}

const running = new Set<number>()
process.once('exit', () => {
  for (const pid of running) killProcessTree(pid)
})

/**
 * Starts a local MCP server and speaks with it over its input and output. Servers are often started by a script or a
 * package runner: unlike the library's own transport, this one ends whatever the command has started.
 */
export class LocalServerTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void

  /** The end of what the server has written to its error output. */
  errorOutput = ''
  /** Set when the program has ended; null after a signal. */
  exitCode: number | null | undefined
  private child: ChildProcessWithoutNullStreams | undefined
  private ended: Promise<unknown> = Promise.resolve()
  private closing: Promise<void> | undefined
  /** The beginning of a message whose end is still to come. */
  private unfinished: string[] = []
  private unfinishedLength = 0
  private noiseSince = 0
  /** Lines since then that were no messages. */
  private noise = 0

  constructor(private readonly server: LocalServer) {}

  async start(): Promise<void> {
    const env = { ...toolServerEnvironment(process.env), ...this.server.env }
    const { command, args, verbatim } = commandLine(locate(this.server.command, env), this.server.args ?? [])
    const child = spawn(command, args, { ...processTree, env, stdio: 'pipe', windowsVerbatimArguments: verbatim })
    this.ended = new Promise(resolve => child.once('close', resolve))
    child.once('close', () => this.onclose?.())
    child.once('exit', code => {
      this.exitCode = code
      killProcessTree(child.pid)
      if (child.pid !== undefined) running.delete(child.pid)
      setTimeout(() => {
        child.stdout.destroy()
        child.stderr.destroy()
      }, LAST_OUTPUT_MS).unref()
    })
    child.stdin.on('error', error => this.onerror?.(error))
    child.stdout.setEncoding('utf8').on('data', (text: string) => this.read(text))
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.errorOutput = (this.errorOutput + text).slice(-KEPT_ERROR_OUTPUT)
    })
    this.child = child
    await once(child, 'spawn')
    child.on('error', error => this.onerror?.(error))
    if (child.pid !== undefined) running.add(child.pid)
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.child?.stdin.writable) throw new Error('Not connected')
    if (this.child.stdin.write(serializeMessage(message))) return
    try {
      await Promise.race([once(this.child.stdin, 'drain'), this.ended])
    } catch (error) {
      // The input of a program that ends breaks first, and its exit code and last words tell more.
      await this.endsWithin(KILL_AFTER_MS)
      throw error
    }
  }

  /** Resolves when the program and its children have ended. */
  close(): Promise<void> {
    this.closing ??= this.stop()
    return this.closing
  }

  private async stop(): Promise<void> {
    this.child?.stdin.end()
    if (await this.endsWithin(GOODBYE_MS)) return
    killProcessTree(this.child?.pid, 'SIGTERM')
    if (await this.endsWithin(KILL_AFTER_MS)) return
    killProcessTree(this.child?.pid)
    await this.endsWithin(KILL_AFTER_MS)
  }

  private endsWithin(time: number): Promise<boolean> {
    return endsWithin(time, this.ended)
  }

  private read(text: string): void {
    const [end = '', ...lines] = text.split('\n')
    this.unfinished.push(end)
    this.unfinishedLength += end.length
    for (const line of lines) {
      if (this.closing) return
      this.take(this.unfinished.join(''))
      this.unfinished = [line]
      this.unfinishedLength = line.length
    }
    if (this.unfinishedLength > LONGEST_MESSAGE) void this.close()
  }

  private take(line: string): void {
    try {
      if (line.trim()) {
        this.onmessage?.(deserializeMessage(line))
        return
      }
    } catch (error) {
      this.onerror?.(error instanceof Error ? error : new Error(String(error)))
    }
    this.countNoise()
  }

  private countNoise(): void {
    const now = performance.now()
    if (now - this.noiseSince > NOISE_MS) {
      this.noiseSince = now
      this.noise = 0
    }
    this.noise += 1
    if (this.noise <= MOST_NOISE) return
    // It would go on while it is asked to end.
    killProcessTree(this.child?.pid, 'SIGTERM')
    void this.close()
  }
}

/** Windows starts "npx" only under its full name, "npx.cmd". */
const locate = (command: string, env: NodeJS.ProcessEnv): string =>
  process.platform === 'win32' && !/[\\/]/.test(command) ? (findOnPath(command, env)[0] ?? command) : command
