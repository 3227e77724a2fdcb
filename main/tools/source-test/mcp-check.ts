/*
 * Tests an MCP source by connecting to it and reports the tools and server name it finds. The
 * transport decides the path: a stdio source has its command started, another is reached at its
 * URL with the configured and the sign-in headers. Error texts are blanked of environment or
 * header values before they enter the report. `signInHeaders` also serves `refusesCredential`, so
 * both ask with the same credential.
 */
import type { LoadedSource, McpSourceConfig } from '../../../common/sources/source-types'
import { blankOut } from '../../sources/blank-out'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import type { McpValidationResult } from '../../sources/mcp/mcp-validation'
import { layHeaders } from '../../sources/servers/api-request'
import { checkRemoteServer } from '../remote-server-check'
import { type ConnectionSection, connected, failed } from './check-section'
import { parseCredentialRecord } from './credential-record'

const MAX_TOOL_EXAMPLES = 5

export async function testMcpConnection(source: LoadedSource): Promise<ConnectionSection> {
  const { mcp } = source.config
  // A stdio source is settled within this branch: without a command it fails, even if it has a
  // URL.
  if (mcp?.transport === 'stdio') {
    if (mcp.command) return testLocalServer({ ...mcp, command: mcp.command })
    return failed('No command configured', '✗ No command configured for stdio MCP source')
  }
  if (mcp?.url) return testRemoteServer(source, { ...mcp, url: mcp.url })
  return failed('No MCP URL or command configured', '✗ No MCP URL or command configured')
}

async function testLocalServer({
  command,
  args = [],
  env,
}: McpSourceConfig & { command: string }): Promise<ConnectionSection> {
  const head = `ℹ Testing stdio MCP: ${command}`
  // Loaded only now: the MCP library would hold back the start.
  const { validateStdioMcpConnection } = await import('../../sources/mcp/mcp-validation')
  const result = await validateStdioMcpConnection({ command, args, env })
  if (!result.success) {
    // A server may print its environment when it fails, and the values can be secrets.
    const error = blankOut(result.error || 'MCP validation failed', Object.values(env ?? {}))
    return failed(error, head, `✗ ${error}`)
  }
  const { tools = [] } = result
  // Seven tools show the first five and an ellipsis, three are all listed, and an empty list
  // leaves the line out.
  const examples = tools.slice(0, MAX_TOOL_EXAMPLES).join(', ')
  return connected(
    head,
    '✓ MCP server started successfully',
    ...toolCount(result),
    ...(tools.length > MAX_TOOL_EXAMPLES ? [`  Examples: ${examples}, ...`] : examples ? [`  Tools: ${examples}`] : []),
    ...serverName(result),
  )
}

/** An open question of sign-in is no failure of the connection. */
async function testRemoteServer(
  source: LoadedSource,
  { url, transport, authType, headers = {} }: McpSourceConfig & { url: string },
): Promise<ConnectionSection> {
  const head = `ℹ Testing MCP server: ${url}`
  const mcpHeaders = layHeaders(headers, await signInHeaders(source))
  const result = await checkRemoteServer({ mcpUrl: url, mcpTransport: transport, mcpHeaders })
  if (result.success) {
    return connected(head, '✓ MCP server connected', ...toolCount(result), ...serverName(result))
  }
  // The server answered, so the section passes with a warning line. The hint names the sign-in
  // tool for OAuth sources alone.
  if (result.errorType === 'needs-auth') {
    const hint = authType === 'oauth' ? ['  Use source_oauth_trigger to authenticate'] : []
    return connected(head, '⚠ MCP server requires authentication', ...hint)
  }
  const error = blankOut(result.error || 'MCP connection failed', Object.values(mcpHeaders))
  return failed(error, head, `✗ ${error}`)
}

/** The headers that the agent's own connection signs in with. Without them the server tells what it needs. */
export async function signInHeaders(source: LoadedSource): Promise<Record<string, string>> {
  const { authType, headerNames = [] } = source.config.mcp ?? {}
  const token = await getSourceCredentialManager()
    .getToken(source)
    .catch(() => null)
  // A token that is missing or can't be read gives no headers, and the request goes out without
  // sign-in.
  if (!token) return {}
  // Here the token is a JSON object of header names and values. If it doesn't parse, nothing is
  // sent rather than the raw text as a bearer token.
  if (headerNames.length > 0) return parseCredentialRecord(token) ?? {}
  // An `authType` that is not set still sends the token as a bearer.
  return authType === 'none' ? {} : { Authorization: `Bearer ${token}` }
}

/**
 * An empty list is reported as 0 tools; the line is missing only when the result has no list.
 */
const toolCount = ({ tools }: McpValidationResult): string[] => (tools ? [`  Tools available: ${tools.length}`] : [])

const serverName = ({ serverInfo }: McpValidationResult): string[] =>
  serverInfo ? [`  Server: ${serverInfo.name} v${serverInfo.version || 'unknown'}`] : []
