/*
 * Links an SDK client to a tool server in the same process through a pair of in-memory transports,
 * so that no socket or child process is needed. Listing and calling both open the link first, then
 * hand the client to shared helpers.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import type { Result, Tool } from '@modelcontextprotocol/sdk/types.js'
import type { ToolServer } from '../../../platform/agent-sdk/in-process-server'
import { listServerTools } from '../../../platform/agent-sdk/list-server-tools'
import { requestToolCall, type ToolClient } from './tool-requests'

/** The client of an API source, whose tool server runs in this process. */
export class ApiSourcePoolClient implements ToolClient {
  private readonly client = new Client({ name: 'drellis-pool-api-source', version: '1.0.0' })
  private connection: Promise<void> | undefined

  constructor(private readonly server: ToolServer) {}

  async listTools(): Promise<Tool[]> {
    await this.connect()
    return listServerTools(this.client)
  }

  async callTool(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<Result> {
    await this.connect()
    return requestToolCall(this.client, name, input, signal)
  }

  async close(): Promise<void> {
    await this.client.close().catch(() => {})
  }

  private connect(): Promise<void> {
    // Keeps the promise itself, so that calls which overlap wait for one link.
    this.connection ??= this.open()
    return this.connection
  }

  private async open(): Promise<void> {
    const [clientEnd, serverEnd] = InMemoryTransport.createLinkedPair()
    // The server must listen first: the client's connect waits for its answer to the handshake.
    await this.server.connect(serverEnd)
    await this.client.connect(clientEnd)
  }
}
