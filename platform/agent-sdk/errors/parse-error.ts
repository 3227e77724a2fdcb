import { errorText } from '../../../common/error-text'
import type { ErrorCode, TypedError } from '../../../common/sessions/typed-error'
import { ERROR_DEFINITIONS, unreadableImageError } from './error-definitions'
import {
  buildProxyErrorMessage,
  includesAny,
  isLikelyProxyInterception,
  isUnreadableImageError,
} from './error-vocabulary'

/** Explains whatever was thrown. What nobody recognises becomes `unknown_error`. */
export function parseError(error: unknown): TypedError {
  const fullText = extractErrorMessages(error)
  const message = errorText(error)
  const code = classify(fullText.toLowerCase())
  if (code === 'invalid_request') return { ...unreadableImageError(), originalError: message }

  const typedError: TypedError = { code, ...ERROR_DEFINITIONS[code], originalError: message }
  if (code === 'proxy_error') typedError.message = buildProxyErrorMessage(message, fullText)
  const model = code === 'model_no_tool_support' && modelNameIn(fullText)
  if (model) {
    typedError.message = `Model "${model}" does not support tool/function calling, which is required for Drellis Agent. Please choose a different model with tool support in Settings.`
  }
  return typedError
}

/** The agent program reports some failures as the text of a successful result. Nothing for an ordinary answer. */
export function parseSDKErrorText(text: string): TypedError | undefined {
  const trimmed = text.trim()
  if (trimmed.startsWith('API Error:')) {
    const status = /^API Error:\s*(\d{3})/.exec(trimmed)?.[1]
    return parseError(new Error(status ? `${status} ${trimmed}` : trimmed))
  }
  const isNotice = trimmed.includes(' · ') && trimmed.length < 200 && !/[\r\n]/.test(trimmed)
  return isNotice ? parseError(new Error(trimmed)) : undefined
}

/** The messages of an error and its causes, and the output of a failed program. */
export function extractErrorMessages(error: unknown, seen: readonly unknown[] = []): string {
  if (!(error instanceof Error)) return String(error)
  const { stdout, stderr, output } = error as { stdout?: unknown; stderr?: unknown; output?: unknown }
  const cause = error.cause && !seen.includes(error.cause) ? extractErrorMessages(error.cause, [...seen, error]) : ''
  return [error.message, cause, stdout, stderr, output].filter(text => text && typeof text === 'string').join(' ')
}

const TOOLS_UNSUPPORTED = [
  'no endpoints found that support tool use',
  'does not support tool',
  'tool_use is not supported',
  'function calling not available',
  'tools are not supported',
  "doesn't support tool",
  'tool use is not supported',
]

type Rule = readonly [code: ErrorCode, applies: (text: string) => boolean]

const containsAny =
  (...hints: string[]) =>
  (text: string): boolean =>
    includesAny(text, hints)
const containsAll = (text: string, ...hints: string[]): boolean => hints.every(hint => text.includes(hint))

const isRejectedLogin = containsAny(
  '401',
  'unauthorized',
  'invalid api key',
  'invalid x-api-key',
  'authentication failed',
  'token is expired',
  'token expired',
)
const isProgramExit = containsAny('exited with code', 'process exited')

/** The first rule that applies decides. They look for plain parts of the text: "1500" holds a "500". */
const RULES: readonly Rule[] = [
  ['data_policy_error', containsAny('data policy', 'privacy')],
  [
    'model_no_tool_support',
    text =>
      includesAny(text, TOOLS_UNSUPPORTED) ||
      containsAll(text, 'invalid_request_error', 'tool') ||
      containsAll(text, 'tool', 'not', 'support'),
  ],
  [
    'invalid_model',
    containsAny('is not a valid model', 'model not found', 'invalid model', 'model identifier is invalid'),
  ],
  ['proxy_error', isLikelyProxyInterception],
  ['billing_error', containsAny('402', 'payment required')],
  ['expired_oauth_token', text => isRejectedLogin(text) && includesAny(text, ['oauth', 'token', 'session'])],
  ['invalid_api_key', isRejectedLogin],
  ['rate_limited', containsAny('429', 'rate limit', 'too many requests')],
  ['service_error', containsAny('500', '502', '503', '504', 'internal server error', 'service unavailable')],
  ['network_error', containsAny('network', 'econnrefused', 'enotfound', 'fetch failed', 'connection')],
  ['mcp_auth_required', text => containsAll(text, 'mcp', 'auth')],
  [
    'image_too_large',
    text =>
      text.includes('image') &&
      includesAny(text, ['dimension', '8000', '5mb']) &&
      includesAny(text, ['exceed', 'too large']),
  ],
  ['invalid_request', isUnreadableImageError],
  ['invalid_api_key', text => isProgramExit(text) && includesAny(text, ['api', 'key', 'credential'])],
  ['service_error', isProgramExit],
]

const classify = (text: string): ErrorCode => RULES.find(([, applies]) => applies(text))?.[0] ?? 'unknown_error'

function modelNameIn(text: string): string | undefined {
  const match = /\bmodel[:\s]+['"]?([\w\-/:.]+)/i.exec(text) ?? /['"]([\w\-/:.]+)['"]\s+does not support/i.exec(text)
  return match?.[1]
}
