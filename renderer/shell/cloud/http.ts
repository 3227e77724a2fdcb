import { isAuthExpiredCode } from '../../../common/auth-expired'
import { type CloudResponse, type Endpoint, placeRequest } from '../../../common/cloud/endpoint'
import { installationSettings } from '../bridge/bridge'
import { appToast } from '../feedback/toast'

const TIMEOUT = 30_000

export interface HttpRequest {
  /** The path below the cloud's address. */
  url: string
  method: 'get' | 'post'
  params?: Record<string, unknown>
  /** Sent as JSON. */
  data?: unknown
  /** A refusal shows a toast and fails. Otherwise the caller reads `code` and words its own message. */
  efficient?: boolean
}

/** No usable reply came: no connection, a time-out, or an HTTP status that says failure. */
export class TransportFailure extends Error {
  override readonly name = 'TransportFailure'
  constructor(
    message: string,
    readonly status?: number,
    readonly body?: unknown,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

interface SignedInUser {
  readonly token: string | undefined
  /** The cloud no longer takes the token. */
  expireSession(): void
}

let user: SignedInUser = { token: undefined, expireSession() {} }

/** Requests are made for this user from now on. The account store says so itself, since it also sends requests. */
export const sendRequestsFor = (signedInUser: SignedInUser) => {
  user = signedInUser
}

/**
 * Resolves with the reply's envelope, also when that is a refusal. An expired login and a refused `efficient` request
 * reject with the envelope, everything else with a `TransportFailure`.
 */
async function request<R = unknown>(description: HttpRequest): Promise<CloudResponse<R>> {
  const reply = await exchange<R>(description).catch(failure => {
    if (isLoginExpired(failure)) user.expireSession()
    else appToast.error((failure instanceof Error && failure.message) || '请求失败')
    throw failure
  })
  if (isAuthExpiredCode(reply.code)) {
    user.expireSession()
    throw reply
  }
  if (description.efficient && reply.code !== 'success') {
    appToast.error(reply.msg || '请求失败')
    throw reply
  }
  return reply
}

export const http = Object.assign(request, { request })

/** Sends what an endpoint's row describes. */
export const ask = <Q extends object, R>(
  endpoint: Endpoint<Q, R>,
  fields: NoInfer<Q>,
  options: Pick<HttpRequest, 'efficient'> = {},
): Promise<CloudResponse<R>> => http<R>({ ...placeRequest<Q>(endpoint, fields), ...options })

/** What a reply carries; some carry it as `data`. */
export const getResponsePayload = <R>({ result, data }: CloudResponse<R>): R | undefined => result ?? data ?? undefined

/** Whether a request failed because the login has expired. */
export function isLoginExpired(failure: unknown): boolean {
  if (failure instanceof TransportFailure) return failure.status === 401 || isAuthExpiredCode(readCode(failure.body))
  return isAuthExpiredCode(readCode(failure))
}

const readCode = (reply: unknown): unknown =>
  typeof reply === 'object' && reply !== null && 'code' in reply ? reply.code : undefined

async function exchange<R>({ url, method, params, data }: HttpRequest): Promise<CloudResponse<R>> {
  const headers: Record<string, string> = { Accept: 'application/json' }
  if (data !== undefined) headers['Content-Type'] = 'application/json'
  if (user.token) headers.Authorization = user.token
  const response = await settle(
    fetch(installationSettings().cloudApiUrl + url + queryOf(params), {
      method: method.toUpperCase(),
      headers,
      body: data === undefined ? undefined : JSON.stringify(data),
      credentials: 'omit',
      // Some of these GET requests change things, and the profile's reply holds the token.
      cache: 'no-store',
      signal: AbortSignal.timeout(TIMEOUT),
    }),
  )
  const body = parse(await settle(response.text()))
  if (!response.ok) throw new TransportFailure(`服务出错（${response.status}），请稍后重试`, response.status, body)
  if (readCode(body) === undefined) throw new TransportFailure('服务的回复无法识别，请稍后重试', response.status, body)
  // What an endpoint answers is fixed by its row, from which the service is built too.
  return body as CloudResponse<R>
}

/** The browser's own texts are English and say nothing to the user. */
const settle = <T>(step: Promise<T>): Promise<T> =>
  step.catch(cause => {
    const isLate = cause instanceof DOMException && cause.name === 'TimeoutError'
    const message = isLate ? '请求超时，请稍后重试' : '无法连接服务，请检查网络后重试'
    throw new TransportFailure(message, undefined, undefined, { cause })
  })

function queryOf(params: Record<string, unknown> = {}): string {
  const given = Object.entries(params).filter(([, value]) => value !== undefined && value !== null)
  if (given.length === 0) return ''
  return `?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}`
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
