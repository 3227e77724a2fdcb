import { cutText } from '../../common/cut-text'
import type { ErrorCode } from '../../common/sessions/error-definitions'
import { codeOfReply, TOO_LONG } from '../../common/sessions/parse-error'
import { failureOf, type ModelFailure } from '../../common/sessions/typed-error'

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

const LONGEST_REASON = 1_000
const LACKS_REASONING = /(?:reasoning|thinking).{0,60}(?:passed back|missing)/i

/** Some services refuse a picture with the status of a missing model, or of a fault of their own. */
const ABOUT_PICTURES: readonly ErrorCode[] = ['model_no_picture_support', 'unreadable_image', 'image_too_large']

export interface ApiFailureDetails {
  /** Absent when no reply came, or when it broke off. */
  status?: number
  errorType: string
  /** Where the reply doesn't tell it. */
  code?: ErrorCode
  requestId?: string
  /** The pause that the endpoint asks for. */
  retryAfterMs?: number
  /** A proxy or a sign-in page answered in place of the API. */
  isHtmlPage?: boolean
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
    return new ApiFailure(error?.message ?? errorType, { status, errorType, requestId })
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
    const code = /UND_ERR_(?:HEADERS|BODY)_TIMEOUT/.test(texts.join()) ? 'model_silent' : undefined
    return new ApiFailure(texts.join(': '), { errorType: 'network_error', code })
  }

  /** Nobody has said which model to ask. */
  static noConnection(): ApiFailure {
    return new ApiFailure('', { errorType: 'authentication_error', code: 'invalid_credentials' })
  }

  /** The model stopped in the middle, since its window holds no more. */
  static windowFull(): ApiFailure {
    return new ApiFailure('The context window is full', { status: 400, errorType: 'invalid_request_error' })
  }

  get canRetry(): boolean {
    const { status, code } = this.details
    // The limit of that wait is hours.
    if (code === 'model_silent' || code === 'invalid_credentials' || this.isAboutRequest) return false
    return status === undefined || status === 408 || status === 429 || status >= 500
  }

  /** The same request would be refused again. */
  get isAboutRequest(): boolean {
    return [400, 413, 422].includes(this.details.status ?? 0) || this.isAboutPictures
  }

  get isAboutPictures(): boolean {
    return ABOUT_PICTURES.includes(this.code)
  }

  /** The conversation holds more than the model can take in. */
  get isTooLong(): boolean {
    return this.details.status === 413 || (this.isAboutRequest && TOO_LONG.test(this.message))
  }

  /** Models that always think want their reasoning back with each call. Those of another model have none. */
  get lacksReasoning(): boolean {
    return this.isAboutRequest && LACKS_REASONING.test(this.message)
  }

  /** The status and the message. */
  get text(): string {
    const { status = '', isHtmlPage } = this.details
    return isHtmlPage ? this.message : `${status} ${this.message}`.trim()
  }

  /** For the application. `withoutSecrets` strikes out the keys, which some endpoints repeat. */
  toModelFailure(withoutSecrets: (text: string) => string): ModelFailure {
    const { status, requestId } = this.details
    const reason = withoutSecrets(cutText(this.message, LONGEST_REASON)) || undefined
    return failureOf(this.code, { status, reason, requestId })
  }

  private get code(): ErrorCode {
    const { status, errorType, isHtmlPage, code } = this.details
    if (code) return code
    // Servers before the model say so too, and then a smaller request gets through.
    if (isHtmlPage && status !== 413) return 'proxy_error'
    if (status === undefined) return 'network_error'
    // Some gateways report a refusal with status 200.
    return codeOfReply(Math.max(status, 400), `${this.message} ${errorType}`)
  }
}
