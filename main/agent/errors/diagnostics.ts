import { isAnthropicProvider, type LlmConnection } from '../../../common/config/llm-connection'
import { errorText } from '../../../common/error-text'
import type { ErrorCode } from '../../../common/sessions/typed-error'
import { getProviderLabel, includesAny } from '../../../platform/agent-sdk/errors/error-vocabulary'
import { getLastApiError } from '../../../platform/agent-sdk/side-files/session-side-files'
import { validateAnthropicConnection } from '../../config/agent-program/connection-test'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connections'
import { requestProvider } from '../provider-request'

export interface ErrorDiagnosticsInput {
  authType?: 'api_key' | 'oauth_token'
  /** What the agent program left behind: its error output, else the message of the failure. */
  rawError: string
  providerType?: string
  baseUrl?: string
  /** The session's own connection; the default one is examined without it. */
  connectionSlug?: string
  /** Where the session's agent program reports API errors. */
  sessionFolder?: string
}

interface Verdict {
  code: ErrorCode
  title: string
  message: string
}

export interface ErrorDiagnosticsResult extends Verdict {
  /** One line for each check, then the raw error. */
  details: string[]
}

interface CheckResult {
  detail: string
  /** Only for a cause that is certain. */
  verdict?: Verdict
}

const TIMED_OUT: CheckResult = { detail: '? Check: Timeout' }
const RAW_ERROR_LENGTH = 200

/** Looks for the reason why the agent program failed as a process. Takes 5 seconds at most and never fails. */
export async function runErrorDiagnostics(input: ErrorDiagnosticsInput): Promise<ErrorDiagnosticsResult> {
  const { authType, rawError, providerType, baseUrl, sessionFolder } = input
  const label = getProviderLabelFromType(providerType, baseUrl)
  const checks = [within(1000, 'API error', () => checkCapturedApiError(label, sessionFolder))]
  if (!providerType || isAnthropicProvider(providerType)) {
    checks.push(within(4000, getProviderLabel(endpointOf(baseUrl)), () => checkApiAvailability(baseUrl)))
    const slug = () => input.connectionSlug ?? getDefaultLlmConnection()
    if (authType === 'api_key') checks.push(within(5000, 'API key', () => checkApiKey(slug(), label)))
    if (authType === 'oauth_token') checks.push(within(5000, 'OAuth token', () => checkOAuthToken(slug(), label)))
  }
  const results = await Promise.all(checks)

  const isLong = rawError.length > RAW_ERROR_LENGTH
  const details = [
    ...results.map(({ detail }) => detail),
    `Raw error: ${rawError.slice(0, RAW_ERROR_LENGTH)}${isLong ? '...' : ''}`,
  ]
  const verdict = results.find(result => result.verdict)?.verdict ?? {
    code: 'service_unavailable',
    title: 'Service Unavailable',
    message: `The ${label} service is experiencing issues. All credentials appear valid. Try again in a moment.`,
  }
  return { ...verdict, details }
}

const PROVIDER_LABELS: ReadonlyMap<string, string> = new Map([
  ['anthropic', 'Anthropic'],
  ['anthropic_compatible', 'Anthropic Compatible'],
  ['openai_compatible', 'OpenAI Compatible'],
  ['local_openai_compatible', 'Local Model'],
  ['pi', 'Removed legacy provider'],
  ['pi_compat', 'Removed legacy provider'],
])

const getProviderLabelFromType = (providerType?: string, baseUrl?: string): string =>
  PROVIDER_LABELS.get(providerType ?? '') ?? getProviderLabel(endpointOf(baseUrl))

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
  const timeout = new Promise<CheckResult>(resolve => {
    timer = setTimeout(resolve, milliseconds, TIMED_OUT)
  })
  try {
    return await Promise.race([check(), timeout])
  } catch (error) {
    return { detail: `✓ ${name}: Check failed (${errorText(error)})` }
  } finally {
    clearTimeout(timer)
  }
}

function checkCapturedApiError(label: string, sessionFolder?: string): CheckResult {
  const error = getLastApiError(sessionFolder)
  if (!error) return { detail: '✓ API error: None captured' }
  const { status, message } = error
  const verdict = verdictOnStatus(status, message, label)
  return verdict
    ? { detail: `✗ API error: ${status} ${message}`, verdict }
    : { detail: `✓ API error: ${status} - ${message}` }
}

function verdictOnStatus(status: number, message: string, label: string): Verdict | undefined {
  if (status === 402) {
    return {
      code: 'billing_error',
      title: 'Payment Required',
      message: message || `Your ${label} account has a billing issue.`,
    }
  }
  if (status === 401) {
    return {
      code: 'invalid_credentials',
      title: 'Invalid Credentials',
      message: message || 'Your API credentials are invalid or expired.',
    }
  }
  if (status === 429) {
    return {
      code: 'rate_limited',
      title: 'Rate Limited',
      message: 'Too many requests. Please wait a moment before trying again.',
    }
  }
  if (status < 500) return undefined
  return {
    code: 'service_unavailable',
    title: `${label} Service Error`,
    message: `The ${label} API returned an error (${status}). This is usually temporary.`,
  }
}

async function checkApiAvailability(baseUrl?: string): Promise<CheckResult> {
  const endpoint = endpointOf(baseUrl)
  const label = getProviderLabel(endpoint)
  const unreachable: Verdict = {
    code: 'service_unavailable',
    title: `${label} Unreachable`,
    message: `Cannot connect to ${label}. Check your internet connection.`,
  }
  try {
    const url = `${endpoint.replace(/\/+$/, '')}/v1/models`
    const { status } = await requestProvider(url, { method: 'HEAD', timeout: 3000 })
    if (status < 500) return { detail: `✓ ${label}: Reachable (${status})` }
    return {
      detail: `✗ ${label}: Service error (${status})`,
      verdict: {
        code: 'service_unavailable',
        title: `${label} Service Error`,
        message: `The ${label} is experiencing issues. Please try again later.`,
      },
    }
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError') {
      return { detail: `✗ ${label}: Timeout`, verdict: unreachable }
    }
    const message = errorText(error)
    return includesAny(message, ['ECONNREFUSED', 'ENOTFOUND', 'fetch failed'])
      ? { detail: `✗ ${label}: Unreachable (${message})`, verdict: unreachable }
      : { detail: `✓ ${label}: Unknown (${message})` }
  }
}

async function checkApiKey(slug: string | null, label: string): Promise<CheckResult> {
  const connection = slug ? getLlmConnection(slug) : null
  const key = slug ? await getCredentialManager().getLlmApiKey(slug) : null
  // Endpoints of one's own often want no key, and the session works without.
  if (!key && connection?.baseUrl) return { detail: '✓ API key: None needed' }
  if (!key) {
    return {
      detail: '✗ API key: Not found',
      verdict: {
        code: 'invalid_credentials',
        title: 'API Key Missing',
        message: `Your ${label} API key is missing. Please add it in settings.`,
      },
    }
  }
  if (!connection?.defaultModel) return { detail: '✓ API key: Validation skipped (no configured model)' }
  return validateApiKey(connection, connection.defaultModel, key, label)
}

async function validateApiKey(
  { authType, baseUrl }: LlmConnection,
  model: string,
  key: string,
  label: string,
): Promise<CheckResult> {
  const credential = authType === 'bearer_token' ? { oauthToken: key } : { apiKey: key }
  const result = await validateAnthropicConnection({ model, baseUrl: baseUrl || undefined, ...credential })
  if (result.success) return { detail: '✓ API key: Valid' }

  const error = result.error ?? 'Unknown error'
  const lowerCased = error.toLowerCase()
  if (includesAny(lowerCased, ['401', 'authentication', 'unauthorized'])) {
    return {
      detail: '✗ API key: Invalid or expired',
      verdict: {
        code: 'invalid_credentials',
        title: 'Invalid API Key',
        message: `Your ${label} API key is invalid or has expired. Please update it in settings.`,
      },
    }
  }
  if (includesAny(lowerCased, ['403', 'permission', 'forbidden'])) {
    return {
      detail: '✗ API key: Insufficient permissions',
      verdict: {
        code: 'invalid_credentials',
        title: 'API Key Permission Error',
        message: `Your API key does not have permission to access the ${label} API. Check your dashboard.`,
      },
    }
  }
  return { detail: `✓ API key: Validation skipped (${error.slice(0, 50)})` }
}

async function checkOAuthToken(slug: string | null, label: string): Promise<CheckResult> {
  const tokens = slug ? await getCredentialManager().getLlmOAuth(slug) : null
  if (tokens?.accessToken) return { detail: '✓ OAuth token: Present' }
  return {
    detail: '✗ OAuth token: Not found',
    verdict: {
      code: 'invalid_credentials',
      title: 'OAuth Token Missing',
      message: `Your ${label} OAuth token is missing. Please re-authenticate.`,
    },
  }
}
