/*
 * Delivers each event to the handlers registered for its name and to those that listen to every
 * event. An emission first has to pass the disposal check and the rate window of its name. The
 * handlers then run side by side, each inside a wrapper that logs and reports its failure.
 * Disposal is final: later registrations and events are ignored with a warning.
 */
import { createLogger } from '../../logging/debug-logger'
import type { AutomationEvent, EventPayload } from './vocabulary'

const DEFAULT_RATE_LIMIT = 10
const SCHEDULER_RATE_LIMIT = 60
const RATE_WINDOW_MS = 60_000

const logger = createLogger('event-bus')

export type EventHandler = (payload: EventPayload) => void | Promise<void>
export type AnyEventHandler = (event: AutomationEvent, payload: EventPayload) => void | Promise<void>
export type EventErrorListener = (event: AutomationEvent, error: unknown) => void

/** How many events of one name are let through in a minute. */
export const getRateLimit = (event: string): number =>
  event === 'SchedulerTick' ? SCHEDULER_RATE_LIMIT : DEFAULT_RATE_LIMIT

/** Takes the events of one workspace to their handlers. An automation that sets off itself runs into the rate limit. */
export class WorkspaceEventBus {
  /**
   * Sets, so a function registered twice for the same event runs once.
   */
  readonly #handlers = new Map<AutomationEvent, Set<EventHandler>>()
  readonly #anyHandlers = new Set<AnyEventHandler>()
  /**
   * One window per name. It opens with the first event after the previous one ran out and isn't
   * aligned to clock minutes.
   */
  readonly #rateWindows = new Map<AutomationEvent, { count: number; startedAt: number }>()
  readonly #onError: EventErrorListener | undefined
  #isDisposed = false

  constructor(onError?: EventErrorListener) {
    this.#onError = onError
  }

  /** Settles when every handler has. A handler that fails keeps none of the others from running. */
  async emit(event: AutomationEvent, payload: EventPayload): Promise<void> {
    if (this.#isDisposed) {
      logger.warn(`[EventBus] Attempted to emit after disposal: ${event}`)
      return
    }
    // A dropped event resolves like a delivered one, so the caller can't tell them apart.
    if (!this.#admit(event)) return
    // Copies, so that handlers which register or remove others while running don't change who gets
    // this event.
    const handlers = [...(this.#handlers.get(event) ?? [])]
    const anyHandlers = [...this.#anyHandlers]
    await Promise.all([
      ...handlers.map(handler => this.#run(event, 'Handler', () => handler(payload))),
      ...anyHandlers.map(handler => this.#run(event, 'Any-handler', () => handler(event, payload))),
    ])
    logger.debug(`[EventBus] Emitted: ${event} (${handlers.length} handlers, ${anyHandlers.length} any-handlers)`)
  }

  on(event: AutomationEvent, handler: EventHandler): void {
    if (this.#isDisposed) {
      logger.warn(`[EventBus] Attempted to register handler after disposal: ${event}`)
      return
    }
    this.#handlers.set(event, (this.#handlers.get(event) ?? new Set()).add(handler))
  }

  off(event: AutomationEvent, handler: EventHandler): void {
    this.#handlers.get(event)?.delete(handler)
  }

  onAny(handler: AnyEventHandler): void {
    if (this.#isDisposed) logger.warn('[EventBus] Attempted to register any-handler after disposal')
    else this.#anyHandlers.add(handler)
  }

  offAny(handler: AnyEventHandler): void {
    this.#anyHandlers.delete(handler)
  }

  /** Those of the event, or all of them: an empty bus need not be fed. */
  getHandlerCount(event?: AutomationEvent): number {
    // With a name given, the handlers for every event are left out. Without one they are the
    // starting value of the sum.
    if (event) return this.#handlers.get(event)?.size ?? 0
    return [...this.#handlers.values()].reduce((count, { size }) => count + size, this.#anyHandlers.size)
  }

  /**
   * Handlers that are already running aren't interrupted; an emission under way still waits for
   * them.
   */
  dispose(): void {
    this.#isDisposed = true
    this.#handlers.clear()
    this.#anyHandlers.clear()
    this.#rateWindows.clear()
  }

  /**
   * Ten `LabelAdd` events within 20 seconds use up the limit, so one at 30 seconds is refused. At
   * 60 seconds after the first, a new window starts from 0. Refused events aren't counted and
   * don't prolong the window.
   */
  #admit(event: AutomationEvent): boolean {
    const now = Date.now()
    let window = this.#rateWindows.get(event)
    if (!window || now - window.startedAt >= RATE_WINDOW_MS) {
      window = { count: 0, startedAt: now }
      this.#rateWindows.set(event, window)
    }
    const limit = getRateLimit(event)
    if (window.count >= limit) {
      const fired = `${event} fired ${window.count} times in ${Math.round((now - window.startedAt) / 1000)}s`
      logger.warn(`[EventBus] Rate limit: ${fired} (limit: ${limit}/min), dropping`)
      return false
    }
    window.count++
    return true
  }

  /**
   * Takes a function rather than a promise so that the call itself happens inside the `try`. That
   * catches a synchronous throw as well as a rejection, and `Promise.all` in `emit` goes on
   * waiting for the other handlers.
   */
  async #run(event: AutomationEvent, kind: string, call: () => void | Promise<void>): Promise<void> {
    try {
      await call()
    } catch (error) {
      logger.error(`[EventBus] ${kind} error for ${event}:`, error)
      this.#onError?.(event, error)
    }
  }
}
