import { createLogger } from '../../logging/debug-logger'
import { isWebhookAction, type WebhookAction } from './automations-schema'
import { EndpointRateLimiter } from './endpoint-rate-limiter'
import type { WorkspaceEventBus } from './event-bus'
import { buildBaseEventEnv, type EventVariables, expandEnvVars, withWebhookVariables } from './event-variables'
import { appendAutomationHistoryEntry, createWebhookHistoryEntry } from './history'
import { matcherMatches } from './matching'
import type { AutomationsConfigProvider } from './prompt-handler'
import { RetryScheduler } from './retry-scheduler'
import { type AutomationEvent, type EventPayload, isAppEvent } from './vocabulary'
import { executeWithRetry, isTransientFailure, redactUrl, type WebhookResult } from './webhook-request'

const IMMEDIATE_RETRIES = 2

const logger = createLogger('webhook-handler')

export interface WebhookHandlerOptions {
  workspaceRootPath: string
  onWebhookResults?: (results: WebhookResult[]) => void
}

interface WebhookTask {
  matcherId: string
  action: WebhookAction
}

/** Runs the webhook actions of matching automations and records what became of them. */
export class WebhookHandler {
  readonly #options: WebhookHandlerOptions
  readonly #configProvider: AutomationsConfigProvider
  readonly #rateLimiter = new EndpointRateLimiter()
  readonly #retryScheduler: RetryScheduler
  #bus: WorkspaceEventBus | undefined

  constructor(options: WebhookHandlerOptions, configProvider: AutomationsConfigProvider) {
    this.#options = options
    this.#configProvider = configProvider
    this.#retryScheduler = new RetryScheduler(options)
  }

  subscribe(bus: WorkspaceEventBus): void {
    this.#bus = bus
    bus.onAny(this.handleEvent)
    this.#retryScheduler.start()
  }

  dispose(): void {
    this.#bus?.offAny(this.handleEvent)
    this.#bus = undefined
    this.#retryScheduler.dispose()
  }

  readonly handleEvent = async (event: AutomationEvent, payload: EventPayload): Promise<void> => {
    if (!isAppEvent(event)) return
    const tasks = this.#configProvider
      .getMatchersForEvent(event)
      .filter(matcher => matcherMatches(matcher, event, payload))
      .flatMap(({ id, actions }) =>
        actions.filter(isWebhookAction).map((action): WebhookTask => ({ matcherId: id || 'unknown', action })),
      )
    if (tasks.length === 0) return
    logger.debug(`[WebhookHandler] Processing ${tasks.length} webhooks for ${event}`)
    const eventVariables = buildBaseEventEnv(event, payload)
    const variables = withWebhookVariables(eventVariables)
    const results = await Promise.all(tasks.map(({ action }) => this.#send(action, variables)))
    for (const [index, task] of tasks.entries()) {
      const result = results[index]
      if (result) await this.#record(task, result, eventVariables)
    }
    this.#options.onWebhookResults?.(results)
  }

  async #send(action: WebhookAction, variables: EventVariables): Promise<WebhookResult> {
    const url = expandEnvVars(action.url, variables)
    if (this.#rateLimiter.allow(url)) {
      return executeWithRetry(action, { variables, retry: { maxAttempts: IMMEDIATE_RETRIES } })
    }
    const error = 'Rate-limited: too many requests to this endpoint'
    return { type: 'webhook', url, statusCode: 0, success: false, error, durationMs: 0, attempts: 0 }
  }

  async #record({ matcherId, action }: WebhookTask, result: WebhookResult, variables: EventVariables): Promise<void> {
    const { workspaceRootPath } = this.#options
    const { error = 'Unknown error' } = result
    const url = shownUrl(action.url, variables)
    if (!result.success) logger.debug(`[WebhookHandler] ${url} → ${error}`)
    try {
      const outcome = { ...result, url, matcherId, ok: result.success, method: action.method }
      await appendAutomationHistoryEntry(workspaceRootPath, createWebhookHistoryEntry(outcome))
    } catch (failure) {
      logger.error('[WebhookHandler] Failed to write history:', failure)
    }
    // A request that was held back has no attempts and isn't repeated.
    if (!isTransientFailure(result) || (result.attempts ?? 0) <= 1) return
    try {
      this.#retryScheduler.enqueue({ matcherId, action, variables, url, error })
    } catch (failure) {
      logger.error('[WebhookHandler] Failed to enqueue for deferred retry:', failure)
    }
  }
}

/** The address for logs and histories: where it holds a token, it shows stars. A variable may also hold all of it. */
function shownUrl(url: string, eventVariables: EventVariables): string {
  const hideTokens = (value: string) => (/^https?:\/\//.test(value) ? value : '***')
  return redactUrl(expandEnvVars(url, withWebhookVariables(eventVariables, hideTokens)))
}
