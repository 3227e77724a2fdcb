import { isAuthExpiredCode } from '../../common/auth-expired'
import { getCurrentAuthProfile } from '../account/current-profile'
import { CLOUD_API_URL } from '../config/endpoints'

const DEFAULT_TIMEOUT = 30_000
/** A connection that was kept may end just as it is used again, for instance when the cloud has been started anew. */
const CONNECTION_ENDED = ['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']

export interface CloudRequest {
  /** A path below the base address, or an absolute address. */
  url: string
  method?: string
  baseURL?: string
  params?: Readonly<Record<string, unknown>>
  /** Text and bytes go as they are, anything else as JSON. */
  data?: unknown
  headers?: Readonly<Record<string, string>>
  /** In milliseconds, for the whole request. */
  timeout?: number
  /** In place of `timeout`: the longest silence, in milliseconds. It begins anew with each piece of the reply. */
  idleTimeout?: number
  responseType?: 'json' | 'text' | 'arrayBuffer'
  /** Whether the signed-in user's token goes along; it only ever reaches the cloud itself. */
  withAuth?: boolean
}

export interface CloudReply {
  status: number
  headers: Record<string, string>
  data: unknown
}

export class HttpStatusError extends Error {
  constructor(
    readonly status: number,
    readonly data: unknown,
  ) {
    super(`HTTP ${status}`)
  }
}

let authExpiredHandler: ((token: string) => void) | undefined

/** Who hears that the cloud no longer accepts a token; the last one set. */
export function setAuthExpiredHandler(handler: (token: string) => void): void {
  authExpiredHandler = handler
}

export function buildURL(input: string, baseURL = CLOUD_API_URL, params: CloudRequest['params'] = {}): string {
  const url = /^https?:\/\//i.test(input) ? new URL(input) : new URL(input, baseURL)
  for (const [name, value] of Object.entries(params)) {
    if (value !== undefined && value !== null) url.searchParams.set(name, String(value))
  }
  return url.href
}

export async function request(options: CloudRequest): Promise<CloudReply> {
  const url = buildURL(options.url, options.baseURL, options.params)
  const isCloud = new URL(url).origin === new URL(CLOUD_API_URL).origin
  const token = isCloud && options.withAuth !== false ? currentToken() : undefined
  const method = (options.method ?? 'GET').toUpperCase()
  const headers = new Headers(options.headers)
  if (token && !headers.has('Authorization')) headers.set('Authorization', token)

  const { response, body } = await exchange(url, options, {
    method,
    headers,
    body: method === 'GET' || method === 'HEAD' ? undefined : requestBody(options.data, headers),
  })
  const data = parseBody(body, response.headers.get('content-type') ?? '', options.responseType)
  if (token && (response.status === 401 || isAuthExpiredCode(codeOf(data)))) authExpiredHandler?.(token)
  if (!response.ok) throw new HttpStatusError(response.status, data)
  return { status: response.status, headers: Object.fromEntries(response.headers), data }
}

async function exchange(
  url: string,
  { idleTimeout, timeout = DEFAULT_TIMEOUT }: Pick<CloudRequest, 'timeout' | 'idleTimeout'>,
  init: RequestInit,
): Promise<{ response: Response; body: Buffer }> {
  const limit = Math.max(0, idleTimeout ?? timeout)
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), limit)
  try {
    const ask = () => fetch(url, { ...init, signal: controller.signal })
    const response = await ask().catch(error => {
      if (init.method === 'GET' && CONNECTION_ENDED.includes(error.cause?.code)) return ask()
      throw error
    })
    const pieces: Uint8Array[] = []
    for await (const piece of response.body ?? []) {
      pieces.push(piece)
      if (idleTimeout !== undefined) timer.refresh()
    }
    return { response, body: Buffer.concat(pieces) }
  } catch (error) {
    if (controller.signal.aborted) throw new Error(`Request timeout after ${limit}ms`)
    throw error
  } finally {
    clearTimeout(timer)
  }
}

/** Nobody signed in, or a profile that can't be read: the request goes without a token. */
function currentToken(): string | undefined {
  try {
    return getCurrentAuthProfile()?.token || undefined
  } catch {
    return undefined
  }
}

function requestBody(data: unknown, headers: Headers): RequestInit['body'] {
  if (data === undefined || data === null) return undefined
  if (typeof data === 'string' || data instanceof ArrayBuffer || ArrayBuffer.isView(data))
    return data as RequestInit['body']
  if (!headers.has('Content-Type')) headers.set('Content-Type', 'application/json')
  return JSON.stringify(data)
}

function parseBody(body: Buffer, contentType: string, responseType: CloudRequest['responseType'] = 'json'): unknown {
  if (responseType === 'arrayBuffer') return body
  const type = contentType.toLowerCase()
  if (responseType === 'text' || type.startsWith('text/')) return body.toString('utf8')
  if (!type.includes('application/json')) return body
  const text = body.toString('utf8')
  try {
    return JSON.parse(text || '{}')
  } catch {
    return text
  }
}

const codeOf = (data: unknown): unknown =>
  typeof data === 'object' && data !== null && 'code' in data ? data.code : undefined
