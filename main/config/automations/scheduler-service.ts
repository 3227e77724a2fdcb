import { createLogger } from '../../logging/debug-logger'
import { log } from '../../logging/product-log'

const MINUTE = 60_000
const DAY_NAMES = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

const logger = createLogger('scheduler')

export interface SchedulerTick {
  /** ISO 8601, in UTC. The other fields are read from the local clock. */
  timestamp: string
  localTime: string
  hour: number
  minute: number
  dayOfWeek: number
  dayName: string
}

/** Ticks at the start of every minute. */
export class SchedulerService {
  readonly #onTick: (tick: SchedulerTick) => void | Promise<void>
  #timer: NodeJS.Timeout | undefined
  #lastMinute = 0
  #isTicking = false

  constructor(onTick: (tick: SchedulerTick) => void | Promise<void>) {
    this.#onTick = onTick
  }

  start(): void {
    if (this.#timer) return
    this.#lastMinute = currentMinute()
    this.#awaitNextMinute()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  /** Skipped while the previous tick still runs. */
  async tick(): Promise<void> {
    if (this.#isTicking) {
      log.warn('[SchedulerService] Previous tick still running, skipping')
      return
    }
    this.#isTicking = true
    try {
      const tick = describeTick(new Date())
      logger.debug(`[SchedulerService] TICK at ${tick.localTime} UTC: ${tick.timestamp}`)
      await this.#onTick(tick)
      logger.debug('[SchedulerService] TICK callback completed')
    } catch (error) {
      log.error('[SchedulerService] Tick failed:', error)
    } finally {
      this.#isTicking = false
    }
  }

  /** Aims anew each time: a fixed interval would drift away from the minute, and a sleep of the machine shift it. */
  #awaitNextMinute(): void {
    this.#timer = setTimeout(
      () => {
        this.#awaitNextMinute()
        // The system clock may have been set back a little, and the old minute must not run twice.
        if (currentMinute() === this.#lastMinute) return
        this.#lastMinute = currentMinute()
        void this.tick()
      },
      MINUTE - (Date.now() % MINUTE),
    )
  }
}

const currentMinute = (): number => Math.floor(Date.now() / MINUTE)

const describeTick = (now: Date): SchedulerTick => ({
  timestamp: now.toISOString(),
  localTime: now.toTimeString().slice(0, 5),
  hour: now.getHours(),
  minute: now.getMinutes(),
  dayOfWeek: now.getDay(),
  dayName: DAY_NAMES[now.getDay()] ?? '',
})
