/*
 * Listens on the bus and turns each matching automation's prompt actions into pending prompts,
 * which it passes to a callback without starting sessions itself. For every event it asks the
 * provider for the automations anew, filters them, fills in the templates and delivers the result
 * in one call. subscribe must come before any event can arrive, and dispose ends the deliveries.
 * Names for automations that have none are derived here too.
 */
import type { PermissionMode } from '../../../common/config/permission-modes'
import { createLogger } from '../../logging/debug-logger'
import { type AutomationMatcher, isPromptAction, isWebhookAction } from './automations-schema'
import type { WorkspaceEventBus } from './event-bus'
import { buildPromptEnv, expandEnvVars, parsePromptReferences } from './event-variables'
import { matcherMatches } from './matching'
import { type AutomationEvent, type EventPayload, isAppEvent } from './vocabulary'
import { DEFAULT_WEBHOOK_METHOD } from './webhook-request'

const MAX_NAME_LENGTH = 40

const logger = createLogger('prompt-handler')

/** The automations as they are at the moment of an event. */
export interface AutomationsConfigProvider {
  getMatchersForEvent(event: AutomationEvent): readonly AutomationMatcher[]
}

/** A prompt that wants a new session. */
export interface PendingPrompt {
  matcherId?: string
  automationName: string
  prompt: string
  /** Names after an "@", in lower case. */
  mentions: string[]
  labels?: string[]
  permissionMode?: PermissionMode
  llmConnection?: string
  model?: string
}

/** Turns the prompt actions of matching automations into prompts for the session layer. */
export class PromptHandler {
  readonly #configProvider: AutomationsConfigProvider
  readonly #onPromptsReady: ((prompts: PendingPrompt[]) => void) | undefined
  #bus: WorkspaceEventBus | undefined

  constructor(
    { onPromptsReady }: { onPromptsReady?: (prompts: PendingPrompt[]) => void },
    configProvider: AutomationsConfigProvider,
  ) {
    this.#onPromptsReady = onPromptsReady
    this.#configProvider = configProvider
  }

  subscribe(bus: WorkspaceEventBus): void {
    this.#bus = bus
    bus.onAny(this.handleEvent)
  }

  dispose(): void {
    this.#bus?.offAny(this.handleEvent)
    this.#bus = undefined
  }

  /**
   * subscribe and dispose must pass the same function to the bus, and it needs its `this` when
   * called from there; a field with an arrow function gives both.
   */
  readonly handleEvent = (event: AutomationEvent, payload: EventPayload): void => {
    // Agent events also arrive through onAny but start no prompts here. The check narrows the type
    // for matcherMatches as well.
    if (!isAppEvent(event)) return
    const matchers = this.#configProvider.getMatchersForEvent(event)
    // The prompts keep the order of the automations and, within each, of its actions.
    const prompts = matchers
      .filter(matcher => matcherMatches(matcher, event, payload))
      .flatMap(matcher => createPrompts(matcher, event, payload))
    // The callback is never called with an empty list.
    if (prompts.length === 0) return
    logger.debug(`[PromptHandler] Delivering ${prompts.length} prompts for ${event}`)
    this.#onPromptsReady?.(prompts)
  }
}

function createPrompts(matcher: AutomationMatcher, event: AutomationEvent, payload: EventPayload): PendingPrompt[] {
  // Holds only what the event carries, with quotes escaped in its texts. The user's webhook
  // variables aren't added, so a prompt that names one gets nothing in its place.
  const variables = buildPromptEnv(event, payload)
  return matcher.actions.filter(isPromptAction).map(action => {
    const prompt = expandEnvVars(action.prompt, variables)
    return {
      matcherId: matcher.id,
      automationName: deriveAutomationName(event, matcher),
      prompt,
      mentions: parsePromptReferences(prompt).mentions,
      labels: matcher.labels?.map(label => expandEnvVars(label, variables)),
      permissionMode: matcher.permissionMode,
      llmConnection: action.llmConnection,
      model: action.model,
    }
  })
}

/** The automation's own name, or one made from its first action. */
export function deriveAutomationName(event: string, { name, actions }: AutomationMatcher): string {
  // An empty name counts as none.
  if (name) return name
  const [action] = actions
  if (!action) return event
  // Shows the address as it is configured, with its variables not filled in.
  if (isWebhookAction(action)) return shorten(`Webhook ${action.method ?? DEFAULT_WEBHOOK_METHOD} ${action.url}`)
  if (!isPromptAction(action)) return event
  const [mention] = /@\S+/.exec(action.prompt) ?? []
  return mention ? `${mention} prompt` : shorten(action.prompt)
}

/**
 * The dots come on top of the limit: 41 characters become 40 and three dots, while 40 stay as they
 * are.
 */
const shorten = (text: string): string =>
  text.length > MAX_NAME_LENGTH ? `${text.slice(0, MAX_NAME_LENGTH)}...` : text
