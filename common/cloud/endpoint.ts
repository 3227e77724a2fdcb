/** One call of the cloud. The types of request (Q) and result (R) exist for the compiler only. */
export interface Endpoint<Q, R> {
  readonly method: 'get' | 'post'
  /** A part like ":id" stands for that field of the request. */
  readonly path: string
  readonly __q?: Q
  readonly __r?: R
}

export const get = <Q, R>(path: string): Endpoint<Q, R> => ({ method: 'get', path })
export const post = <Q, R>(path: string): Endpoint<Q, R> => ({ method: 'post', path })

/** The request of a call that asks for nothing in particular. */
export type NoRequest = Record<string, never>

/** What every call answers. Some replies carry their payload as `data`. */
export interface CloudResponse<R = unknown> {
  /** "success", or what went wrong. */
  code: string | number
  /** For the user when it is no success. */
  msg: string
  result?: R | null
  data?: R | null
}

export interface CloudPage<T> {
  data: T[]
  totalCount: number
}

/** Where a request goes: fields named in the path leave the query or body. */
export function placeRequest<Q extends object>(
  { method, path }: Endpoint<Q, unknown>,
  request: Q,
): { method: 'get' | 'post'; url: string; params?: Record<string, unknown>; data?: Record<string, unknown> } {
  const fields: Record<string, unknown> = Object.fromEntries(Object.entries(request))
  const url = path.replace(/:(\w+)/g, (_, name: string) => {
    const value = fields[name]
    delete fields[name]
    return encodeURIComponent(String(value))
  })
  return method === 'get' ? { method, url, params: fields } : { method, url, data: fields }
}
