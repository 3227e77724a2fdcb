import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../common/error-text'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import { isLocalMcpEnabled } from '../../config/workspace-config'
import { guardLargeResult, type Summarize } from '../results/large-result-guard'
import { connectionFault, sourceErrorText } from './connection-fault'
import { isRejection } from './is-rejection'
import type { McpClientConfig } from './mcp-client'
import { apiSourceClient, mcpSourceClient } from './pool-clients'
import { hasFailedLast, recordConnection } from './record-connection'
import type { ToolClient } from './tool-requests'
import { toolResultText } from './tool-result-text'

/** So long a turn waits for the sources that failed last time. */
const RETRY_WAIT_MS = 5_000

export type McpConnectionFailureKind = 'authentication_rejected' | 'connection_or_tool_discovery_failed'

export interface PoolToolResult {
  content: string
  isError: boolean
  /** Named when the call itself failed. */
  sourceSlug?: string
}

export interface McpClientPoolOptions {
  debug?: (message: string) => void
  /** Decides whether local servers may run; without it they may. Its sources keep how their connection went. */
  workspaceRootPath?: string
  /** The session's folder in the content area. Without it results are neither saved nor shortened. */
  sessionPath?: string
}

interface Connection {
  client: ToolClient
  tools: Tool[]
  /** What an MCP client was made from. */
  entry?: McpServerConfig
}

/** An attempt to connect that may outlast its `sync`. */
interface Retry {
  entry: McpServerConfig
  client: ToolClient
  ended: Promise<void>
}

/** A session's live connections to its sources, kept from turn to turn. */
export class McpClientPool {
  private readonly connections = new Map<string, Connection>()
  private readonly failures = new Map<string, McpConnectionFailureKind>()
  /** By the names that the agent uses. Tool names may hold "__", so these can't be taken apart again. */
  private readonly proxyTools = new Map<string, { client: ToolClient; slug: string; name: string }>()
  /** The MCP sources whose last attempt failed. A rest of the pool does not make them better. */
  private readonly doubtful = new Set<string>()
  private readonly retries = new Map<string, Retry>()
  private summarize: Summarize | undefined
  private connecting: ToolClient | undefined
  private isDisposed = false
  /** Two changes at once would start a local server twice and lose one of its processes. */
  private lastChange: Promise<unknown> = Promise.resolve()

  constructor(private readonly options: McpClientPoolOptions = {}) {}

  setSummarizeCallback(summarize: Summarize): void {
    this.summarize = summarize
  }

  /** Connects exactly these servers and answers the slugs that failed. Unchanged MCP servers keep their connection. */
  sync(
    mcpServers: Record<string, McpServerConfig>,
    apiServers: Record<string, McpServerConfig> = {},
  ): Promise<string[]> {
    return this.afterLastChange(() => this.reconcile(this.allowedServers(mcpServers), inProcessServers(apiServers)))
  }

  disconnectAll(): Promise<void> {
    return this.afterLastChange(async () => {
      const closed = [...this.connections.values()].map(({ client }) => client.close())
      this.connections.clear()
      this.proxyTools.clear()
      this.failures.clear()
      await Promise.allSettled([...closed, this.endRetries()])
      this.log('Disconnected all MCP clients')
    })
  }

  /** Ends the pool for good: what is asked of it later connects nothing. */
  async dispose(): Promise<void> {
    this.isDisposed = true
    // A change under way may be waiting for a silent server. It ends with the connection.
    const clients = [this.connecting, ...[...this.connections.values()].map(({ client }) => client)]
    await Promise.allSettled([...clients.map(client => client?.close()), this.endRetries()])
    await this.disconnectAll()
  }

  getTools(slug: string): Tool[] {
    return this.connections.get(slug)?.tools ?? []
  }

  /** In the order in which they were connected. */
  getConnectedSlugs(): string[] {
    return [...this.connections.keys()]
  }

  isConnected(slug: string): boolean {
    return this.connections.has(slug)
  }

  /** How the source failed at the last `sync`. */
  getConnectionFailure(slug: string): McpConnectionFailureKind | undefined {
    return this.failures.get(slug)
  }

  /** Never throws. The name is "mcp__", the slug, "__" and the tool's own name. */
  async callTool(proxyName: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<PoolToolResult> {
    const target = this.proxyTools.get(proxyName)
    if (!target) return { content: `Unknown MCP proxy tool: ${proxyName}`, isError: true }
    const { client, slug, name } = target
    const { sessionPath } = this.options
    try {
      const result = await client.callTool(name, input, signal)
      const content = toolResultText(result, proxyName, sessionPath)
      const isError = result.isError === true
      // What went wrong stands at the beginning; a summary would only cost time.
      const summarize = isError ? undefined : this.summarize
      const notice =
        sessionPath && (await guardLargeResult(content, { sessionPath, toolName: proxyName, input, summarize }))
      return { content: notice || content || (isError ? 'The tool failed without a reason.' : ''), isError }
    } catch (error) {
      const reason = sourceErrorText(error, this.connections.get(slug)?.entry)
      const content = `MCP tool "${name}" (source: ${slug}) failed: ${reason}`
      return { content, isError: true, sourceSlug: slug }
    }
  }

  private async reconcile(
    mcpServers: [slug: string, entry: McpServerConfig][],
    apiServers: [slug: string, entry: InProcessServerConfig][],
  ): Promise<string[]> {
    this.failures.clear()
    const entries = new Map(mcpServers)
    await this.endRetries((slug, { entry }) => isDeepStrictEqual(entry, entries.get(slug)))
    const wanted = new Set([...mcpServers, ...apiServers].map(([slug]) => slug))
    for (const slug of this.getConnectedSlugs()) if (!wanted.has(slug)) await this.disconnect(slug)

    for (const [slug, entry] of mcpServers) {
      const current = this.connections.get(slug)
      if (current && isDeepStrictEqual(current.entry, entry)) {
        await this.attempt(slug, 'list the tools of MCP source', entry, async () =>
          this.setTools(slug, current, await current.client.listTools()),
        )
        // The server may only have been restarted.
        if (!this.isConnected(slug)) this.retry(slug, entry)
      } else if (current) {
        this.log(`Config changed for ${slug}, reconnecting with fresh credentials`)
        await this.disconnect(slug)
        await this.attempt(slug, 'reconnect MCP source', entry, () => this.connect(slug, entry))
      } else if (this.isDoubtful(slug)) this.retry(slug, entry)
      else await this.attempt(slug, 'connect MCP source', entry, () => this.connect(slug, entry))
    }
    await this.waitForRetries()
    for (const [slug, entry] of apiServers) {
      // Each turn brings a new server, with the credentials of the moment.
      await this.disconnect(slug)
      await this.attempt(slug, 'connect API source', entry, () => this.register(slug, apiSourceClient(entry.instance)))
    }
    return [...this.failures.keys()]
  }

  private isDoubtful(slug: string): boolean {
    const { workspaceRootPath } = this.options
    return this.doubtful.has(slug) || (workspaceRootPath !== undefined && hasFailedLast(workspaceRootPath, slug))
  }

  /** A source that fails takes nothing from the others. */
  private async attempt(
    slug: string,
    what: string,
    entry: McpServerConfig,
    change: () => Promise<void>,
  ): Promise<void> {
    if (this.isDisposed) return
    try {
      await change()
    } catch (error) {
      await this.disconnect(slug)
      this.noteFailure(slug, what, entry, error)
    }
  }

  private noteFailure(slug: string, what: string, entry: McpServerConfig, error: unknown): void {
    this.log(`Failed to ${what} ${slug}: ${sourceErrorText(error, entry)}`)
    this.failures.set(slug, isRejection(error) ? 'authentication_rejected' : 'connection_or_tool_discovery_failed')
    this.doubtful.add(slug)
    this.record(slug, connectionFault(error, entry))
  }

  private record(slug: string, fault?: string): void {
    const { workspaceRootPath } = this.options
    // The end of the pool breaks connections that were about to stand.
    if (!workspaceRootPath || this.isDisposed) return
    try {
      recordConnection(workspaceRootPath, slug, fault)
    } catch (error) {
      this.log(`Failed to record the state of ${slug}: ${errorText(error)}`)
    }
  }

  /** Connects in the background, unless that is under way. */
  private retry(slug: string, entry: McpServerConfig): void {
    const config = clientConfigOf(entry)
    if (!config || this.isDisposed || this.retries.has(slug)) return
    const client = mcpSourceClient(config)
    const isStillWanted = () => this.retries.get(slug)?.client === client && this.retries.delete(slug)
    const ended = client.listTools().then(
      tools => {
        if (isStillWanted()) this.adopt(slug, { client, tools, entry })
      },
      async error => {
        await client.close().catch(() => {})
        if (isStillWanted()) this.noteFailure(slug, 'connect MCP source', entry, error)
      },
    )
    this.retries.set(slug, { entry, client, ended })
  }

  private async waitForRetries(): Promise<void> {
    if (this.retries.size === 0) return
    const ended = Promise.all([...this.retries.values()].map(retry => retry.ended))
    await Promise.race([ended, pause(RETRY_WAIT_MS, undefined, { ref: false })])
    for (const slug of this.retries.keys()) this.failures.set(slug, 'connection_or_tool_discovery_failed')
  }

  private async endRetries(stays?: (slug: string, retry: Retry) => boolean): Promise<void> {
    const unwanted = [...this.retries].filter(([slug, retry]) => !stays?.(slug, retry))
    for (const [slug] of unwanted) this.retries.delete(slug)
    await Promise.allSettled(unwanted.map(([, { client }]) => client.close()))
  }

  private async connect(slug: string, entry: McpServerConfig): Promise<void> {
    const config = clientConfigOf(entry)
    if (config) await this.register(slug, mcpSourceClient(config), entry)
    else this.log(`Unknown MCP server type for ${slug}: ${entry.type}`)
  }

  private async register(slug: string, client: ToolClient, entry?: McpServerConfig): Promise<void> {
    this.connecting = client
    try {
      this.adopt(slug, { client, tools: await client.listTools(), entry })
    } catch (error) {
      await client.close().catch(() => {})
      throw error
    } finally {
      this.connecting = undefined
    }
  }

  private adopt(slug: string, connection: Connection): void {
    this.connections.set(slug, connection)
    this.setTools(slug, connection, connection.tools)
    this.failures.delete(slug)
    this.doubtful.delete(slug)
    if (connection.entry) this.record(slug)
    this.log(`Connected source ${slug}: ${connection.tools.length} tools`)
  }

  private setTools(slug: string, connection: Connection, tools: Tool[]): void {
    this.forgetTools(slug, connection)
    connection.tools = tools
    for (const { name } of tools)
      this.proxyTools.set(proxyNameOf(slug, name), { client: connection.client, slug, name })
  }

  private forgetTools(slug: string, { tools }: Connection): void {
    for (const { name } of tools) this.proxyTools.delete(proxyNameOf(slug, name))
  }

  private async disconnect(slug: string): Promise<void> {
    const connection = this.connections.get(slug)
    if (!connection) return
    this.connections.delete(slug)
    this.forgetTools(slug, connection)
    await connection.client.close().catch(() => {})
    this.log(`Disconnected source: ${slug}`)
  }

  private allowedServers(servers: Record<string, McpServerConfig>): [string, McpServerConfig][] {
    const { workspaceRootPath } = this.options
    const entries = Object.entries(servers)
    if (!workspaceRootPath || isLocalMcpEnabled(workspaceRootPath)) return entries
    return entries.filter(([slug, { type }]) => {
      if (type === 'stdio') this.log(`Filtering out stdio source "${slug}" (local MCP disabled)`)
      return type !== 'stdio'
    })
  }

  private afterLastChange<Answer>(change: () => Promise<Answer>): Promise<Answer> {
    const answer = this.lastChange.then(change)
    this.lastChange = answer.catch(() => {})
    return answer
  }

  private log(message: string): void {
    this.options.debug?.(`[McpClientPool] ${message}`)
  }
}

const proxyNameOf = (slug: string, toolName: string): string => `mcp__${slug}__${toolName}`

const inProcessServers = (servers: Record<string, McpServerConfig>): [string, InProcessServerConfig][] =>
  Object.entries(servers).filter(
    (entry): entry is [string, InProcessServerConfig] => entry[1].type === 'sdk' && Boolean(entry[1].instance),
  )

function clientConfigOf(entry: McpServerConfig): McpClientConfig | undefined {
  if (entry.type === 'sdk') return undefined
  if (entry.type === 'stdio') return { ...entry, transport: 'stdio' }
  return { transport: entry.type, url: entry.url, headers: entry.headers }
}
