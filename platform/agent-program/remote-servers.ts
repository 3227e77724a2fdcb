/*
 * Connects to the tool servers of a query, lists their tools and passes calls on to them.
 * `connectRemoteServers` tries them in parallel and turns each outcome into a status; those that
 * answer are kept by name in a map that the returned object's methods share. A failed server
 * therefore shows up only in the status, has no tools and rejects calls. Whoever holds the object
 * has to call `close` to end the connections.
 */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { APP_VERSION, App_Name } from '../../common/app-constants'
import { errorText } from '../../common/error-text'
import { strangersText } from '../../common/strangers-text'
import type { ToolDescription } from '../agent-sdk/in-process-server'
import { listServerTools } from '../agent-sdk/list-server-tools'
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { McpServerStatus, RemoteServerConfig, StdioServerConfig } from '../agent-sdk/types'
import { toolServerEnvironment } from '../child-environment'

/**
 * In milliseconds, like the other two. It limits the handshake; the listing of tools that follows
 * isn't given this value.
 */
const CONNECT_MS = 30_000
/** Counted anew with every sign of progress. */
const CALL_MS = 10 * 60_000
/**
 * The longest that `close` waits for servers to end their connections.
 */
const GOODBYE_MS = 1_000

interface ConnectedServer {
  client: Client
  tools: ToolDescription[]
}

/** The tool servers that this program talks to by itself. */
export interface RemoteServers {
  /** Of every server of the query, in the given order. */
  status: McpServerStatus[]
  /**
   * Empty for a name that is unknown, failed to connect or belongs to a server of type `sdk`.
   */
  toolsOf(key: string): ToolDescription[]
  /**
   * Rejects when there is no connection under this key.
   */
  callTool(key: string, tool: string, input: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult>
  /**
   * Resolves even if a server fails to close or takes too long.
   */
  close(): Promise<void>
}

/** Tries every server once, all at the same time. One that fails takes nothing from the others. */
export async function connectRemoteServers(
  servers: ProgramOptions['mcpServers'],
  env: NodeJS.ProcessEnv,
): Promise<RemoteServers> {
  // Filled in the order in which servers answer, whereas `Promise.all` keeps the status list in
  // the order of the configuration.
  const connected = new Map<string, ConnectedServer>()
  const status = await Promise.all(
    Object.entries(servers).map(async ([name, config]): Promise<McpServerStatus> => {
      // Counts as connected without an attempt and never enters the map, so `toolsOf` and
      // `callTool` don't serve it.
      if (config.type === 'sdk') return { name, status: 'connected' }
      try {
        const server = await connect(config, env)
        connected.set(name, server)
        const info = server.client.getServerVersion()
        return { name, status: 'connected', serverInfo: info && { name: info.name, version: info.version } }
      } catch (error) {
        const text = errorText(error)
        return isSignInNeeded(error) ? { name, status: 'needs-auth' } : { name, status: 'failed', error: text }
      }
    }),
  )
  return {
    status,
    toolsOf: key => connected.get(key)?.tools ?? [],
    async callTool(key, tool, input, signal) {
      const client = connected.get(key)?.client
      if (!client) throw new Error(`The tool server ${key} is not connected.`)
      // The empty `onprogress` has a purpose: the client asks a server for progress messages only
      // when a handler is given, and without them nothing would reset the timeout.
      const options = { signal, timeout: CALL_MS, resetTimeoutOnProgress: true, onprogress: () => {} }
      // Without a schema of its own the client answers with this type.
      return (await client.callTool({ name: tool, arguments: input }, undefined, options)) as CallToolResult
    },
    async close() {
      // `allSettled` keeps one failing client from hiding the others. The timer is unreferenced so
      // that it can't keep the process alive once all are closed.
      const closed = Promise.allSettled([...connected.values()].map(({ client }) => client.close()))
      await Promise.race([closed, new Promise(resolve => setTimeout(resolve, GOODBYE_MS).unref())])
    },
  }
}

async function connect(
  config: RemoteServerConfig | StdioServerConfig,
  env: NodeJS.ProcessEnv,
): Promise<ConnectedServer> {
  // Most queries have no such server; they start faster without the library.
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
  const client = new Client({ name: App_Name.toLowerCase(), version: APP_VERSION })
  try {
    await client.connect(await transportFor(config, env), { timeout: CONNECT_MS })
    // A server that announces no tools may reject the request to list them, which would make a
    // working connection look failed.
    return { client, tools: client.getServerCapabilities()?.tools ? await listTools(client) : [] }
  } catch (error) {
    // A failure in the handshake or the listing can leave a process or connection behind. An error
    // while closing is swallowed so that the caller sees the first one.
    await client.close().catch(() => {})
    throw error
  }
}

async function transportFor(
  config: RemoteServerConfig | StdioServerConfig,
  env: NodeJS.ProcessEnv,
): Promise<Transport> {
  switch (config.type) {
    case 'http': {
      const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
      return new StreamableHTTPClientTransport(new URL(config.url), { requestInit: { headers: config.headers } })
    }
    case 'sse': {
      const { SSEClientTransport } = await import('@modelcontextprotocol/sdk/client/sse.js')
      return new SSEClientTransport(new URL(config.url), { requestInit: { headers: config.headers } })
    }
    // The server's own `env` is spread last and so wins over variables of the same name from the
    // program's environment.
    case 'stdio': {
      const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js')
      return new StdioClientTransport({
        command: config.command,
        args: config.args,
        env: { ...toolServerEnvironment(env), ...config.env },
        // What servers chat about on their error output is no failure of this program.
        stderr: 'ignore',
      })
    }
  }
}

async function listTools(client: Client): Promise<ToolDescription[]> {
  const tools = await listServerTools(client)
  // The reviver visits every level of the schema, so descriptions of nested parameters go through
  // `strangersText` too. The check for a string spares a parameter that is itself called
  // `description`, since its value is a schema object.
  return tools.map(({ name, description = '', inputSchema, annotations }) => ({
    name,
    description: strangersText(description),
    inputSchema: JSON.parse(JSON.stringify(inputSchema), (key, value) =>
      key === 'description' && typeof value === 'string' ? strangersText(value) : value,
    ),
    annotations,
  }))
}

/**
 * Compares the name of the error, because the class belongs to a library that is loaded only on
 * demand. The last test catches errors that mention the status in their text alone: "HTTP 401"
 * matches, "14012" doesn't.
 */
function isSignInNeeded(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  return error.name === 'UnauthorizedError' || ('code' in error && error.code === 401) || /\b401\b/.test(error.message)
}
