import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { Result, Tool } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../common/error-text'
import { type LocalServer, LocalServerTransport } from './local-server-transport'
import { requestToolCall, requestTools, type ToolClient } from './tool-requests'

export type McpClientConfig =
  { transport: 'http'; url: string; headers?: Record<string, string> } | ({ transport: 'stdio' } & LocalServer)

/** One connection to one MCP server. It is not opened again once it is closed or has failed. */
export class DrellisMcpClient implements ToolClient {
  private readonly client = new Client({ name: 'drellis-agent', version: '1.0.0' })
  private connection: Promise<void> | undefined

  constructor(private readonly config: McpClientConfig) {}

  connect(): Promise<void> {
    this.connection ??= this.open()
    return this.connection
  }

  async listTools(): Promise<Tool[]> {
    await this.connect()
    return requestTools(this.client)
  }

  async callTool(name: string, input: Record<string, unknown>): Promise<Result> {
    await this.connect()
    return requestToolCall(this.client, name, input)
  }

  close(): Promise<void> {
    return this.client.close()
  }

  private async open(): Promise<void> {
    await this.client.connect(transportFor(this.config))
    try {
      await requestTools(this.client)
    } catch (error) {
      await this.close().catch(() => {})
      throw new Error(`MCP connection failed health check: ${errorText(error)}`, { cause: error })
    }
  }
}

const transportFor = (config: McpClientConfig): Transport =>
  config.transport === 'stdio'
    ? new LocalServerTransport(config)
    : new StreamableHTTPClientTransport(new URL(config.url), { requestInit: { headers: config.headers } })
