/*
 * Sends one request to an API source and turns the answer into a section of the test report. With
 * a stored credential the request carries it as the source's configuration demands; without one,
 * the probe asks merely whether the address answers. A status that proves neither success nor
 * refusal is reported as unclear, not as an error. `refusesCredential` builds on the error text
 * that comes out of here.
 */
import type { ApiSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import { blankOut } from '../../sources/blank-out'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { fetchApi } from '../../sources/servers/api-fetch'
import {
  type ApiCredential,
  credentialHeaders,
  credentialQueries,
  endpointUrl,
  layHeaders,
  signedAddress,
  withQueries,
} from '../../sources/servers/api-request'
import { buildAuth } from '../../sources/servers/server-builder'
import { failureReason } from '../tool-result'
import { type ConnectionSection, connected, failed, unclear } from './check-section'
import { parseCredentialRecord } from './credential-record'

const PROBE_TIMEOUT_MS = 10_000
/**
 * `refusesCredential` recognizes a refused key by this beginning of the error, so the text must
 * stay in front of the status.
 */
export const AUTH_FAILED = 'Auth failed'

export async function testApiConnection(source: LoadedSource): Promise<ConnectionSection> {
  const { api: given, isAuthenticated } = source.config
  // Both checks come first, so that the steps below work on an address that parses.
  if (!given?.baseUrl) return failed('No base URL', '✗ No API base URL configured')
  if (!URL.canParse(given.baseUrl)) return failed('Invalid base URL', `✗ No web address: ${given.baseUrl}`)
  const { url: baseUrl, headers } = signedAddress(given.baseUrl)
  const api = { ...given, baseUrl, defaultHeaders: layHeaders(headers, given.defaultHeaders ?? {}) }
  const url = endpointUrl(baseUrl, api.testEndpoint?.path ?? '')
  if (isAuthenticated && api.authType !== 'none') {
    const manager = getSourceCredentialManager()
    // A token that can't be read counts as none. The basic probe then runs and mentions the
    // missing credentials if the service asks for them.
    const token = await manager.getToken(source).catch(() => null)
    const credential = token && (await manager.getApiCredential(source))
    if (token && credential) return testApiConnectionWithAuth(api, url, token, credential)
  }
  return testApiConnectionBasic(api, url, isAuthenticated)
}

/** The credential is sent as the source's tool sends it: a test that passes says that the tool works. */
async function testApiConnectionWithAuth(
  api: ApiSourceConfig,
  url: URL,
  token: string,
  credential: ApiCredential,
): Promise<ConnectionSection> {
  const { authType, headerName, headerNames = [], testEndpoint } = api
  // Several header names without a single `headerName` need a token that is a JSON object of
  // values. Any other token fails here, before a request is made.
  if (authType === 'header' && !headerName && headerNames.length > 0 && !parseCredentialRecord(token)) {
    const example = `{"${headerNames[0]}": "value"}`
    return failed(
      `Expected JSON token like ${example} but got non-JSON string`,
      '✗ Multi-header auth requires JSON token with header values',
    )
  }
  const auth = buildAuth(api)
  // Some services refuse the best key when a header of the source is missing.
  const headers = layHeaders(api.defaultHeaders ?? {}, testEndpoint?.headers ?? {}, credentialHeaders(auth, credential))
  // In a query the token appears encoded, `a b` as `a%20b`, and an error may quote it that way.
  // Both forms are blanked out below.
  const queryValue = encodeURIComponent(token)
  let status: number
  let isSuccess: boolean
  try {
    const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS)
    const response = await fetchApi(withQueries(url, credentialQueries(auth, credential)), {
      method: testEndpoint?.method ?? 'GET',
      headers: new Headers(headers),
      signal,
    })
    // The status is enough; cancelling the body frees the connection without reading it.
    await response.body?.cancel()
    ;({ status, ok: isSuccess } = response)
  } catch (error) {
    // Errors about a broken address or header quote it, and the report is stored and read by the model.
    const message = blankOut(networkFailure(error), [...Object.values(headers), queryValue, token])
    // The timeout signal fails with a message that the operation was aborted, which is how it is
    // told from other failures.
    const hint = message.includes('abort') ? ['  Request timed out after 10 seconds'] : []
    return failed(message, `✗ Connection failed: ${message}`, ...hint)
  }
  if (isSuccess) return connected('✓ API connection successful (authenticated)', `  Status: ${status}`)
  if (status === 401 || status === 403) {
    return failed(
      `${AUTH_FAILED}: ${status}`,
      `✗ API returned ${status} (credentials invalid or expired)`,
      '  Re-authenticate the source to refresh credentials',
    )
  }
  // A 404 or, say, a 500 says nothing certain about the credential, so neither carries an error.
  return status === 404 ? notFound(api) : unclear(`⚠ API returned ${status}`)
}

/** Asks for no more than an answer. */
async function testApiConnectionBasic(
  api: ApiSourceConfig,
  url: URL,
  isAuthenticated?: boolean,
): Promise<ConnectionSection> {
  let response: Response
  try {
    const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS)
    // Some servers refuse HEAD with 405 and are asked again with GET. Both requests share one
    // signal, so together they have ten seconds.
    response = await fetch(url, { method: 'HEAD', signal })
    if (response.status === 405) response = await fetch(url, { signal })
    await response.body?.cancel()
  } catch {
    return failed(
      'Connection failed',
      `✗ Cannot reach API endpoint (${api.baseUrl})`,
      '  Check if the URL is correct and the service is running',
    )
  }
  const { status, ok: isSuccess } = response
  if (isSuccess) return connected(`✓ API endpoint reachable (${url})`)
  // Without credentials, a refusal still proves that something answers at this address, so it
  // counts as connected.
  if (status === 401 || status === 403) {
    return connected(
      `⚠ API returned ${status} (authentication required)`,
      isAuthenticated
        ? '  Source is marked authenticated but credentials could not be retrieved'
        : '  Authenticate the source to test with credentials',
    )
  }
  if (status !== 404) return unclear(`⚠ API returned ${status}`)
  // Without a configured test endpoint the bare base address was asked, where a 404 is common. The
  // hint then is to configure one.
  return api.testEndpoint
    ? notFound(api)
    : unclear(...notFound(api).lines, '  Consider adding testEndpoint configuration')
}

const notFound = ({ testEndpoint }: ApiSourceConfig): ConnectionSection =>
  unclear(
    '⚠ API returned 404 (endpoint not found)',
    ...(testEndpoint ? [`  Check if testEndpoint.path is correct: ${testEndpoint.path}`] : []),
  )

/** What `fetch` says itself is only that it failed. */
const networkFailure = (error: unknown): string =>
  (error instanceof Error && error.cause instanceof Error && error.cause.message) || failureReason(error)
