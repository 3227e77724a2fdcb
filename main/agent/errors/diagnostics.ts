/*
 * Turns the bare failure of the agent program's process into an error code and a few readable
 * lines. Checks of the endpoint and of the credential run side by side, each under a time limit
 * that also catches its errors. A check attaches a code only when it has found a definite cause.
 * The first code in the order of the checks wins, and without one the result is 'program_failed'.
 */
import { isAnthropicProvider, type LlmConnection } from '../../../common/config/llm-connection'
import { errorText } from '../../../common/error-text'
import type { ErrorCode } from '../../../common/sessions/error-definitions'
import { validateAnthropicConnection } from '../../config/agent-program/connection-test'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connections'
import { requestProvider } from '../provider-request'

export interface ErrorDiagnosticsInput {
  authType?: 'api_key' | 'oauth_token'
  /** What the agent program left behind: its error output, else the message of the failure. */
  rawError: string
  /**
   * Without it the checks for Anthropic run.
   */
  providerType?: string
  /**
   * Used for the endpoint check only; the key is tested against the base URL stored in the
   * connection.
   */
  baseUrl?: string
  /** The session's own connection; the default one is examined without it. */
  connectionSlug?: string
}

export interface ErrorDiagnosticsResult {
  code: ErrorCode
  /** One line for each check, then the raw error. */
  details: string[]
}

interface CheckResult {
  detail: string
  /** Only for a cause that is certain. */
  code?: ErrorCode
}

/**
 * Has no code, so slowness alone never decides the result.
 */
const TIMED_OUT: CheckResult = { detail: '? Check: Timeout' }
const RAW_ERROR_LENGTH = 200

/** Looks for the reason why the agent program failed as a process. Takes 5 seconds at most and never fails. */
export async function runErrorDiagnostics(input: ErrorDiagnosticsInput): Promise<ErrorDiagnosticsResult> {
  const { authType, rawError, providerType, baseUrl } = input
  const checks: Promise<CheckResult>[] = []
  if (!providerType || isAnthropicProvider(providerType)) {
    // The request gives up by itself after 3000 ms and then reports a network error. The limit of
    // 4000 ms is the outer net, and its result carries no code.
    checks.push(within(4000, 'API endpoint', () => checkApiAvailability(baseUrl)))
    // Called inside the check, so that a failing lookup is caught there and becomes a line of the
    // report.
    const slug = () => input.connectionSlug ?? getDefaultLlmConnection()
    if (authType === 'api_key') checks.push(within(5000, 'API key', () => checkApiKey(slug())))
    if (authType === 'oauth_token') checks.push(within(5000, 'OAuth token', () => checkOAuthToken(slug())))
  }
  // The results keep the order of the checks, whichever finishes first, and no check rejects.
  const results = await Promise.all(checks)

  const isLong = rawError.length > RAW_ERROR_LENGTH
  const details = [
    ...results.map(({ detail }) => detail),
    `Raw error: ${rawError.slice(0, RAW_ERROR_LENGTH)}${isLong ? '...' : ''}`,
  ]
  // An endpoint that answers 503 thus outranks a missing key, because its check comes first.
  return { code: results.find(({ code }) => code)?.code ?? 'program_failed', details }
}

/** The same choice that the agent program makes. */
export const endpointOf = (baseUrl?: string): string =>
  baseUrl?.trim() ||
  process.env.ANTHROPIC_BASE_URL?.trim() ||
  process.env.KORVANE_MODEL_API_URL?.trim() ||
  'https://api.anthropic.com'

/** A check that breaks or takes too long accuses nobody. */
async function within(
  milliseconds: number,
  name: string,
  check: () => CheckResult | Promise<CheckResult>,
): Promise<CheckResult> {
  let timer: NodeJS.Timeout | undefined
  // The race only stops waiting; a check that is too slow goes on in the background and its result
  // is dropped.
  const timeout = new Promise<CheckResult>(resolve => {
    timer = setTimeout(resolve, milliseconds, TIMED_OUT)
  })
  try {
    return await Promise.race([check(), timeout])
  } catch (error) {
    return { detail: `✓ ${name}: Check failed (${errorText(error)})` }
  } finally {
    // A timer left running could keep the process alive for up to 5 seconds.
    clearTimeout(timer)
  }
}

async function checkApiAvailability(baseUrl?: string): Promise<CheckResult> {
  try {
    const url = `${endpointOf(baseUrl).replace(/\/+$/, '')}/v1/models`
    const { status } = await requestProvider(url, { method: 'HEAD', timeout: 3000 })
    // Even a 401 or 404 proves that something answers. The request carries no credentials, so a
    // refusal says nothing about the key.
    if (status < 500) return { detail: `✓ API endpoint: Reachable (${status})` }
    return { detail: `✗ API endpoint: Service error (${status})`, code: 'service_unavailable' }
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError') {
      return { detail: '✗ API endpoint: Timeout', code: 'network_error' }
    }
    // Only known signs of a lost connection count as a network error. Other failures are mentioned
    // without a code.
    const message = errorText(error)
    return /ECONNREFUSED|ENOTFOUND|fetch failed/.test(message)
      ? { detail: `✗ API endpoint: Unreachable (${message})`, code: 'network_error' }
      : { detail: `✓ API endpoint: Unknown (${message})` }
  }
}

async function checkApiKey(slug: string | null): Promise<CheckResult> {
  const connection = slug ? getLlmConnection(slug) : null
  const key = slug ? await getCredentialManager().getLlmApiKey(slug) : null
  // Endpoints of one's own often want no key, and the session works without.
  if (!key && connection?.baseUrl) return { detail: '✓ API key: None needed' }
  // Comes after the exception above, so only a connection without its own base URL is blamed for a
  // missing key.
  if (!key) return { detail: '✗ API key: Not found', code: 'invalid_credentials' }
  if (!connection?.defaultModel) return { detail: '✓ API key: Validation skipped (no configured model)' }
  return validateApiKey(connection, connection.defaultModel, key)
}

/**
 * The failures that say something about the credential or the account. Others, such as an
 * overloaded provider, must not make a good key look refused.
 */
const ABOUT_ACCOUNT: readonly (ErrorCode | undefined)[] = [
  'invalid_api_key',
  'expired_oauth_token',
  'access_denied',
  'billing_error',
]

async function validateApiKey({ authType, baseUrl }: LlmConnection, model: string, key: string): Promise<CheckResult> {
  const credential = authType === 'bearer_token' ? { oauthToken: key } : { apiKey: key }
  const { success, code } = await validateAnthropicConnection({ model, baseUrl: baseUrl || undefined, ...credential })
  if (success) return { detail: '✓ API key: Valid' }
  // A failure without a code is not in the list either and counts as skipped.
  return ABOUT_ACCOUNT.includes(code)
    ? { detail: `✗ API key: Refused (${code})`, code }
    : { detail: `✓ API key: Validation skipped (${code})` }
}

async function checkOAuthToken(slug: string | null): Promise<CheckResult> {
  // Looks only for a stored token; whether it has expired is not tested here.
  const tokens = slug ? await getCredentialManager().getLlmOAuth(slug) : null
  if (tokens?.accessToken) return { detail: '✓ OAuth token: Present' }
  return { detail: '✗ OAuth token: Not found', code: 'invalid_credentials' }
}
