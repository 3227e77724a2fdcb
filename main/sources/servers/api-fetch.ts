import { requireSafe } from '../oauth/named-address'

const MOST_REDIRECTS = 20
const REDIRECTS = [301, 302, 303, 307, 308]

export interface ApiRequestInit {
  method: string
  headers: Headers
  body?: string
  signal: AbortSignal
  /** What the user has typed; the address itself, unless a server has named that. */
  typedUrl?: string
}

/**
 * Follows redirects as `fetch` does, but none into the user's own network, and leaves headers and body behind when the
 * origin changes. `fetch` itself does that for `Authorization` alone, and a secret may stand anywhere.
 */
export async function fetchApi(address: URL, { typedUrl = address.href, ...init }: ApiRequestInit): Promise<Response> {
  let url = address
  let request: Omit<ApiRequestInit, 'typedUrl'> = init
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await fetch(url, { ...request, redirect: 'manual' })
    const target = REDIRECTS.includes(response.status) && response.headers.get('location')
    if (!target) return response
    await response.body?.cancel()
    const next = new URL(target, url)
    requireSafe(next.href, 'redirect', typedUrl, false)
    if (!isSameServer(url, next)) request = { method: request.method, headers: new Headers(), signal: request.signal }
    const becomesGet = response.status === 303 || (response.status < 303 && request.method === 'POST')
    if (becomesGet) request = { ...request, method: 'GET', body: undefined }
    url = next
  }
  throw new Error('The API redirects in a circle')
}

/** A server that only asks for HTTPS remains the same. */
function isSameServer(from: URL, to: URL): boolean {
  const isSecured = from.protocol === 'http:' && to.protocol === 'https:' && !from.port && !to.port
  return to.origin === from.origin || (isSecured && to.hostname === from.hostname)
}
