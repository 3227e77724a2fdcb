import { setTimeout as sleep } from 'node:timers/promises'
import type { WebhookAction } from './automations-schema'
import { type EventVariables, expandEnvVars } from './event-variables'

export const DEFAULT_WEBHOOK_METHOD = 'POST'
export const DEFAULT_TIMEOUT_MS = 30_000

const CAPTURED_RESPONSE_LENGTH = 4096

/** The outcome of one request, or of one with its immediate retries. */
export interface WebhookResult {
  type: 'webhook'
  /** With its variables filled in, tokens too: neither logged nor stored. */
  url: string
  /** 0 when no answer came. */
  statusCode: number
  success: boolean
  error?: string
  durationMs: number
  responseBody?: string
  /** 0 for a request that was held back. */
  attempts?: number
}

export interface WebhookRequestOptions {
  variables?: EventVariables
  timeoutMs?: number
}

/** Sends one request. Whatever goes wrong is told in the result. */
export async function executeWebhookRequest(
  action: WebhookAction,
  { variables = {}, timeoutMs = DEFAULT_TIMEOUT_MS }: WebhookRequestOptions = {},
): Promise<WebhookResult> {
  const url = expandEnvVars(action.url, variables)
  const refusal = refusalOf(url, action.url)
  if (refusal) return { type: 'webhook', url: action.url, statusCode: 0, success: false, durationMs: 0, error: refusal }

  const startedAt = Date.now()
  const timeout = AbortSignal.timeout(timeoutMs)
  try {
    const { method = DEFAULT_WEBHOOK_METHOD } = action
    const headers = createHeaders(action, variables)
    const body = method === 'GET' ? undefined : createBody(action, headers, variables)
    const response = await fetch(url, { method, headers, body, signal: timeout })
    const responseText = await readResponse(response)
    return {
      type: 'webhook',
      url,
      statusCode: response.status,
      success: response.ok,
      error: response.ok ? undefined : `HTTP ${response.status} ${response.statusText}`,
      durationMs: Date.now() - startedAt,
      responseBody: action.captureResponse ? responseText : undefined,
    }
  } catch (error) {
    return {
      type: 'webhook',
      url,
      statusCode: 0,
      success: false,
      error: timeout.aborted ? `Request timed out after ${timeoutMs}ms` : failureText(error),
      durationMs: Date.now() - startedAt,
    }
  }
}

export interface RetryOptions {
  /** Requests after the first one. */
  maxAttempts?: number
  initialDelayMs?: number
  maxDelayMs?: number
}

/** Tries again at once, with growing pauses, as long as the failure may pass. */
export async function executeWithRetry(
  action: WebhookAction,
  { retry = {}, ...options }: WebhookRequestOptions & { retry?: RetryOptions } = {},
): Promise<WebhookResult> {
  const { maxAttempts = 0, initialDelayMs = 1000, maxDelayMs = 10_000 } = retry
  const startedAt = Date.now()
  for (let attempts = 1; ; attempts++) {
    const result = await executeWebhookRequest(action, options)
    if (!isTransientFailure(result) || attempts > maxAttempts) {
      return { ...result, attempts, durationMs: Date.now() - startedAt }
    }
    const pause = Math.min(initialDelayMs * 2 ** (attempts - 1), maxDelayMs)
    // Webhooks that failed together don't all come back at the same moment.
    await sleep(pause * (0.9 + Math.random() * 0.2))
  }
}

/** Whether the same request may succeed later. An answer from 400 to 499 blames the request itself. */
export const isTransientFailure = ({ success, statusCode }: Pick<WebhookResult, 'success' | 'statusCode'>): boolean =>
  !success && !(statusCode >= 400 && statusCode <= 499)

/** The address as logs and histories show it: query and long paths often hold secrets. */
export function redactUrl(url: string): string {
  if (!URL.canParse(url)) return `${url.slice(0, 30)}...`
  const { origin, pathname } = new URL(url)
  return origin + (pathname.length > 20 ? `${pathname.slice(0, 15)}...` : pathname)
}

/** Quotes the address as configured, since a filled-in variable may be a secret. */
function refusalOf(url: string, configuredUrl: string): string | undefined {
  if (!URL.canParse(url)) return `Invalid URL after variable expansion: "${configuredUrl.slice(0, 50)}"`
  const { protocol, username, password } = new URL(url)
  // The platform refuses it too, but quotes all of it.
  if (username || password) return 'The URL must not hold a user name or password — use "auth" instead'
  if (protocol === 'http:' || protocol === 'https:') return undefined
  return `Invalid URL scheme "${protocol}" — only http and https are allowed`
}

function createHeaders({ auth, headers: configured = {} }: WebhookAction, variables: EventVariables): Headers {
  const expand = (text: string) => expandEnvVars(text, variables)
  const headers = new Headers()
  const set = (name: string, value: string) => {
    try {
      headers.set(name, value)
    } catch {
      // The platform's own message repeats the value, which may be a secret.
      throw new Error(`Invalid value for the header "${name}"`)
    }
  }
  if (auth?.type === 'basic') {
    const credentials = `${expand(auth.username)}:${expand(auth.password)}`
    set('Authorization', `Basic ${Buffer.from(credentials).toString('base64')}`)
  }
  if (auth?.type === 'bearer') set('Authorization', `Bearer ${expand(auth.token)}`)
  for (const [name, value] of Object.entries(configured)) set(name, expand(value))
  return headers
}

function createBody(
  { body, bodyFormat = 'json' }: WebhookAction,
  headers: Headers,
  variables: EventVariables,
): string | undefined {
  if (body === undefined) return undefined
  const setType = (type: string) => {
    if (!headers.has('Content-Type')) headers.set('Content-Type', type)
  }
  if (bodyFormat === 'json') setType('application/json')
  if (bodyFormat === 'form') setType('application/x-www-form-urlencoded')
  if (bodyFormat === 'form' && typeof body === 'object' && body !== null && !Array.isArray(body)) {
    const pairs = new URLSearchParams()
    for (const [name, value] of Object.entries(body)) {
      pairs.append(name, value === null ? '' : expandBody(value, variables))
    }
    return pairs.toString()
  }
  const isJsonText = bodyFormat === 'json' && typeof body === 'string' && isJson(body)
  return isJsonText ? expandJson(body, variables) : expandBody(body, variables)
}

const expandBody = (body: unknown, variables: EventVariables): string =>
  typeof body === 'string' ? expandEnvVars(body, variables) : expandJson(JSON.stringify(body), variables)

/** References in JSON stand inside strings, which a quote in an inserted value must not end. */
const expandJson = (json: string, variables: EventVariables): string =>
  expandEnvVars(json, variables, value => JSON.stringify(value).slice(1, -1))

function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

/** Reads to the end, so that the server can finish, but keeps no more than is shown. */
async function readResponse({ body }: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  try {
    for await (const chunk of body ?? []) {
      if (text.length <= CAPTURED_RESPONSE_LENGTH) text += decoder.decode(chunk, { stream: true })
    }
  } catch {
    // The status has already told the outcome.
  }
  return text.length > CAPTURED_RESPONSE_LENGTH ? `${text.slice(0, CAPTURED_RESPONSE_LENGTH)}...(truncated)` : text
}

/** A failed connection says "fetch failed" and keeps the reason in its cause. */
function failureText(error: unknown): string {
  if (!(error instanceof Error)) return 'Unknown error'
  return (error.cause instanceof Error && error.cause.message) || error.message || 'Unknown error'
}
