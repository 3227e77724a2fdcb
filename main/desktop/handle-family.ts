import { errorText } from '../../common/error-text'
import type { Check } from '../../common/ipc/argument-checks'
import type { Args, Reply, Request } from '../../common/ipc/contract'
import { type ChannelHandler, desktopShell, type ShellPage } from '../../platform/desktop-shell/main'
import { log } from '../logging/product-log'
import { installOnce } from '../store/install-once'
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

/** Fails for a conversation that the pages of this account may not reach. Installed before the first window opens. */
export const sessionGuard = installOnce<(sessionId: string) => void>('Nobody tells whose conversations these are')

/** Registers a handler for every channel of the family; an earlier one of the same name gives way. */
export function handleFamily<F extends Family>(family: F, handlers: Handlers<F>): void {
  const { channels } = desktopShell()
  for (const [key, { channel, sessionOf, checks }] of Object.entries(family)) {
    channels.removeHandler(channel)
    // The compiler has matched each handler to its channel; the wire carries plain lists of arguments.
    const handler = checks ? forChecked(checks, handlers[key] as ChannelHandler) : (handlers[key] as ChannelHandler)
    channels.handle(channel, failingInWords(channel, sessionOf ? forOwnSessions(sessionOf, handler) : handler))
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

const forOwnSessions =
  (sessionOf: (...args: unknown[]) => unknown, handler: ChannelHandler): ChannelHandler =>
  (context, ...args) => {
    const sessionId = sessionOf(...args)
    if (typeof sessionId === 'string') sessionGuard.reach()(sessionId.trim())
    // The database would take a list with an id in it for the id.
    else if (sessionId !== undefined && sessionId !== null) throw new TypeError('The id of a conversation is no text')
    return handler(context, ...args)
  }

const forChecked =
  (checks: readonly Check<unknown>[], handler: ChannelHandler): ChannelHandler =>
  (context, ...args) => {
    const odd = checks.findIndex((check, place) => !check(args[place]))
    if (odd >= 0) throw new TypeError(`Argument ${odd + 1} has another type`)
    return handler(context, ...args)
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
