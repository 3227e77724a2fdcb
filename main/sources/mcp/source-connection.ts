import type { Result, Tool } from '@modelcontextprotocol/sdk/types.js'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import { endsWithin } from '../../../platform/ends-within'
import { affordableTools } from './affordable-tools'
import { isRejection, refusesMessage } from './is-rejection'
import { clientFor } from './pool-clients'
import type { ToolClient } from './tool-requests'

/** So long a tool call waits for a new connection. */
const RECONNECT_MS = 10_000

export interface SourceConnectionOptions {
  /** A server may hold files that its successor needs. */
  previous?: Promise<unknown>
  /** The entry with a new token, for a server that refuses the one it was given. Nothing when there is none. */
  renewEntry?(): Promise<McpServerConfig | undefined>
  /** Hears of each end of an attempt; without an error the source is connected. */
  onSettled(error?: unknown): void
}

/** The connection to one source, through the restarts of its server and the renewals of its token. */
export class SourceConnection {
  /** As last listed, also while the server is away. */
  tools: Tool[] = []
  /** The names of those that the model has no room for. */
  leftOut: string[] = []
  /** Why the last attempt failed. */
  error: unknown
  private client: ToolClient | undefined
  private opening: ToolClient | undefined
  private attempt: Promise<void> | undefined
  /** The attempt that has outlasted the patience of a turn. */
  private overdue: Promise<void> | undefined
  private isClosed = false
  /** What still runs, with the client that it runs on. That may be an earlier one. */
  private readonly calls = new Map<Promise<Result>, ToolClient>()

  constructor(
    public entry: McpServerConfig,
    private readonly options: SourceConnectionOptions,
  ) {}

  get isConnected(): boolean {
    return this.client !== undefined && !this.isOverdue
  }

  get isAwaited(): boolean {
    return this.attempt !== undefined
  }

  private get isOverdue(): boolean {
    return this.attempt !== undefined && this.attempt === this.overdue
  }

  /**
   * Connects, or lets the connected server list its tools anew. Goes on in the background after so long, and keeps no
   * second turn waiting then. Answers whether it has ended.
   */
  async check(patience: number): Promise<boolean> {
    if (this.isOverdue) return false
    const attempt = this.start(() => this.refresh())
    const hasEnded = await endsWithin(patience, attempt)
    if (!hasEnded) this.overdue = attempt
    return hasEnded
  }

  /** A message that never reached the server, because it has restarted or wants a new token, is sent once more. */
  async callTool(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<Result> {
    const { client } = this
    let failure: unknown = new Error('Not connected')
    try {
      if (client) return await this.callOn(client, name, input, signal)
    } catch (error) {
      if (!refusesMessage(error)) throw error
      failure = error
    }
    // Another call may have been faster.
    if (!this.client || this.client === client) {
      const attempt = this.start(() => this.reopen(failure))
      await endsWithin(RECONNECT_MS, attempt)
    }
    if (!this.client || this.client === client) throw failure
    return this.callOn(this.client, name, input, signal)
  }

  async close(): Promise<void> {
    this.isClosed = true
    const clients = new Set([this.client, this.opening, ...this.calls.values()])
    this.client = undefined
    await Promise.allSettled([...clients].map(client => client?.close()))
  }

  private async callOn(client: ToolClient, ...request: Parameters<ToolClient['callTool']>): Promise<Result> {
    const call = client.callTool(...request)
    this.calls.set(call, client)
    try {
      return await call
    } finally {
      this.calls.delete(call)
    }
  }

  private async closeAfterItsCalls(client: ToolClient): Promise<void> {
    await Promise.allSettled([...this.calls].map(([call, its]) => its === client && call))
    await client.close().catch(() => {})
  }

  /** One attempt at a time. It never fails. */
  private start(work: () => Promise<void>): Promise<void> {
    this.attempt ??= work()
      .then(
        () => this.settle(),
        error => this.settle(error),
      )
      .finally(() => {
        this.attempt = undefined
      })
    return this.attempt
  }

  private settle(error?: unknown): void {
    this.error = error
    if (!this.isClosed) this.options.onSettled(error)
  }

  private async refresh(): Promise<void> {
    try {
      if (!this.client) return await this.reopen()
      await this.list(this.client)
    } catch (error) {
      if (!this.client) throw error
      // The server may only have been restarted.
      await this.reopen(error)
    }
  }

  private async reopen(failure?: unknown): Promise<void> {
    const { client } = this
    this.client = undefined
    // Other calls may still run, or be about to be turned away as well, which a closed connection would hide from them.
    if (client && refusesMessage(failure)) void this.closeAfterItsCalls(client)
    else await client?.close().catch(() => {})
    await this.options.previous
    await this.openWithValidToken(isRejection(failure) ? failure : undefined)
  }

  /** Has a token renewed once. `refusal` is what the present one has met with. */
  private async openWithValidToken(refusal: unknown): Promise<void> {
    let reason = refusal
    try {
      if (!reason) return await this.open()
    } catch (error) {
      reason = error
    }
    const renewed = isRejection(reason) && !this.isClosed ? await this.options.renewEntry?.() : undefined
    if (!renewed) throw reason
    this.entry = renewed
    await this.open()
  }

  private async list(client: ToolClient): Promise<void> {
    const { offered, leftOut } = affordableTools(await client.listTools())
    this.tools = offered
    this.leftOut = leftOut
  }

  private async open(): Promise<void> {
    if (this.isClosed) throw new Error('Connection closed')
    const client = clientFor(this.entry)
    this.opening = client
    try {
      await this.list(client)
      if (this.isClosed) throw new Error('Connection closed')
      this.client = client
    } catch (error) {
      await client.close().catch(() => {})
      throw error
    } finally {
      this.opening = undefined
    }
  }
}
