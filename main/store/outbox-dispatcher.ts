import { setImmediate } from 'node:timers/promises'
import { errorText } from '../../common/error-text'
import type { DatabaseRuntime } from './database-runtime'
import { type OutboxEvent, type OutboxRow, requireTimestamp, requireWholeNumber, rowToEvent } from './outbox-event'

export { type OutboxEvent, rowToEvent } from './outbox-event'

/** Settling means delivered, failing means not delivered. An event can arrive more than once. */
export type OutboxConsumer = (event: OutboxEvent) => Promise<void>

export interface OutboxDispatcherOptions {
  /** From 1 to 500. */
  batchSize?: number
  now?: () => number
  /** The wait after a failed attempt, counted from 1. */
  retryDelayMs?: (attempt: number) => number
  /** Receives what ended a pass. The next pass starts afresh. */
  onError?: (error: unknown) => void
}

export interface OutboxPage {
  scanned: number
  delivered: number
  failed: number
  hasMore: boolean
}

const MAX_ERROR_LENGTH = 2000

/** Hands committed events to the one consumer, in order and one at a time, and repeats what failed. */
export class OutboxDispatcher {
  private readonly batchSize: number
  private readonly now: () => number
  private readonly retryDelayMs: (attempt: number) => number
  private readonly onError: (error: unknown) => void
  private timer: NodeJS.Timeout | undefined
  private runningPage: Promise<OutboxPage> | undefined
  private runningPass: Promise<void> | undefined

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly consumer: OutboxConsumer,
    options: OutboxDispatcherOptions = {},
  ) {
    this.batchSize = requireBatchSize(options.batchSize ?? 100)
    this.now = options.now ?? Date.now
    this.retryDelayMs = options.retryDelayMs ?? defaultRetryDelay
    this.onError = options.onError ?? (error => console.error('[outbox] dispatch failed', errorText(error)))
  }

  start(intervalMs = 500): void {
    if (!Number.isInteger(intervalMs) || intervalMs < 50) {
      throw new Error('Outbox interval must be an integer of at least 50ms')
    }
    if (this.timer) return
    this.timer = setInterval(() => this.runPass(), intervalMs)
    this.timer.unref()
    this.runPass()
  }

  /** A pass that is running finishes. */
  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  async dispatchUntilIdle(): Promise<void> {
    while ((await this.dispatchPending()).hasMore) {
      // Lets windows and sessions have their turn while a long backlog is worked off.
      await setImmediate()
    }
  }

  /** One page. While a page runs, everybody who asks gets the result of that one. */
  async dispatchPending(limit = this.batchSize): Promise<OutboxPage> {
    requireBatchSize(limit)
    this.runningPage ??= this.dispatchPage(limit).finally(() => {
      this.runningPage = undefined
    })
    return this.runningPage
  }

  private runPass(): void {
    this.runningPass ??= this.dispatchUntilIdle()
      .catch(this.onError)
      .finally(() => {
        this.runningPass = undefined
      })
  }

  private async dispatchPage(limit: number): Promise<OutboxPage> {
    const due = this.dueRows(this.time(), limit + 1)
    const rows = due.slice(0, limit)
    let delivered = 0
    for (const row of rows) {
      try {
        await this.consumer(rowToEvent(row))
        this.markDelivered(row.id)
        delivered += 1
      } catch (error) {
        this.markFailed(row, error)
      }
    }
    return { scanned: rows.length, delivered, failed: rows.length - delivered, hasMore: due.length > limit }
  }

  // New events come before repeated ones. Asking for each status by itself lets the index give the order;
  // delivered rows stay for ever, so a query that sorts or scans would slow down from day to day.
  private dueRows(now: number, count: number): OutboxRow[] {
    return this.database.read(connection => {
      const select = connection.prepare<[string, number, number], OutboxRow>(
        `SELECT rowid AS version, * FROM outbox_events INDEXED BY idx_outbox_delivery_created
         WHERE delivery_status = ? AND available_at <= ?
         ORDER BY available_at, created_at, id LIMIT ?`,
      )
      const pending = select.all('pending', now, count)
      return pending.length === count ? pending : [...pending, ...select.all('failed', now, count - pending.length)]
    })
  }

  private markDelivered(id: string): void {
    const now = this.time()
    const { changes } = this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE outbox_events
           SET delivery_status = 'delivered', attempts = attempts + 1, delivered_at = ?, last_error = NULL
           WHERE id = ? AND delivery_status <> 'delivered'`,
        )
        .run(now, id),
    )
    if (changes === 0) throw new Error(`Outbox event is no longer deliverable: ${id}`)
  }

  private markFailed(row: OutboxRow, error: unknown): void {
    const attempt = row.attempts + 1
    const delay = requireWholeNumber(this.retryDelayMs(attempt), 'Outbox retry delay must be a non-negative integer')
    const next = requireTimestamp(this.time() + delay, 'outbox retry timestamp')
    const text = (errorText(error).trim() || 'Unknown outbox consumer failure').slice(0, MAX_ERROR_LENGTH)
    const { changes } = this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE outbox_events
           SET delivery_status = 'failed', attempts = ?, available_at = ?, delivered_at = NULL, last_error = ?
           WHERE id = ? AND delivery_status <> 'delivered'`,
        )
        .run(attempt, next, text, row.id),
    )
    if (changes === 0) throw new Error(`Outbox event is no longer retryable: ${row.id}`)
  }

  private time(): number {
    return requireTimestamp(this.now(), 'outbox timestamp')
  }
}

/** 1, 2, 4, 8, 16 and 32 seconds, then a minute each time. */
function defaultRetryDelay(attempt: number): number {
  return Math.min(60_000, 1000 * 2 ** Math.min(attempt - 1, 6))
}

function requireBatchSize(size: number): number {
  if (Number.isInteger(size) && size >= 1 && size <= 500) return size
  throw new Error('Outbox batch size must be an integer between 1 and 500')
}
