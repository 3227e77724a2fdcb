import { errorText } from '../error-text'
import type { ErrorCode } from './error-definitions'
import { explainFailure, failureOf, isChinese, type TypedError } from './typed-error'

// The one place that judges failures by their words. They are the words of foreign programs: model services,
// the system and libraries. Our own programs tell the kind.

/** A refusal for want of room in the model's window. */
export const TOO_LONG =
  /too long|context (?:length|window|limit|size)|range of input length|model token limit|input token count exceeds/i

/** Patterns search within a longer text from each of its words on. */
const LONGEST_TEXT = 2_000

/** The first row whose patterns all occur decides. A row without a status is for every one. */
const RULES: readonly { code: ErrorCode; statuses?: number[]; words: RegExp[] }[] = [
  { code: 'image_too_large', words: [/\bimage/i, /exceed|too large/i, /dimension|pixel|size|\bMB\b|\d+MB/i] },
  {
    code: 'unreadable_image',
    words: [
      /image/i,
      /could not process|cannot be opened|(?:illegal|unsupported|invalid|corrupt|decode|read) image|image format is/i,
    ],
  },
  {
    code: 'model_no_picture_support',
    words: [
      /(?:support|accept|required for)\w* (?:the )?(?:image|vision)|images? (?:\w+ )?(?:is|are) not (?:supported|accepted)|unknown variant .image|not a multi-?modal|at most 0 image|不支持.{0,4}图/i,
    ],
  },
  { code: 'request_too_large', statuses: [400, 422], words: [TOO_LONG] },
  { code: 'data_policy_error', statuses: [400, 403, 404], words: [/data policy|privacy/i] },
  {
    code: 'access_denied',
    statuses: [400, 401, 403],
    words: [
      // Tools have parameters of such names too.
      /\b(?:your|this|user) (?:region|country|location|territory)|country, region|unsupported_country|地区/i,
      /not|unsupported|block|restrict|denied|不|限制/i,
    ],
  },
  {
    code: 'billing_error',
    statuses: [400, 401, 403, 429],
    words: [/\b(?:credits?|balance|billing|insufficient[ _]quota)|余额|额度不足|额度已用完|欠费/i],
  },
  { code: 'billing_error', statuses: [400, 403], words: [/\bquota\b/i] },
  {
    code: 'model_no_tool_support',
    statuses: [400, 404, 422],
    words: [/\btools?\b|tool_use|function call/i, /(?:does not|doesn't|that) support|not (?:supported|available)/i],
  },
  {
    code: 'invalid_model',
    statuses: [400, 422],
    words: [
      /^model:|no such model|\bmodel\b.*\b(?:not (?:found|exist|a valid)|unknown|invalid)\b|\b(?:unknown|invalid|not a valid) model\b|模型.*不存在/i,
    ],
  },
  { code: 'expired_oauth_token', statuses: [401], words: [/expired|oauth/i] },
]

const BY_STATUS: Readonly<Record<number, ErrorCode>> = {
  401: 'invalid_api_key',
  402: 'billing_error',
  403: 'access_denied',
  404: 'invalid_model',
  408: 'provider_error',
  413: 'request_too_large',
  429: 'rate_limited',
  451: 'access_denied',
}

/** What a model service means by a refusal. Many use one status for several things. */
export function codeOfReply(status: number, words: string): ErrorCode {
  const text = words.slice(0, LONGEST_TEXT)
  const rule = RULES.find(
    ({ statuses, words }) => (!statuses || statuses.includes(status)) && words.every(word => word.test(text)),
  )
  return rule?.code ?? BY_STATUS[status] ?? (status >= 500 ? 'provider_error' : 'invalid_request')
}

/** Explains whatever was thrown. What nobody recognises becomes `unknown_error`, with its own words. */
export function parseError(error: unknown): TypedError {
  const reason = errorText(error)
  const code = codeOfText(extractErrorMessages(error).slice(0, LONGEST_TEXT))
  const explained = explainFailure(failureOf(code, { reason }))
  // This program throws what the user is to read.
  return isChinese(reason) ? { ...explained, message: reason } : explained
}

const NETWORK = /network|ECONN(?:REFUSED|RESET)|ENOTFOUND|ETIMEDOUT|fetch failed|connection (?:reset|refused|lost)/i
/** A number that stands where programs put the status. "1500 ms" holds none. */
const STATUS = /(?:^|\b(?:HTTP|status|status code|error)[ :]+)([45]\d\d)\b/i

function codeOfText(text: string): ErrorCode {
  if (text.includes('ENOENT') && text.includes('skills')) return 'broken_installation'
  if (NETWORK.test(text)) return 'network_error'
  const status = STATUS.exec(text)?.[1]
  return status ? codeOfReply(Number(status), text) : 'unknown_error'
}

/** The messages of an error and its causes. */
function extractErrorMessages(error: unknown): string {
  const messages: string[] = []
  const seen = new Set<unknown>()
  for (let cause = error; cause && !seen.has(cause); cause = cause instanceof Error ? cause.cause : undefined) {
    seen.add(cause)
    messages.push(cause instanceof Error ? cause.message : String(cause))
  }
  return messages.join(' ')
}
