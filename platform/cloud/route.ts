/*
 * Ties an endpoint to the check of its input and to its handler, and finds the route for a
 * request. `findRoute` picks the route and the fields named in the path, then `answer` checks the
 * fields against the schema and calls the handler with the parsed result. Failures on the way are
 * thrown as a `Refusal`.
 */
import { z } from 'zod'
import type { Endpoint } from '../../common/cloud/endpoint'
import type { Account } from './records/accounts'
import { loginExpired, Refusal } from './refusal'

/** An endpoint with what answers it. */
export interface Route {
  readonly method: 'get' | 'post'
  readonly path: string
  answer(fields: Record<string, unknown>, account: Account | undefined): unknown
}

/** For everybody who is signed in. The handler's reply has the endpoint's type. */
export const route = <Q, R>(
  endpoint: Endpoint<Q, R>,
  input: z.ZodType<NoInfer<Q>>,
  handler: (request: Q, account: Account) => NoInfer<R> | Promise<NoInfer<R>>,
): Route => ({
  ...endpoint,
  answer(fields, account) {
    // Comes before the check of the fields, so a signed-out caller hears of the login and not of a
    // wrong field.
    if (!account) throw loginExpired()
    return handler(checked(input, fields), account)
  },
})

/** For everybody. */
export const openRoute = <Q, R>(
  endpoint: Endpoint<Q, R>,
  input: z.ZodType<NoInfer<Q>>,
  handler: (request: Q) => NoInfer<R> | Promise<NoInfer<R>>,
): Route => ({ ...endpoint, answer: fields => handler(checked(input, fields)) })

function checked<Q>(input: z.ZodType<Q>, fields: unknown): Q {
  const result = input.safeParse(fields)
  if (result.success) return result.data
  // A path such as `appCodeList`, 0 becomes `appCodeList.0`. An issue with the input as a whole
  // has an empty path and is filtered out.
  const places = new Set(result.error.issues.map(issue => issue.path.join('.')).filter(Boolean))
  throw new Refusal(`请求内容不正确${places.size > 0 ? `：${[...places].join('、')}` : ''}。`, 'invalid_request')
}

/** Finds the route of a path, with the fields that the path itself names. */
export function findRoute(
  routes: readonly Route[],
  method: string,
  path: string,
): { route: Route; fields: Record<string, string> } | undefined {
  const parts = path.split('/')
  // The first match wins, so a fixed path must stand before a pattern that would also fit it.
  for (const route of routes) {
    const pattern = route.path.split('/')
    if (route.method !== method.toLowerCase() || pattern.length !== parts.length) continue
    // Fresh for each route, so a pattern that fails halfway leaves no fields behind.
    const fields: Record<string, string> = {}
    const matches = pattern.every((wanted, index) => {
      const part = parts[index] ?? ''
      if (!wanted.startsWith(':')) return wanted === part
      fields[wanted.slice(1)] = part
      return true
    })
    if (matches) return { route, fields }
  }
  return undefined
}

/** Fields that several requests have. */
export const noFields = z.object({})
export const code = z.string().trim().min(1)
/**
 * Coerced, because numbers in a query arrive as text.
 */
export const pageFields = { pageNo: z.coerce.number().int().min(1), pageSize: z.coerce.number().int().min(1).max(9999) }

/**
 * Pages count from 1: page 2 of size 10 takes rows 10 to 19. A page past the end is empty, but the
 * total still counts all rows.
 */
export const pageOf = <T>(rows: readonly T[], pageNo: number, pageSize: number): { data: T[]; totalCount: number } => ({
  data: rows.slice((pageNo - 1) * pageSize, pageNo * pageSize),
  totalCount: rows.length,
})
