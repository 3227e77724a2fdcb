import { isDeepStrictEqual } from 'node:util'
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../common/error-text'
import type { InProcessServerConfig, McpServerConfig } from '../../../platform/agent-sdk/types'
import { isLocalMcpEnabled } from '../../config/workspace-config'
import { guardLargeResult, type Summarize } from '../results/large-result-guard'
import { ApiSourcePoolClient } from './api-pool-client'
import { DrellisMcpClient, type McpClientConfig } from './mcp-client'
import type { ToolClient } from './tool-requests'
import { toolResultText } from './tool-result-text'

export type McpConnectionFailureKind = 'authentication_rejected' | 'connection_or_tool_discovery_failed'

export interface PoolToolResult {
  content: string
  isError: boolean
  /** Named when the call itself failed. */
  sourceSlug?: string
}

export interface McpClientPoolOptions {
  debug?: (message: string) => void
  /** Decides whether local servers may run; without it they may. */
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

/** A session's live connections to its sources, kept from turn to turn. */
export class McpClientPool {
  private readonly connections = new Map<string, Connection>()
  private readonly failures = new Map<string, McpConnectionFailureKind>()
  /** By the names that the agent uses. Tool names may hold "__", so these can't be taken apart again. */
  private readonly proxyTools = new Map<string, { client: ToolClient; slug: string; name: string }>()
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
      await Promise.allSettled(closed)
      this.log('Disconnected all MCP clients')
    })
  }

  /** Ends the pool for good: what is asked of it later connects nothing. */
  async dispose(): Promise<void> {
    this.isDisposed = true
    // A change under way may be waiting for a silent server. It ends with the connection.
    const clients = [this.connecting, ...[...this.connections.values()].map(({ client }) => client)]
    await Promise.allSettled(clients.map(client => client?.close()))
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
  async callTool(proxyName: string, input: Record<string, unknown>): Promise<PoolToolResult> {
    const target = this.proxyTools.get(proxyName)
    if (!target) return { content: `Unknown MCP proxy tool: ${proxyName}`, isError: true }
    const { client, slug, name } = target
    const { sessionPath } = this.options
    try {
      const result = await client.callTool(name, input)
      const content = toolResultText(result, proxyName, sessionPath)
      if (result.isError === true) return { content, isError: true }
      const { summarize } = this
      const notice =
        sessionPath && (await guardLargeResult(content, { sessionPath, toolName: proxyName, input, summarize }))
      return { content: notice || content, isError: false }
    } catch (error) {
      const content = `MCP tool "${name}" (source: ${slug}) failed: ${errorText(error)}`
      return { content, isError: true, sourceSlug: slug }
    }
  }

  private async reconcile(
    mcpServers: [slug: string, entry: McpServerConfig][],
    apiServers: [slug: string, entry: InProcessServerConfig][],
  ): Promise<string[]> {
    this.failures.clear()
    const wanted = new Set([...mcpServers, ...apiServers].map(([slug]) => slug))
    for (const slug of this.getConnectedSlugs()) if (!wanted.has(slug)) await this.disconnect(slug)

    for (const [slug, entry] of mcpServers) {
      const current = this.connections.get(slug)
      if (!current) await this.attempt(slug, 'connect MCP source', () => this.connect(slug, entry))
      else if (isDeepStrictEqual(current.entry, entry)) {
        await this.attempt(slug, 'list the tools of MCP source', async () =>
          this.setTools(slug, current, await current.client.listTools()),
        )
      } else {
        this.log(`Config changed for ${slug}, reconnecting with fresh credentials`)
        await this.disconnect(slug)
        await this.attempt(slug, 'reconnect MCP source', () => this.connect(slug, entry))
      }
    }
    for (const [slug, { instance }] of apiServers) {
      // Each turn brings a new server, with the credentials of the moment.
      await this.disconnect(slug)
      await this.attempt(slug, 'connect API source', () => this.register(slug, new ApiSourcePoolClient(instance)))
    }
    return [...this.failures.keys()]
  }

  /** A source that fails takes nothing from the others. */
  private async attempt(slug: string, what: string, change: () => Promise<void>): Promise<void> {
    if (this.isDisposed) return
    try {
      await change()
    } catch (error) {
      this.log(`Failed to ${what} ${slug}: ${errorText(error)}`)
      await this.disconnect(slug)
      const kind = isRejection(error) ? 'authentication_rejected' : 'connection_or_tool_discovery_failed'
      this.failures.set(slug, kind)
    }
  }

  private async connect(slug: string, entry: McpServerConfig): Promise<void> {
    const config = clientConfigOf(entry)
    if (config) await this.register(slug, new DrellisMcpClient(config), entry)
    else this.log(`Unknown MCP server type for ${slug}: ${entry.type}`)
  }

  private async register(slug: string, client: ToolClient, entry?: McpServerConfig): Promise<void> {
    this.connecting = client
    try {
      const tools = await client.listTools()
      const connection = { client, tools, entry }
      this.connections.set(slug, connection)
      this.setTools(slug, connection, tools)
      this.log(`Connected source ${slug}: ${tools.length} tools`)
    } catch (error) {
      await client.close().catch(() => {})
      throw error
    } finally {
      this.connecting = undefined
    }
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
  // Servers of the older "sse" kind are spoken to in the new way too.
  return { transport: 'http', url: entry.url, headers: entry.headers }
}

/** Whether the server refused the credentials. Its status is often missing from the text. */
const isRejection = (error: unknown): boolean =>
  error instanceof Error &&
  (/\b(401|403|unauthori[sz]ed)\b/i.test(error.message) ||
    (error instanceof StreamableHTTPError && (error.code === 401 || error.code === 403)) ||
    isRejection(error.cause))
