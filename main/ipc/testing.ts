import type { Api, Request } from '../../common/ipc/contract'
import type { InMemoryPage } from '../../platform/desktop-shell/in-memory'

// biome-ignore lint/suspicious/noExplicitAny: a family holds requests of every argument list.
type Family = Readonly<Record<string, Request<any, any>>>

/** A family as a page reaches it: each request goes over the shell's own border. */
export function pageApi<F extends Family>(page: InMemoryPage, family: F): Api<F> {
  const methods = Object.entries(family).map(([name, { channel }]) => [
    name,
    (...args: unknown[]) => page.invoke(channel, ...args),
  ])
  return Object.fromEntries(methods) as Api<F>
}
