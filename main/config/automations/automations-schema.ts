/*
 * Describes the shape of an automations configuration as zod schemas and derives most of the types
 * from them. A document maps event names to matchers, and each matcher holds its actions and
 * optional conditions. Parsing checks these from the inside out, and a last transform then sorts
 * the matchers under the event names in present use. Actions and conditions need more than a plain
 * schema: unknown kinds of action must survive parsing, and conditions can contain one another.
 */
import { z } from 'zod'
import { PERMISSION_MODE_ORDER } from '../../../common/config/permission-modes'
import { isWebAddress } from '../../../common/web-address'
import { log } from '../../logging/product-log'
import { type AutomationEvent, DEPRECATED_EVENT_ALIASES, isAutomationEvent } from './vocabulary'

export const PromptActionSchema = z.object({
  type: z.literal('prompt'),
  prompt: z.string().min(1, 'Prompt cannot be empty'),
  llmConnection: z.string().min(1).optional(),
  model: z.string().min(1).optional(),
})

/**
 * `abort` ends the checks on an empty URL, so it gets one message instead of two. A URL with a `$`
 * anywhere passes without an address check, because its final form is known only once the
 * variables are filled in.
 */
export const WebhookActionSchema = z.object({
  type: z.literal('webhook'),
  url: z
    .string()
    .min(1, { error: 'URL cannot be empty', abort: true })
    .refine(
      url => url.includes('$') || isWebAddress(url),
      'URL must be a valid http/https URL or contain $VAR templates',
    ),
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']).optional(),
  headers: z.record(z.string(), z.string()).optional(),
  bodyFormat: z.enum(['json', 'form', 'raw']).optional(),
  body: z.unknown().optional(),
  captureResponse: z.boolean().optional(),
  auth: z
    .discriminatedUnion('type', [
      z.object({ type: z.literal('basic'), username: z.string().min(1), password: z.string() }),
      z.object({ type: z.literal('bearer'), token: z.string().min(1) }),
    ])
    .optional(),
})

export type PromptAction = z.infer<typeof PromptActionSchema>
export type WebhookAction = z.infer<typeof WebhookActionSchema>

/** A kind of action that no handler runs, such as one of a later version. */
interface UnknownAction {
  type: string
  [field: string]: unknown
}

export type AutomationAction = PromptAction | WebhookAction | UnknownAction

/**
 * A guard is needed because `UnknownAction` has `type: string`, which also covers 'prompt'.
 * Comparing `type` alone would therefore not narrow the union.
 */
export const isPromptAction = (action: AutomationAction): action is PromptAction => action.type === 'prompt'
export const isWebhookAction = (action: AutomationAction): action is WebhookAction => action.type === 'webhook'

/**
 * The loose object keeps the fields besides `type`. Without them the specific schema would have
 * nothing to check, and an unknown action would lose its content.
 */
export const ActionDefinitionSchema = z
  .looseObject({ type: z.string() })
  .transform((action, context): AutomationAction => {
    const parsed = parseKnownAction(action)
    // An unknown kind passes through unchanged instead of making the whole configuration invalid.
    if (!parsed) return action
    // The parsed copy, not the input: fields that the specific schema doesn't declare are dropped
    // here.
    if (parsed.success) return parsed.data
    // Each fault keeps its own path below the action. An empty prompt in the first action is thus
    // reported at `actions.0.prompt`, with the schema's own message.
    for (const { path, message } of parsed.error.issues) {
      context.issues.push({ code: 'custom', path: [...path], message, input: action })
    }
    // Satisfies the return type only. The issues added above already make the parse fail.
    return z.NEVER
  })

/** A union of schemas would report a fault as "Invalid input" and not say where it is. */
function parseKnownAction(action: UnknownAction) {
  if (action.type === 'prompt') return PromptActionSchema.safeParse(action)
  return action.type === 'webhook' ? WebhookActionSchema.safeParse(action) : undefined
}

/**
 * Every field besides `condition` is optional, and a missing one sets no limit. Without a zone of
 * its own, the condition uses the matcher's.
 */
export const TimeConditionSchema = z.object({
  condition: z.literal('time'),
  after: z
    .string()
    .regex(/^\d{2}:\d{2}$/, 'Must be HH:MM format')
    .optional(),
  before: z
    .string()
    .regex(/^\d{2}:\d{2}$/, 'Must be HH:MM format')
    .optional(),
  weekday: z.array(z.enum(['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'])).optional(),
  timezone: z.string().optional(),
})

export const StateConditionSchema = z
  .object({
    condition: z.literal('state'),
    field: z.string().min(1, 'Field name cannot be empty'),
    value: z.unknown().optional(),
    from: z.unknown().optional(),
    to: z.unknown().optional(),
    contains: z.string().optional(),
    not_value: z.unknown().optional(),
  })
  .superRefine(({ value, from, to, contains, not_value }, context) => {
    // `from` and `to` share one slot, so giving both counts as 1 and is valid, while `value` with
    // `contains` counts as 2 and is refused. Only undefined means absent: a null is an operator
    // like any other value.
    const count = [value, from === undefined ? to : from, contains, not_value].filter(
      operator => operator !== undefined,
    ).length
    if (count === 1) return
    const rule = count === 0 ? 'have at least one operator' : 'use exactly one operator group'
    const message = `State condition must ${rule} (value, from/to, contains, or not_value)`
    context.addIssue({ code: 'custom', path: ['field'], message })
  })

export type TimeCondition = z.infer<typeof TimeConditionSchema>
export type StateCondition = z.infer<typeof StateConditionSchema>

/**
 * Written by hand because the type contains itself through `AutomationCondition`, which can't be
 * inferred from schemas that refer to each other.
 */
export interface LogicalCondition {
  condition: 'and' | 'or' | 'not'
  conditions: AutomationCondition[]
}

export type AutomationCondition = TimeCondition | StateCondition | LogicalCondition

/**
 * `z.lazy` puts off reading `AutomationConditionSchema`, a constant that is not initialised until
 * further down. The explicit return type breaks the circle for type inference.
 */
export const LogicalConditionSchema = z.object({
  condition: z.enum(['and', 'or', 'not']),
  conditions: z
    .array(z.lazy((): z.ZodType<AutomationCondition> => AutomationConditionSchema))
    .min(1, 'Logical condition must have at least one sub-condition'),
})

/**
 * The `condition` field picks the schema, so faults are reported for that one kind rather than for
 * all three.
 */
export const AutomationConditionSchema = z.discriminatedUnion('condition', [
  TimeConditionSchema,
  StateConditionSchema,
  LogicalConditionSchema,
])

/**
 * `id` is optional here, but `AutomationSystem` fills in a missing or empty one before it
 * validates, since histories and retries refer to it.
 */
export const AutomationMatcherSchema = z.object({
  id: z.string().optional(),
  name: z.string().optional(),
  /** A regular expression over what the event is about, such as the added label. */
  matcher: z.string().optional(),
  /** When the automation falls due, for "SchedulerTick" only. */
  cron: z.string().optional(),
  timezone: z.string().optional(),
  /** Like `labels`, given to the sessions that the automation starts. */
  permissionMode: z.enum(PERMISSION_MODE_ORDER).optional(),
  labels: z.array(z.string()).optional(),
  enabled: z.boolean().optional(),
  conditions: z.array(AutomationConditionSchema).optional(),
  actions: z.array(ActionDefinitionSchema).min(1, 'At least one action required'),
})

export type AutomationMatcher = z.infer<typeof AutomationMatcherSchema>

/** A configuration as it is written, with whatever event names it uses. */
export const AutomationsDocumentSchema = z.object({
  version: z.number().optional(),
  automations: z.record(z.string(), z.array(AutomationMatcherSchema)).optional(),
})

/** The configuration that runs: with known events only, each under its present name. */
export interface AutomationsConfig {
  version?: number
  automations: Partial<Record<AutomationEvent, AutomationMatcher[]>>
}

/**
 * A document without `automations` becomes an empty map, so readers of the result need not handle
 * its absence.
 */
export const AutomationsConfigSchema = AutomationsDocumentSchema.transform(
  ({ version, automations = {} }): AutomationsConfig => ({ version, automations: toKnownEvents(automations) }),
)

function toKnownEvents(automations: Record<string, AutomationMatcher[]>): AutomationsConfig['automations'] {
  const known: AutomationsConfig['automations'] = {}
  // Collected so that all unknown names end up in one warning.
  const unknownNames: string[] = []
  for (const [name, matchers] of Object.entries(automations)) {
    const presentName = DEPRECATED_EVENT_ALIASES.get(name)
    if (presentName) log.warn(`[automations] Deprecated event name "${name}" — use "${presentName}" instead`)
    const event = presentName ?? name
    // Appends instead of assigning, because an old name and its present one can both occur. Two
    // matchers under the old name and one under the new give three, in document order. The new
    // array leaves the parsed input untouched.
    if (isAutomationEvent(event)) known[event] = [...(known[event] ?? []), ...matchers]
    else unknownNames.push(name)
  }
  if (unknownNames.length > 0) log.warn(`[automations] Unknown event types ignored: ${unknownNames.join(', ')}`)
  return known
}
