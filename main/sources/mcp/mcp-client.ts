import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { Result, Tool } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../common/error-text'
import { listServerTools } from '../../../platform/agent-sdk/list-server-tools'
import { fetchWithLimit, httpTransport } from './http-transport'
import { isRejection } from './is-rejection'
import { LocalServerError } from './local-server-error'
import { type LocalServer, LocalServerTransport } from './local-server-transport'
import { requestToolCall, type ToolClient } from './tool-requests'

const CONNECT_MS = 60_000

export type McpClientConfig =
  { transport: 'http' | 'sse'; url: string; headers?: Record<string, string> } | ({ transport: 'stdio' } & LocalServer)

/** One connection to one MCP server. It is not opened again once it is closed or has failed. */
export class DrellisMcpClient implements ToolClient {
  /** One for each transport that is tried. */
  private readonly clients: Client[] = []
  private connection: Promise<Client> | undefined

  constructor(private readonly config: McpClientConfig) {}

  async listTools(): Promise<Tool[]> {
    return listServerTools(await this.connect())
  }

  async callTool(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<Result> {
    return requestToolCall(await this.connect(), name, input, signal)
  }

  async close(): Promise<void> {
    await Promise.all(this.clients.map(client => client.close()))
  }

  private connect(): Promise<Client> {
    this.connection ??= this.open()
    return this.connection
  }

  private async open(): Promise<Client> {
    const transports = transportsFor(this.config)
    const attempts = transports.map(transport => this.connectOver(transport))
    const client = await Promise.any(attempts).catch(({ errors }: AggregateError) => {
      throw withLastWords(errors.find(isRejection) ?? errors[0], transports)
    })
    await Promise.allSettled(this.clients.map(other => other !== client && other.close()))
    try {
      await listServerTools(client)
    } catch (error) {
      const cause = withLastWords(error, transports)
      await this.close().catch(() => {})
      throw new Error(`MCP connection failed health check: ${errorText(error)}`, { cause })
    }
    return client
  }

  /** The library's SSE transport waits for its first event without a limit, even when it is closed. */
  private connectOver(transport: Transport): Promise<Client> {
    const client = new Client({ name: 'drellis-agent', version: '1.0.0' })
    this.clients.push(client)
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('The server did not answer in time')), CONNECT_MS).unref()
      // A moment later, since a failure that closes the client tells more.
      client.onclose = () => setImmediate(reject, new Error('Connection closed'))
      client
        .connect(transport)
        .then(() => {
          // Closing fails the calls that still wait.
          client.onerror = error => isLostForGood(error) && void client.close().catch(() => {})
          resolve(client)
        }, reject)
        .finally(() => clearTimeout(timer))
    })
  }
}

/** The library tells only that the connection is closed. */
const withLastWords = (error: unknown, [transport]: Transport[]): unknown =>
  transport instanceof LocalServerTransport && transport.exitCode !== undefined
    ? new LocalServerError(error, transport.errorOutput)
    : error

/** Many sources that are marked "sse" speak streamable HTTP by now, and either kind may leave the other unanswered. */
function transportsFor(config: McpClientConfig): Transport[] {
  if (config.transport === 'stdio') return [new LocalServerTransport(config)]
  const { url, headers } = config
  const http = httpTransport(new URL(url), headers)
  return config.transport === 'sse'
    ? [new SSEClientTransport(new URL(url), { requestInit: { headers }, fetch: fetchWithLimit }), http]
    : [http]
}

/** An SSE session ends with its stream. Of streamable HTTP the library tells only in words that it has given up. */
const isLostForGood = (error: Error): boolean =>
  error instanceof SseError || error.message.startsWith('Maximum reconnection attempts')
