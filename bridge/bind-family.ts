import type { Api, Request } from '../common/ipc/contract'
import { invoke } from '../platform/desktop-shell/bridge'

// biome-ignore lint/suspicious/noExplicitAny: a family holds requests of every argument list.
type Family = Readonly<Record<string, Request<any, any>>>

/** The object a page calls: one method for each channel of the family, arguments unchanged. */
export function bindFamily<F extends Family>(family: F): Api<F> {
  const methods = Object.entries(family).map(([name, { channel }]) => [
    name,
    (...args: unknown[]) => invoke(channel, ...args),
  ])
  return Object.fromEntries(methods) as Api<F>
}
