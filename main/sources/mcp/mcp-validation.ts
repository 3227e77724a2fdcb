/*
 * Tries out an MCP server before it is used and turns the outcome into one result that callers can
 * show. A remote server is judged by the agent program: its status decides, and only a connected
 * server is then asked for its tools over a second connection of our own. A local server is
 * started directly, asked for its tools and ended within one time limit. Failures become results
 * instead of exceptions, and both ways close what they opened before they answer.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../common/error-text'
import { parseError } from '../../../common/sessions/parse-error'
import type { TypedError } from '../../../common/sessions/typed-error'
import { query } from '../../../platform/agent-sdk'
import { listServerTools } from '../../../platform/agent-sdk/list-server-tools'
import type { McpServerStatus, RemoteServerConfig } from '../../../platform/agent-sdk/types'
import { findCommandCredentials, redactCommandText } from '../../../platform/journal/command-credentials'
import { getDefaultOptions } from '../../config/agent-program/default-options'
import { debug } from '../../logging/debug-logger'
import { blankOut } from '../blank-out'
import { layHeaders, signedAddress } from '../servers/api-request'
import { normalizeMcpUrl } from '../servers/server-entries'
import { type LocalServer, LocalServerTransport } from './local-server-transport'
import { DrellisMcpClient } from './mcp-client'

export interface McpValidationResult {
  success: boolean
  error?: string
  /** How the server stands, in the words of the agent SDK. */
  errorType?: Exclude<McpServerStatus['status'], 'connected'> | 'unknown'
  /**
   * For a remote server this is what the agent program reports; for a local one it is the command
   * and its redacted arguments.
   */
  serverInfo?: { name: string; version: string }
  /** The names of the tools, when they were listed. */
  tools?: string[]
  /** The known error behind the failure. */
  typedError?: TypedError
}

export interface RemoteServerToValidate {
  mcpUrl: string
  /** Anything but "sse" means HTTP. */
  mcpTransport?: string
  mcpHeaders?: Record<string, string>
  mcpAccessToken?: string
  /**
   * Wins over the OAuth token when both are given.
   */
  claudeApiKey?: string
  claudeOAuthToken?: string
  model: string
}

/**
 * The key under which the server is handed to the agent program, and by which its state is found
 * again.
 */
const TARGET = 'validation_target'

/** Checks whether the agent program gets on with a remote server. Never fails. */
export async function validateMcpConnection(target: RemoteServerToValidate): Promise<McpValidationResult> {
  const { mcpAccessToken, claudeApiKey, claudeOAuthToken, model } = target
  const address = signedAddress(target.mcpUrl)
  // Stays empty without a token, so that no "Bearer undefined" is sent.
  const bearer: Record<string, string> = mcpAccessToken ? { Authorization: `Bearer ${mcpAccessToken}` } : {}
  const server: RemoteServerConfig = {
    type: target.mcpTransport === 'sse' ? 'sse' : 'http',
    url: normalizeMcpUrl(address.url),
    headers: layHeaders(address.headers, target.mcpHeaders ?? {}, bearer),
  }
  // The query's messages are not read to an end here, so the abort in `finally` is what stops the
  // agent program.
  const abortController = new AbortController()
  try {
    const credentials = claudeApiKey
      ? { ANTHROPIC_API_KEY: claudeApiKey, CLAUDE_CODE_OAUTH_TOKEN: '' }
      : { CLAUDE_CODE_OAUTH_TOKEN: claudeOAuthToken, ANTHROPIC_API_KEY: '' }
    // What follows the defaults replaces them, so the target is the only entry in `mcpServers`.
    const options = { ...getDefaultOptions(credentials), model, abortController, mcpServers: { [TARGET]: server } }
    const states = await query({ prompt: '', options }).mcpStatus()
    const state = states.find(({ name }) => name === TARGET)
    if (!state) return { success: false, error: 'Server not found in status response', errorType: 'unknown' }
    // The `await` keeps the agent program running until the tools are listed, and lets the `catch`
    // below see a failure.
    if (state.status === 'connected') return await checkRemoteTools(server, state.serverInfo)
    // The second try has the type "http" and so can't come here again: there is one retry at most.
    if (server.type === 'sse' && state.status === 'failed') {
      // A turn gets on with such a source when its server speaks streamable HTTP.
      const overHttp = await validateMcpConnection({ ...target, mcpTransport: 'http' })
      // Success and "needs-auth" over HTTP both say more than the failed SSE attempt. If HTTP
      // fails as well, the error of the transport that was asked for is reported.
      if (overHttp.errorType !== 'failed') return overHttp
    }
    // A 401 that comes without a text of its own, for example, becomes "Authentication expired or
    // was revoked."
    const error = state.error || getValidationErrorMessage({ errorType: state.status })
    return { success: false, error, errorType: state.status }
  } catch (error) {
    return explainQueryFailure(error)
  } finally {
    abortController.abort()
  }
}

/** A server that can be reached but does not list its tools counts as good. */
async function checkRemoteTools(
  { type, url, headers }: RemoteServerConfig,
  serverInfo: McpValidationResult['serverInfo'],
): Promise<McpValidationResult> {
  const client = new DrellisMcpClient({ transport: type, url, headers })
  try {
    return withTools(await client.listTools(), serverInfo)
  } catch (error) {
    // The result then has no `tools` at all, which differs from an empty list of a server that
    // offers none.
    debug('WARNING: Could not list the tools:', errorText(error))
    return { success: true, serverInfo }
  } finally {
    await client.close().catch(() => {})
  }
}

/** The agent program is at fault, not the server. */
function explainQueryFailure(error: unknown): McpValidationResult {
  const typedError = parseError(error)
  return { success: false, error: typedError.message, errorType: 'unknown', typedError }
}

/** Starts a local server for a moment and lists its tools. Never fails. */
export async function validateStdioMcpConnection({
  timeout = 30_000,
  ...server
}: LocalServer & { timeout?: number }): Promise<McpValidationResult> {
  const { command } = server
  const args = server.args?.join(' ') ?? ''
  const transport = new LocalServerTransport(server)
  const client = new Client({ name: 'drellis-agent-validator', version: '1.0.0' })
  // One limit for start, handshake and listing together, not for each of them.
  const limit = AbortSignal.timeout(timeout)
  // The signal gives up the waiting request; closing the client also closes the transport beneath
  // it.
  limit.addEventListener('abort', () => void client.close().catch(() => {}))
  try {
    // The library's own time-out counts for each request; it must not come before the limit.
    const options = { signal: limit, timeout: 2 * timeout }
    await client.connect(transport, options)
    // The arguments are shown to people, so credentials in them are redacted first.
    return withTools(await listServerTools(client), { name: command, version: redactCommandText(args) })
  } catch (error) {
    const reason = explainStartFailure(error, command, limit, transport)
    // A server may repeat its arguments in its error output, so the credentials found in them are
    // blanked out of the reason too.
    return { success: false, error: blankOut(reason, findCommandCredentials(args)), errorType: 'failed' }
  } finally {
    // After the limit this is a second close. A failure here must not replace the result.
    await client.close().catch(() => {})
  }
}

function explainStartFailure(
  failure: unknown,
  command: string,
  limit: AbortSignal,
  { errorOutput, exitCode }: LocalServerTransport,
): string {
  const output = errorOutput.trim()
  // Undefined means that the process has not ended.
  const hasEnded = exitCode !== undefined
  const systemText = failure instanceof Error ? failure.message : String(failure)
  // Once the process has ended, its own output says more than the broken connection does. Exit
  // code 3 without output gives "Process exited with code 3"; while it still runs, the text of the
  // failure counts.
  const reason = hasEnded ? output || `Process exited with code ${exitCode}` : systemText
  // The order matters: a missing command or permission is named even if the limit has passed
  // meanwhile. The reason may also be the server's output, so the same words match there.
  if (/ENOENT|not found/.test(reason)) {
    return `Command not found: "${command}". Install the required dependency and try again.`
  }
  if (/EACCES|permission denied/.test(reason)) return `Permission denied running "${command}". Check file permissions.`
  if (limit.aborted || reason.includes('Timeout')) {
    return 'Server startup timeout. The process may be hanging or waiting for input.'
  }
  // Only the first line is kept: "bad port" and "more" on two lines give "Process error: bad
  // port".
  return output ? `Process error: ${output.split('\n')[0]}` : reason
}

/** Names that the model's API refuses are no fault: the model gets others in their place. */
const withTools = (tools: Tool[], serverInfo: McpValidationResult['serverInfo']): McpValidationResult => ({
  success: true,
  serverInfo,
  tools: tools.map(({ name }) => name),
})

export function getValidationErrorMessage({ error, errorType }: Pick<McpValidationResult, 'error' | 'errorType'>) {
  // An empty text counts as none and falls through to the status.
  if (error) return error
  switch (errorType) {
    case 'failed':
      return 'Server unreachable - check the URL and your network.'
    case 'needs-auth':
      return 'Authentication expired or was revoked.'
    case 'pending':
      return 'Connection is still pending - try again.'
    default:
      return 'Connection failed - check source configuration.'
  }
}
