import { errorText } from '../../common/error-text'
import type { Args, Reply, Request, Service } from '../../common/ipc/contract'
import { type ChannelHandler, desktopShell, type ShellPage } from '../../platform/desktop-shell/main'
import { log } from '../logging/product-log'
import { pageErrorText } from './page-error-text'

export interface RequestContext {
  /** The page that asks. The shell lets only pages ask that run the program's own bridge. */
  readonly page: ShellPage
}

export type Handlers<F> = {
  [K in keyof F]: (context: RequestContext, ...args: Args<F[K]>) => Reply<F[K]> | Promise<Reply<F[K]>>
}

// biome-ignore lint/suspicious/noExplicitAny: a family holds requests of every argument list.
type AnyRequest = Request<any, any>
type Family = Readonly<Record<string, AnyRequest & { type?: never }>>
type OperationFamily = Readonly<Record<string, AnyRequest & { type: string }>>

/** Registers a handler for every channel of the family; an earlier one of the same name gives way. */
export function handleFamily<F extends Family>(family: F, handlers: Handlers<F>): void {
  const { channels } = desktopShell()
  for (const [key, { channel }] of Object.entries(family)) {
    channels.removeHandler(channel)
    // The compiler has matched each handler to its channel; the wire carries plain lists of arguments.
    channels.handle(channel, failingInWords(channel, handlers[key] as ChannelHandler))
  }
}

/** The same for requests that share a channel. A type that the family doesn't know gets the given answer. */
export function handleOperations<F extends OperationFamily>(
  family: F,
  handlers: Handlers<F>,
  answerToUnknown: unknown = null,
): void {
  const { channels } = desktopShell()
  for (const channel of new Set(Object.values(family).map(request => request.channel))) {
    channels.removeHandler(channel)
    const answer: ChannelHandler = (context, operation?: { type?: unknown }) => {
      const type = String(operation?.type)
      return Object.hasOwn(handlers, type) ? (handlers[type] as ChannelHandler)(context, operation) : answerToUnknown
    }
    channels.handle(channel, failingInWords(channel, answer))
  }
}

/** What the page isn't told goes into the log. */
const failingInWords =
  (channel: string, handler: ChannelHandler): ChannelHandler =>
  async (...request) => {
    try {
      return await handler(...request)
    } catch (error) {
      const text = pageErrorText(error)
      if (text === errorText(error)) throw error
      log.error(`${channel} error:`, error)
      throw new Error(text, { cause: error })
    }
  }

/** Handlers that hand their arguments to the service's method of the same name. */
export function forward<F extends Family>(family: F, service: Service<F>): Handlers<F> {
  const methods = service as Readonly<Record<string, (...args: unknown[]) => unknown>>
  const handlers = Object.keys(family).map(key => [
    key,
    (_context: RequestContext, ...args: unknown[]) => Reflect.apply(methods[key] as ChannelHandler, service, args),
  ])
  return Object.fromEntries(handlers) as Handlers<F>
}
