/*
 * Examines automations whose shape is already known to be right and reports what would fail or
 * surprise at runtime. Each check is a generator that yields findings with a path into the
 * configuration. They pass upwards through `yield*` until the entry point collects them and adds
 * the file's name. Patterns, cron expressions and time zones are judged by trying them out, with a
 * thrown error turned into the message of a finding.
 */
import { parseCronExpression } from '../../../common/cron-expression'
import { repeatsChoice, repeatsRepetition } from '../regex-safety'
import type { ValidationIssue } from '../schemas/validation-result'
import {
  type AutomationCondition,
  type AutomationMatcher,
  type AutomationsConfig,
  isWebhookAction,
  type StateCondition,
  type TimeCondition,
} from './automations-schema'
import { MAX_CONDITION_DEPTH_EXCLUSIVE } from './conditions'

const MAX_PATTERN_LENGTH = 500
/**
 * Only a warning: deeper conditions still work until the hard limit is reached.
 */
const CONDITION_DEPTH_WARNING_THRESHOLD = 4

/** The events that carry an old and a new value. */
const TRANSITION_EVENTS: readonly string[] = ['PermissionModeChange', 'SessionStatusChange']

/**
 * Finds ".*.*" or ".+.+" side by side in the pattern's source; ".*a.*" doesn't count. Without the
 * "g" flag the expression keeps no position between calls, so it can be shared.
 */
const REPEATED_ANYTHING = /(?:\.\*){2}|(?:\.\+){2}/

/**
 * Throws for a pattern that doesn't compile, so call it only after the pattern has passed that
 * test, as checkPattern does.
 */
const isRisky = (pattern: string): boolean => {
  const regex = new RegExp(pattern)
  return REPEATED_ANYTHING.test(pattern) || repeatsRepetition(regex) || repeatsChoice(regex)
}

type Finding = Omit<ValidationIssue, 'file'>

/**
 * Takes the severity first, which gives the two makers below; both leave the suggestion undefined
 * when there is none.
 */
const finding =
  (severity: Finding['severity']) =>
  (path: string, message: string, suggestion?: string): Finding => ({ severity, path, message, suggestion })
const error = finding('error')
const warning = finding('warning')

/** What the shape of a configuration doesn't tell: expressions, time zones and combinations that make no sense. */
export function runMatcherSemanticValidations({ automations }: AutomationsConfig, file: string): ValidationIssue[] {
  // Paths look like "automations.LabelAdd[0]", and the checks append to them, as in
  // "automations.LabelAdd[0].actions[1].url". Spreading runs each generator to its end.
  const findings = Object.entries(automations).flatMap(([event, matchers]) =>
    matchers.flatMap((matcher, index) => [...checkMatcher(matcher, `automations.${event}[${index}]`, event)]),
  )
  return findings.map(found => ({ file, ...found }))
}

/**
 * The checks don't depend on each other: a broken cron expression doesn't hide a wrong time zone
 * or a bad condition in the same automation.
 */
function* checkMatcher(automation: AutomationMatcher, path: string, event: string): Generator<Finding> {
  const { permissionMode, matcher, cron, timezone, actions, conditions } = automation
  if (permissionMode === 'allow-all') {
    yield warning(
      `${path}.permissionMode`,
      'permissionMode "allow-all" auto-runs permitted actions; filesystem scope follows File Access and Full Access uses current OS user permissions — use with caution',
      'Consider using "safe" or "ask" permission mode instead',
    )
  }
  if (matcher !== undefined) yield* checkPattern(matcher, `${path}.matcher`)
  // Undefined means either that there is no expression or that it parses. The comparison is with
  // undefined, because an error's message may be empty and is a failure all the same.
  const cronFailure = cron === undefined ? undefined : failureOf(() => parseCronExpression(cron))
  if (cronFailure !== undefined) {
    yield error(
      `${path}.cron`,
      `Invalid cron expression: ${cronFailure}`,
      'Use standard 5-field cron format: minute hour day-of-month month day-of-week',
    )
  }
  if (timezone !== undefined && !isTimeZone(timezone)) {
    const suggestion = 'Use IANA timezone format like "Europe/Budapest" or "America/New_York"'
    yield error(`${path}.timezone`, `Invalid timezone: ${timezone}`, suggestion)
  }
  for (const [index, action] of actions.entries()) {
    // A "$" anywhere in the address is enough for the warning, whether or not a variable's name
    // follows.
    if (!isWebhookAction(action) || !action.url.includes('$')) continue
    yield warning(
      `${path}.actions[${index}].url`,
      'Webhook URL contains variable templates — will be validated at runtime after expansion',
      'Ensure the referenced DRELLIS_WH_* variables are set in your shell profile',
    )
  }
  if (cron !== undefined && event !== 'SchedulerTick') {
    yield warning(
      `${path}.cron`,
      'Cron expressions are only used for SchedulerTick events',
      'Move this automation to the SchedulerTick event or use matcher instead',
    )
  }
  if (conditions) yield* validateConditionsArray(conditions, `${path}.conditions`, event, 0)
}

function* checkPattern(pattern: string, path: string): Generator<Finding> {
  // The length comes first, so that an overlong pattern is neither compiled nor analysed. 500
  // characters pass, 501 don't.
  if (pattern.length > MAX_PATTERN_LENGTH) {
    const message = `Regex pattern too long (${pattern.length} chars, max ${MAX_PATTERN_LENGTH})`
    yield error(path, message, 'Simplify the regex pattern or split into multiple matchers')
    return
  }
  const failure = failureOf(() => new RegExp(pattern))
  if (failure !== undefined) {
    const suggestion = 'Fix the regex pattern or remove the matcher to match all events'
    yield error(path, `Invalid regex pattern: ${failure}`, suggestion)
  } else if (isRisky(pattern)) {
    yield error(
      path,
      'Regex pattern rejected: potential catastrophic backtracking (ReDoS)',
      'Avoid nested quantifiers like (a+)+, (.*)+, (.+)*, ([a-z]+)+, and repeated alternation like (a|a)+',
    )
  }
}

/**
 * The outermost array has depth 0, and each "and", "or" or "not" adds one. A nested path reads
 * like "conditions[0].conditions[2]".
 */
function* validateConditionsArray(
  conditions: readonly AutomationCondition[],
  path: string,
  event: string,
  depth: number,
): Generator<Finding> {
  // Each array beyond the threshold warns for itself, so a chain that reaches depth 6 warns at 5
  // and again at 6.
  if (depth > CONDITION_DEPTH_WARNING_THRESHOLD) {
    yield warning(path, `Condition nesting depth ${depth} — consider simplifying`)
  }
  if (depth >= MAX_CONDITION_DEPTH_EXCLUSIVE) {
    yield error(path, `Condition nesting exceeds maximum depth of ${MAX_CONDITION_DEPTH_EXCLUSIVE}`)
    // Stopping here bounds the recursion, however deep the configuration nests.
    return
  }
  for (const [index, condition] of conditions.entries()) {
    const place = `${path}[${index}]`
    // What is neither a time nor a state condition holds further conditions, so a new kind of
    // condition needs its own branch before the last one.
    if (condition.condition === 'time') yield* validateTimeCondition(condition, place)
    else if (condition.condition === 'state') yield* validateStateCondition(condition, place, event)
    else yield* validateConditionsArray(condition.conditions, `${place}.conditions`, event, depth + 1)
  }
}

function* validateTimeCondition(condition: TimeCondition, path: string): Generator<Finding> {
  for (const key of ['after', 'before'] as const) {
    const time = condition[key]
    // Two digits are required for the hour: "09:00" and "23:59" pass, "9:00" and "24:00" don't.
    if (time && !/^(?:[01]\d|2[0-3]):[0-5]\d$/.test(time))
      yield error(`${path}.${key}`, `Invalid time value: "${time}"`)
  }
  const { timezone } = condition
  if (timezone !== undefined && !isTimeZone(timezone)) {
    yield error(`${path}.timezone`, `Invalid timezone: "${timezone}"`)
  }
}

function* validateStateCondition({ from, to }: StateCondition, path: string, event: string): Generator<Finding> {
  // Conditions that use neither "from" nor "to" suit every event.
  if ((from === undefined && to === undefined) || TRANSITION_EVENTS.includes(event)) return
  yield warning(
    path,
    `from/to transition checks are typically used with PermissionModeChange or SessionStatusChange events, not ${event}`,
  )
}

/** The platform's list of zones lacks "UTC", so the formatter decides. */
const isTimeZone = (timeZone: string): boolean =>
  failureOf(() => new Intl.DateTimeFormat('en-US', { timeZone })) === undefined

/**
 * Answers the message of what the attempt throws, or undefined when it succeeds. The attempt's
 * result is dropped.
 */
function failureOf(attempt: () => unknown): string | undefined {
  try {
    attempt()
    return undefined
  } catch (failure) {
    return failure instanceof Error ? failure.message : 'Unknown error'
  }
}
