// biome-ignore-all lint/suspicious/noExplicitAny: inference over every request needs an open type parameter.

import { type Check, text } from './argument-checks'

/** A request channel: its name, with argument and reply types that exist for the compiler only. */
export interface Request<A extends unknown[], R> {
  readonly channel: string
  /** Finds the conversation that the request is about. It is refused when that belongs to another account. */
  readonly sessionOf?: (...args: A) => string | null | undefined
  /** One for each argument. A request with other values is refused. */
  readonly checks?: readonly Check<unknown>[]
  readonly __args?: A
  readonly __reply?: R
}

/** A push channel from the main process to the pages. */
export interface Push<A extends unknown[]> {
  readonly channel: string
  readonly __args?: A
}

export const request = <A extends unknown[], R>(
  channel: string,
  about: Pick<Request<A, R>, 'sessionOf'> = {},
): Request<A, R> => ({ channel, ...about })

/** A request whose first argument names the conversation that it is about. */
export const sessionRequest = <More extends unknown[], R>(channel: string): Request<[sessionId: string, ...More], R> =>
  request<[sessionId: string, ...More], R>(channel, { sessionOf: (sessionId, ..._more) => sessionId })

/** Trailing arguments that may be undefined may be left out. */
type Arguments<T extends unknown[]> = T extends [...infer First, infer Last]
  ? undefined extends Last
    ? [...Arguments<First>, Last?]
    : T
  : T

type Checks<T extends unknown[]> = { [K in keyof T]: Check<T[K]> }

/**
 * A request whose arguments are kept for good, where an odd value would do lasting harm. The checks are its signature:
 * `checkedRequest(text, optional(text))<void>('notes:rename')`.
 */
export const checkedRequest =
  <T extends unknown[]>(...checks: Checks<T>) =>
  <R>(channel: string, about: Pick<Request<Arguments<T>, R>, 'sessionOf'> = {}): Request<Arguments<T>, R> => ({
    channel,
    checks,
    ...about,
  })

/** The same about the conversation that the first argument names. */
export const checkedSessionRequest =
  <T extends unknown[]>(...checks: Checks<T>) =>
  <R>(channel: string): Request<[sessionId: string, ...Arguments<T>], R> => ({
    ...sessionRequest<Arguments<T>, R>(channel),
    checks: [text, ...checks],
  })

export const push = <A extends unknown[]>(channel: string): Push<A> => ({ channel })

export type Args<C> = C extends Request<infer A, any> ? A : never
export type Reply<C> = C extends Request<any, infer R> ? R : never

export type Api<F> = { [K in keyof F]: (...args: Args<F[K]>) => Promise<Reply<F[K]>> }

/** What an operation takes and answers; `operations` gives it its channel. */
export interface Operation<D, R> {
  readonly __data?: D
  readonly __reply?: R
}

export const operation = <D, R>(): Operation<D, R> => ({})

// biome-ignore lint/complexity/noBannedTypes: an operation without data adds no member.
type WithData<D> = [D] extends [undefined] ? {} : undefined extends D ? { data?: D } : { data: D }

/** Requests that share a channel: the `type` of the only argument tells them apart. */
export type Operations<F> = {
  [K in keyof F & string]: F[K] extends Operation<infer D, infer R>
    ? Request<[operation: { type: K } & WithData<D>], R> & { readonly type: K }
    : never
}

export function operations<F extends Readonly<Record<string, Operation<any, any>>>>(
  channel: string,
  family: F,
): Operations<F> {
  return Object.fromEntries(Object.keys(family).map(type => [type, { channel, type }])) as Operations<F>
}

/** How families answer that say a failure in words instead of failing. */
export type Outcome<Fields = unknown> = ({ success: true } & Fields) | Failure

export interface Failure {
  success: false
  error: string
}
