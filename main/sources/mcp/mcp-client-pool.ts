import { isDeepStrictEqual } from 'node:util'
import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import { cutText } from '../../../common/cut-text'
import { errorText } from '../../../common/error-text'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import { endsWithin } from '../../../platform/ends-within'
import { isLocalMcpEnabled } from '../../config/workspace-config'
import { guardLargeResult, type Summarize } from '../results/large-result-guard'
import { connectionFault, sourceErrorText } from './connection-fault'
import { isRejection } from './is-rejection'
import { hasFailedLast, recordConnection } from './record-connection'
import { SourceConnection } from './source-connection'
import { toolResultText } from './tool-result-text'

/** So long a turn waits for all its sources together. What takes longer goes on in the background. */
const CONNECT_WAIT_MS = 4_000
/** The same for sources that were out of order the last time. */
const DOUBTFUL_WAIT_MS = 500
/** The same where nobody watches. A client gives up by then. */
const UNWATCHED_WAIT_MS = 60_000
const LONGEST_LOGGED_LIST = 500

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
  /** Whether no person waits for the turn, which then rather begins late than without a source. */
  isUnwatched?(): boolean
  /** The source's entry with a new token, when its server refuses the one that it has. */
  renewEntry?(slug: string, refused: McpServerConfig): Promise<McpServerConfig | undefined>
}

/** A session's live connections to its sources, kept from turn to turn. */
export class McpClientPool {
  /** Of all sources that the session wants, in the order in which it asked for them. */
  private sources = new Map<string, SourceConnection>()
  /** Those whose last attempt failed. A rest of the pool does not make them better. */
  private readonly doubtful = new Set<string>()
  private summarize: Summarize | undefined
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
    return this.disconnect()
  }

  disconnect(isMeant: (slug: string) => boolean = () => true): Promise<void> {
    return this.afterLastChange(async () => {
      const meant = [...this.sources].filter(([slug]) => isMeant(slug))
      for (const [slug] of meant) this.sources.delete(slug)
      await Promise.all(meant.map(([, source]) => source.close()))
      this.log(`Disconnected ${meant.length} sources`)
    })
  }

  /** Ends the pool for good: what is asked of it later connects nothing. */
  async dispose(): Promise<void> {
    this.isDisposed = true
    // A change under way may be waiting for a silent server. It ends with the connection.
    await this.closeAll()
    await this.disconnectAll()
  }

  getTools(slug: string): Tool[] {
    return this.isConnected(slug) ? (this.sources.get(slug)?.tools ?? []) : []
  }

  getConnectedSlugs(): string[] {
    return [...this.sources.keys()].filter(slug => this.isConnected(slug))
  }

  isConnected(slug: string): boolean {
    return this.sources.get(slug)?.isConnected ?? false
  }

  /** Whether the source is still being connected. */
  isAwaited(slug: string): boolean {
    return this.sources.get(slug)?.isAwaited ?? false
  }

  getConnectionFailure(slug: string): McpConnectionFailureKind | undefined {
    const source = this.sources.get(slug)
    if (!source || source.isConnected) return undefined
    return isRejection(source.error) ? 'authentication_rejected' : 'connection_or_tool_discovery_failed'
  }

  /** Never throws. The name is "mcp__", the slug, "__" and the tool's own name. */
  async callTool(proxyName: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<PoolToolResult> {
    const [slug, source] = [...this.sources].find(([slug, { tools }]) =>
      tools.some(({ name }) => proxyNameOf(slug, name) === proxyName),
    ) ?? ['']
    if (!source) return { content: `Unknown MCP proxy tool: ${proxyName}`, isError: true }
    const name = proxyName.slice(proxyNameOf(slug, '').length)
    const { sessionPath } = this.options
    try {
      const result = await source.callTool(name, input, signal)
      const content = toolResultText(result, proxyName, sessionPath)
      const isError = result.isError === true
      // What went wrong stands at the beginning; a summary would only cost time.
      const summarize = isError ? undefined : this.summarize
      const notice =
        sessionPath && (await guardLargeResult(content, { sessionPath, toolName: proxyName, input, summarize }))
      return { content: notice || content || (isError ? 'The tool failed without a reason.' : ''), isError }
    } catch (error) {
      const reason = sourceErrorText(error, source.entry)
      const content = `MCP tool "${name}" (source: ${slug}) failed: ${reason}`
      return { content, isError: true, sourceSlug: slug }
    }
  }

  private async reconcile(
    mcpServers: [slug: string, entry: McpServerConfig][],
    apiServers: [slug: string, entry: InProcessServerConfig][],
  ): Promise<string[]> {
    if (this.isDisposed) return []
    const earlier = this.sources
    // Each turn brings new API servers, with the credentials of the moment.
    this.sources = new Map(
      [...mcpServers, ...apiServers].map(([slug, entry]) => {
        const known = earlier.get(slug)
        if (known && entry.type !== 'sdk' && isDeepStrictEqual(known.entry, entry)) return [slug, known]
        if (known && entry.type !== 'sdk') this.log(`Config changed for ${slug}, reconnecting with fresh credentials`)
        return [slug, this.connectionTo(slug, entry, known?.close())]
      }),
    )
    const unwanted = [...earlier].filter(([slug]) => !this.sources.has(slug))
    const closed = Promise.all(unwanted.map(([, source]) => source.close()))
    // All at once, and each within its time: one bad server costs the others nothing.
    await Promise.all([endsWithin(CONNECT_WAIT_MS, closed), ...[...this.sources].map(entry => this.check(...entry))])
    return [...this.sources.keys()].filter(slug => !this.isConnected(slug))
  }

  private async check(slug: string, source: SourceConnection): Promise<void> {
    const patience = this.options.isUnwatched?.() ? UNWATCHED_WAIT_MS : CONNECT_WAIT_MS
    const hasEnded = await source.check(this.isDoubtful(slug) ? DOUBTFUL_WAIT_MS : patience)
    if (!hasEnded) this.note(slug, source.entry, new Error('The server did not answer in time'))
  }

  private connectionTo(slug: string, entry: McpServerConfig, previous?: Promise<unknown>): SourceConnection {
    const source: SourceConnection = new SourceConnection(entry, {
      previous,
      renewEntry: async () => this.options.renewEntry?.(slug, source.entry),
      onSettled: error => this.note(slug, source.entry, error),
    })
    return source
  }

  private isDoubtful(slug: string): boolean {
    const { workspaceRootPath } = this.options
    if (this.doubtful.has(slug)) return true
    // A short run would end before the source is there, and leave it in doubt for the next one.
    return !this.options.isUnwatched?.() && workspaceRootPath !== undefined && hasFailedLast(workspaceRootPath, slug)
  }

  /** Keeps how an attempt went; without an error the source is connected. */
  private note(slug: string, entry: McpServerConfig, error?: unknown): void {
    if (error === undefined) {
      this.doubtful.delete(slug)
      const { tools = [], leftOut = [] } = this.sources.get(slug) ?? {}
      this.log(`Connected source ${slug}: ${tools.length} tools`)
      if (leftOut.length > 0)
        this.log(`No room for tools of ${slug}: ${cutText(leftOut.join(', '), LONGEST_LOGGED_LIST)}`)
    } else {
      this.doubtful.add(slug)
      this.log(`Failed to connect source ${slug}: ${sourceErrorText(error, entry)}`)
    }
    const { workspaceRootPath } = this.options
    if (!workspaceRootPath || this.isDisposed || entry.type === 'sdk') return
    try {
      recordConnection(workspaceRootPath, slug, error === undefined ? undefined : connectionFault(error, entry))
    } catch (failure) {
      this.log(`Failed to record the state of ${slug}: ${errorText(failure)}`)
    }
  }

  private closeAll(): Promise<unknown> {
    return Promise.all([...this.sources.values()].map(source => source.close()))
  }

  private allowedServers(servers: Record<string, McpServerConfig>): [string, McpServerConfig][] {
    const { workspaceRootPath } = this.options
    const entries = Object.entries(servers).filter(([, { type }]) => type !== 'sdk')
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
