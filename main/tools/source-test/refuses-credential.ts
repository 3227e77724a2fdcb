/*
 * Decides whether a service turns down the credential stored for a source. An API source goes
 * through the full connection test, an MCP source through a single request whose status is read.
 * Just 401 and 403 count as a refusal; timeouts, network errors and other statuses give false.
 */
import type { LoadedSource } from '../../../common/sources/source-types'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { fetchApi } from '../../sources/servers/api-fetch'
import { layHeaders } from '../../sources/servers/api-request'
import { AUTH_FAILED, testApiConnection } from './api-probe'
import { signInHeaders } from './mcp-check'

const ANSWER_MS = 10_000

/** Asks the service itself whether it takes the stored credential. One that can't be reached has refused nothing. */
export async function refusesCredential(source: LoadedSource): Promise<boolean> {
  const whole = await getSourceCredentialManager().hydratePrivateConfig(source)
  const { type, api, mcp } = whole.config
  if (type === 'mcp') return mcp?.transport !== 'stdio' && mcp?.url !== undefined && refusesGreeting(whole, mcp.url)
  // An API's bare address says nothing about keys.
  if (type !== 'api' || !api?.testEndpoint) return false
  // A section without an error gives undefined here, which the comparison turns into false.
  return (await testApiConnection(whole)).error?.startsWith(AUTH_FAILED) === true
}

async function refusesGreeting(source: LoadedSource, url: string): Promise<boolean> {
  // An SSE server is opened with GET, and `fetch` throws on a GET with a body, so the greeting is
  // left out for it.
  const isEventStream = source.config.mcp?.transport === 'sse'
  const headers = { accept: 'application/json, text/event-stream', 'content-type': 'application/json' }
  const params = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'korvane', version: '1' } }
  const greeting = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params })
  try {
    const response = await fetchApi(new URL(url), {
      method: isEventStream ? 'GET' : 'POST',
      headers: new Headers(layHeaders(headers, source.config.mcp?.headers ?? {}, await signInHeaders(source))),
      ...(!isEventStream && { body: greeting }),
      signal: AbortSignal.timeout(ANSWER_MS),
    })
    // An event stream could stay open for long, and the status is already known.
    await response.body?.cancel()
    return response.status === 401 || response.status === 403
  } catch {
    return false
  }
}
