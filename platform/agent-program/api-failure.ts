import type { AssistantErrorCode } from '../agent-sdk/types'

const STATUS_OF_ERROR_TYPE: Readonly<Record<string, number>> = {
  invalid_request_error: 400,
  authentication_error: 401,
  billing_error: 402,
  permission_error: 403,
  not_found_error: 404,
  request_too_large: 413,
  rate_limit_error: 429,
  overloaded_error: 529,
}

const TOO_LONG =
  /too long|context (?:length|window|limit|size)|range of input length|model token limit|input token count exceeds/i

export interface ApiFailureDetails {
  /** Absent when no reply came, or when it broke off. */
  status?: number
  statusText?: string
  errorType: string
  requestId?: string
  /** The pause that the endpoint asks for. */
  retryAfterMs?: number
  /** A proxy or a sign-in page answered in place of the API. */
  isHtmlPage?: boolean
  /** The endpoint accepted the request and reported the failure in its answer. */
  isInStream?: boolean
}

/** A request to the model that brought no usable response. */
export class ApiFailure extends Error {
  override readonly name = 'ApiFailure'

  constructor(
    message: string,
    readonly details: ApiFailureDetails,
  ) {
    super(message)
  }

  /** An `error` event within a response. */
  static inStream(error: { type?: string; message?: string } | undefined, requestId?: string): ApiFailure {
    const errorType = error?.type ?? 'api_error'
    const status = STATUS_OF_ERROR_TYPE[errorType] ?? 500
    return new ApiFailure(error?.message ?? errorType, { status, errorType, requestId, isInStream: true })
  }

  /** The endpoint could not be reached, or the connection broke. */
  static noReply(error: unknown): ApiFailure {
    const texts: string[] = []
    for (let cause = error; cause instanceof Error; cause = cause.cause) {
      const code = 'code' in cause && typeof cause.code === 'string' ? cause.code : ''
      for (const text of [cause.message, code]) {
        if (text && !texts.some(known => known.includes(text))) texts.push(text)
      }
    }
    // "terminated" alone would tell nobody that the network is at fault.
    if (!texts.some(text => text.includes('fetch failed'))) texts.unshift('network connection lost')
    return new ApiFailure(texts.join(': '), { errorType: 'network_error' })
  }

  get canRetry(): boolean {
    const { status } = this.details
    return status === undefined || status === 408 || status === 429 || status >= 500
  }

  /** The same request would be refused again. */
  get isAboutRequest(): boolean {
    return [400, 413, 422].includes(this.details.status ?? 0)
  }

  /** The conversation holds more than the model can take in. */
  get isTooLong(): boolean {
    return this.details.status === 413 || (this.isAboutRequest && TOO_LONG.test(this.message))
  }

  get code(): AssistantErrorCode {
    const { status } = this.details
    if (status === undefined || status >= 500) return 'server_error'
    if (status === 401 || status === 403) return 'authentication_failed'
    if (status === 402) return 'billing_error'
    if (status === 429) return 'rate_limit'
    return status >= 400 ? 'invalid_request' : 'unknown'
  }

  /** The status and the message. */
  get text(): string {
    const { status, isHtmlPage } = this.details
    return status === undefined || isHtmlPage ? this.message : `${status} ${this.message}`
  }
}
