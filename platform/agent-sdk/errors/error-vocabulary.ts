import type { CapturedApiError } from '../side-files/session-side-files'

// The words by which raw failure texts are recognised. The tests expect lower-cased text unless they say otherwise.

export const includesAny = (text: string, hints: readonly string[]): boolean => hints.some(hint => text.includes(hint))

const UNREADABLE_IMAGE_HINTS = [
  'image format is illegal',
  'cannot be opened',
  'could not process image',
  'unsupported image format',
  'invalid image',
  'corrupt image',
  'decode image',
  'read image',
]

/** In any letter case. */
export function isUnreadableImageError(text: string): boolean {
  const lowerCased = text.toLowerCase()
  return lowerCased.includes('image') && includesAny(lowerCased, UNREADABLE_IMAGE_HINTS)
}

export const PROVIDER_HINTS = [
  'internal server error',
  'overloaded',
  'service unavailable',
  'bad gateway',
  'gateway timeout',
  'api_error',
  'overloaded_error',
  'upstream',
]

export const NETWORK_HINTS = [
  'fetch failed',
  'network',
  'econnrefused',
  'enotfound',
  'timed out',
  'timeout',
  'dns',
  'connection reset',
  'connection refused',
]

const HTML_DOC_HINTS = ['<html', '<!doctype html', '<head', '<body', '<title', '<h1']

export const looksLikeHtmlPayload = (text: string): boolean =>
  includesAny(text, ['<!doctype html', '<html']) || HTML_DOC_HINTS.filter(hint => text.includes(hint)).length >= 3

const HTML_PROXY_HINTS = [
  'cloudflare',
  'cf-ray',
  'captcha',
  'security check',
  'access denied',
  'attention required',
  'web application firewall',
  'waf',
  'proxy authentication required',
  'sucuri',
  'imperva',
  'akamai',
]

const HTML_ERROR_TITLES = [
  'bad request',
  'unauthorized',
  'forbidden',
  'service unavailable',
  'bad gateway',
  'gateway timeout',
  'proxy authentication required',
]

const HTML_STATUS_PATTERN = /\b(400|401|403|407|408|409|429|500|502|503|504)\b/

const hasHtmlErrorPageSignals = (text: string): boolean =>
  HTML_STATUS_PATTERN.test(text) && includesAny(text, HTML_ERROR_TITLES)

/** Whether something between this machine and the API answered in its place. */
export const isLikelyProxyInterception = (text: string): boolean =>
  includesAny(text, ['unexpected html error page', 'network proxy']) ||
  (looksLikeHtmlPayload(text) && (includesAny(text, HTML_PROXY_HINTS) || hasHtmlErrorPageSignals(text)))

/** A sentence in place of an HTML page; any other message stays as it is. Takes texts in their own letter case. */
export function buildProxyErrorMessage(message: string, fullText: string): string {
  if (!looksLikeHtmlPayload(message.toLowerCase())) return message
  const status = HTML_STATUS_PATTERN.exec(fullText)?.[1]
  const parts = [
    ...(status ? [`HTTP ${status}`] : []),
    ...(fullText.toLowerCase().includes('cloudflare') ? ['Cloudflare'] : []),
  ]
  const origin = parts.length > 0 ? ` (${parts.join(', ')})` : ''
  return `Received an unexpected HTML error page${origin} instead of a JSON API response. This is usually caused by a proxy, firewall, or captive portal intercepting the request. Check your proxy settings in Settings > Network.`
}

/** The agent program refuses to skip its permission questions for an administrator. In any letter case. */
export const isRootSkipPermissionsError = (text: string): boolean =>
  text.toLowerCase().includes('--dangerously-skip-permissions cannot be used with root/sudo privileges')

export const formatStatus = ({ status, statusText }: CapturedApiError): string =>
  statusText?.trim() ? `${status} ${statusText}` : String(status)

/** In its own letter case. */
export function getProviderLabel(baseUrl: string): string {
  if (baseUrl.includes('openrouter')) return 'OpenRouter'
  return baseUrl.includes('anthropic') ? 'Anthropic' : 'API endpoint'
}
