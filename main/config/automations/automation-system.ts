import { randomBytes } from 'node:crypto'
import { isRecord } from '../../../common/is-record'
import type { HookMap } from '../../../platform/agent-sdk/types'
import { createLogger } from '../../logging/debug-logger'
import { log } from '../../logging/product-log'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import type { AutomationMatcher, AutomationsConfig } from './automations-schema'
import { type EventErrorListener, WorkspaceEventBus } from './event-bus'
import { EventLogHandler } from './event-log-handler'
import { matcherMatchesSdk } from './matching'
import { type AutomationsConfigProvider, type PendingPrompt, PromptHandler } from './prompt-handler'
import { SchedulerService } from './scheduler-service'
import { describeChanges, type SessionMetadataSnapshot } from './session-changes'
import { validateAutomationsConfig } from './validate-automations'
import type { AgentEvent, AutomationEvent, EventPayload } from './vocabulary'
import { WebhookHandler } from './webhook-handler'
import type { WebhookResult } from './webhook-request'

const logger = createLogger('automation-system')

export interface AutomationSystemOptions {
  workspaceRootPath: string
  workspaceId: string
  enableScheduler?: boolean
  onPromptsReady?: (prompts: PendingPrompt[]) => void
  onWebhookResults?: (results: WebhookResult[]) => void
  /** Hears of handlers that failed. */
  onError?: EventErrorListener
}

export interface AutomationsReload {
  success: boolean
  /** Counts actions. */
  automationCount: number
  errors: string[]
}

/** The automations of one workspace: what happens there comes in as events, prompts and webhooks go out. */
export class AutomationSystem implements AutomationsConfigProvider {
  readonly #workspaceRootPath: string
  readonly #workspaceId: string
  readonly #eventBus: WorkspaceEventBus
  readonly #handlers: readonly { dispose(): void }[]
  readonly #lastKnownMetadata = new Map<string, SessionMetadataSnapshot>()
  #config: AutomationsConfig = { automations: {} }
  #scheduler: SchedulerService | undefined
  #isDisposed = false

  /** Fails when the workspace's configuration can't be read. An invalid one leaves it without automations. */
  constructor(options: AutomationSystemOptions) {
    this.#workspaceRootPath = options.workspaceRootPath
    this.#workspaceId = options.workspaceId
    this.#eventBus = new WorkspaceEventBus(options.onError)
    const { success, errors } = this.reloadConfig()
    if (!success) log.warn('[AutomationSystem] Invalid automations config:', errors)
    const handlers = [new PromptHandler(options, this), new WebhookHandler(options, this), new EventLogHandler(options)]
    for (const handler of handlers) handler.subscribe(this.#eventBus)
    this.#handlers = handlers
    if (options.enableScheduler) this.startScheduler()
  }

  /** Takes over the stored configuration. An invalid one changes nothing. */
  reloadConfig(): AutomationsReload {
    const store = getStructuredStateStore()
    const stored = store.loadWorkspaceDomain(this.#workspaceRootPath, 'automations') ?? {}
    const isChanged = giveMatcherIds(stored)
    const { config, errors } = validateAutomationsConfig(stored)
    if (!config) return { success: false, automationCount: 0, errors }
    this.#config = config
    if (isChanged) {
      try {
        store.saveWorkspaceDomain(this.#workspaceRootPath, 'automations', stored)
      } catch (error) {
        logger.warn('[AutomationSystem] Could not store new matcher IDs:', error)
      }
    }
    const automationCount = this.getActionCount()
    logger.debug(`[AutomationSystem] Reloaded ${automationCount} actions`)
    return { success: true, automationCount, errors: [] }
  }

  getConfig(): AutomationsConfig {
    return this.#config
  }

  getMatchersForEvent(event: AutomationEvent): readonly AutomationMatcher[] {
    return this.#config.automations[event] ?? []
  }

  getActionCount(): number {
    return Object.values(this.#config.automations).flatMap(matchers => matchers.flatMap(({ actions }) => actions))
      .length
  }

  startScheduler(): void {
    if (this.#scheduler) return
    this.#scheduler = new SchedulerService(({ localTime, timestamp }) => {
      // Not awaited: a webhook that hangs must not cost the automations of the next minutes their tick.
      void this.emit('SchedulerTick', { ...this.#stamp(), localTime, utcTime: timestamp })
    })
    this.#scheduler.start()
  }

  stopScheduler(): void {
    this.#scheduler?.stop()
    this.#scheduler = undefined
  }

  emit(event: AutomationEvent, payload: EventPayload): Promise<void> {
    return this.#eventBus.emit(event, payload)
  }

  /** For the owner to call after the workspace's labels were changed. */
  emitLabelConfigChange(): Promise<void> {
    return this.emit('LabelConfigChange', this.#stamp())
  }

  /** Raises an event for each difference to what was known of the session, and answers the events' names. */
  async updateSessionMetadata(sessionId: string, next: SessionMetadataSnapshot): Promise<AutomationEvent[]> {
    const changes = describeChanges(this.#lastKnownMetadata.get(sessionId) ?? {}, next)
    // Remembered first, so that an update during the awaits below doesn't raise the same events again.
    this.setInitialSessionMetadata(sessionId, next)
    const common = { ...this.#stamp(), sessionId, sessionName: next.sessionName }
    for (const { event, fields } of changes) await this.emit(event, { ...common, ...fields })
    return changes.map(({ event }) => event)
  }

  /** Takes note of a session that is new to the engine, without an event. */
  setInitialSessionMetadata(sessionId: string, snapshot: SessionMetadataSnapshot): void {
    this.#lastKnownMetadata.set(sessionId, { ...snapshot, labels: [...(snapshot.labels ?? [])] })
  }

  getSessionMetadata(sessionId: string): SessionMetadataSnapshot | undefined {
    return this.#lastKnownMetadata.get(sessionId)
  }

  removeSessionMetadata(sessionId: string): void {
    this.#lastKnownMetadata.delete(sessionId)
  }

  /** How many automations match something an agent does. None of them runs yet. */
  async executeAgentEvent(event: AgentEvent, input: Record<string, unknown>, _signal?: AbortSignal): Promise<number> {
    return this.getMatchersForEvent(event).filter(matcher => matcherMatchesSdk(matcher, event, input)).length
  }

  /** The agent program has no hooks to call for automations. */
  buildSdkHooks(): HookMap {
    return {}
  }

  isDisposed(): boolean {
    return this.#isDisposed
  }

  dispose(): void {
    this.#isDisposed = true
    this.stopScheduler()
    for (const handler of this.#handlers) handler.dispose()
    this.#eventBus.dispose()
    this.#lastKnownMetadata.clear()
  }

  #stamp() {
    return { workspaceId: this.#workspaceId, timestamp: Date.now() }
  }
}

/** Histories and retries name a matcher by its id. Answers whether one was missing. */
function giveMatcherIds({ automations }: Record<string, unknown>): boolean {
  const matchers = isRecord(automations) ? Object.values(automations).flat() : []
  const nameless = matchers.filter(isRecord).filter(({ id }) => id === undefined || id === '')
  for (const matcher of nameless) matcher.id = randomBytes(3).toString('hex')
  return nameless.length > 0
}
