import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import { createLogger } from '../../logging/debug-logger'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import { type WebhookAction, WebhookActionSchema } from './automations-schema'
import { type EventVariables, withWebhookVariables } from './event-variables'
import { appendAutomationHistoryEntry, createWebhookHistoryEntry } from './history'
import { executeWebhookRequest } from './webhook-request'

const MINUTE = 60_000
/** Before the first, second and third deferred attempt. */
const DEFERRED_DELAYS_MS = [5 * MINUTE, 30 * MINUTE, 60 * MINUTE] as const
const MAX_DEFERRED_ATTEMPTS = DEFERRED_DELAYS_MS.length
const TICK_INTERVAL_MS = MINUTE
const FIRST_TICK_DELAY_MS = 5000

const logger = createLogger('retry-scheduler')

/** A request that waits for its server to recover. Its templates are filled in anew each time, so no secret is stored. */
const RetryEntrySchema = z.object({
  id: z.string(),
  matcherId: z.string(),
  action: WebhookActionSchema,
  variables: z.record(z.string(), z.string()),
  expandedUrl: z.string(),
  /** Deferred attempts made so far. */
  deferredAttempt: z.number(),
  nextRetryAt: z.number(),
  createdAt: z.number(),
  lastError: z.string(),
})

type RetryEntry = z.infer<typeof RetryEntrySchema>

export interface FailedWebhook {
  matcherId: string
  action: WebhookAction
  /** Those of the event alone. */
  variables: EventVariables
  /** As it may be shown. */
  url: string
  error: string
}

/** Sends failed webhooks again after 5 minutes, half an hour and an hour, also over restarts of the program. */
export class RetryScheduler {
  readonly #workspaceRootPath: string
  #timers: NodeJS.Timeout[] = []
  #isTicking = false

  constructor({ workspaceRootPath }: { workspaceRootPath: string }) {
    this.#workspaceRootPath = workspaceRootPath
  }

  start(): void {
    if (this.#timers.length > 0) return
    const tick = () => void this.tick()
    this.#timers = [setInterval(tick, TICK_INTERVAL_MS), setTimeout(tick, FIRST_TICK_DELAY_MS)]
  }

  dispose(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    this.#timers = []
  }

  enqueue({ matcherId, action, variables, url, error }: FailedWebhook): void {
    const now = Date.now()
    const entry: RetryEntry = {
      id: `${matcherId}-${now}-${randomBytes(4).toString('hex')}`,
      matcherId,
      action,
      variables,
      expandedUrl: url,
      deferredAttempt: 0,
      nextRetryAt: now + DEFERRED_DELAYS_MS[0],
      createdAt: now,
      lastError: error,
    }
    getStructuredStateStore().appendAutomationRetry(this.#workspaceRootPath, entry)
    logger.debug(`[RetryScheduler] Enqueued ${entry.id} — next retry in ${DEFERRED_DELAYS_MS[0] / MINUTE}m`)
  }

  /** Tries every request that is due. */
  async tick(): Promise<void> {
    if (this.#isTicking) return
    this.#isTicking = true
    try {
      const queue = getStructuredStateStore().loadAutomationRetryQueue(this.#workspaceRootPath)
      for (const entry of queue.map(stored => RetryEntrySchema.safeParse(stored).data)) {
        if (!entry || entry.nextRetryAt > Date.now()) continue
        const next = await this.#retry(entry)
        // Each entry is settled at once: a quit during a long check must not send the others' requests twice.
        const kept = next ? [next] : []
        getStructuredStateStore().replaceAutomationRetryQueue(this.#workspaceRootPath, kept, [entry.id])
      }
    } catch (error) {
      logger.error('[RetryScheduler] Tick error:', error)
    } finally {
      this.#isTicking = false
    }
  }

  /** Answers the entry for the next attempt, if there is to be one. */
  async #retry(entry: RetryEntry): Promise<RetryEntry | undefined> {
    const { id, matcherId, action, expandedUrl } = entry
    const attempts = entry.deferredAttempt + 1
    logger.debug(`[RetryScheduler] Retrying ${id} (deferred attempt ${attempts}/${MAX_DEFERRED_ATTEMPTS})`)
    const result = await executeWebhookRequest(action, { variables: withWebhookVariables(entry.variables) })
    const delay = DEFERRED_DELAYS_MS[attempts]
    if (!result.success && delay !== undefined) {
      logger.debug(`[RetryScheduler] ${id} failed — next retry in ${delay / MINUTE}m`)
      const lastError = result.error ?? 'Unknown error'
      return { ...entry, deferredAttempt: attempts, nextRetryAt: Date.now() + delay, lastError }
    }
    if (!result.success) {
      logger.debug(`[RetryScheduler] ${id} permanently failed after ${MAX_DEFERRED_ATTEMPTS} deferred attempts`)
    }
    const { statusCode, durationMs, error, success: ok } = result
    const outcome = { matcherId, ok, method: action.method, url: expandedUrl, statusCode, durationMs, error, attempts }
    await appendAutomationHistoryEntry(this.#workspaceRootPath, createWebhookHistoryEntry(outcome)).catch(failure =>
      logger.error('[RetryScheduler] Failed to write history:', failure),
    )
    return undefined
  }
}
