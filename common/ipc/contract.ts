// biome-ignore-all lint/suspicious/noExplicitAny: inference over every request needs an open type parameter.

/** A request channel: its name, with argument and reply types that exist for the compiler only. */
export interface Request<A extends unknown[], R> {
  readonly channel: string
  readonly __args?: A
  readonly __reply?: R
}

/** A push channel from the main process to the pages. */
export interface Push<A extends unknown[]> {
  readonly channel: string
  readonly __args?: A
}

export const request = <A extends unknown[], R>(channel: string): Request<A, R> => ({ channel })
export const push = <A extends unknown[]>(channel: string): Push<A> => ({ channel })

export type Args<C> = C extends Request<infer A, any> ? A : never
export type Reply<C> = C extends Request<any, infer R> ? R : never

export type Api<F> = { [K in keyof F]: (...args: Args<F[K]>) => Promise<Reply<F[K]>> }
export type Service<F> = { [K in keyof F]: (...args: Args<F[K]>) => Reply<F[K]> | Promise<Reply<F[K]>> }
