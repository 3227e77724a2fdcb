/*
 * Decides whether an automation fires. Events of the workspace and of agents enter through
 * separate functions, which reduce the event to one text; from there both take the same path:
 * first the switch, the cron expression or the pattern, then the conditions on the whole payload.
 * Scheduler ticks read the clock here and not the payload's timestamp.
 */
import { nextRunTime } from '../../../common/cron-expression'
import { createLogger } from '../../logging/debug-logger'
import { matchesInTime } from '../regex-safety'
import type { AutomationMatcher } from './automations-schema'
import { evaluateConditions } from './conditions'
import type { AgentEvent, AppEvent, AutomationEvent, EventPayload } from './vocabulary'

const MINUTE = 60_000
const logger = createLogger('cron-matcher')

/** Whether the automation fires for an event of the workspace. */
export const matcherMatches = (matcher: AutomationMatcher, event: AppEvent, payload: EventPayload): boolean =>
  matcherMatchesWithContext(matcher, event, getMatchValue(event, payload), payload)

/** Whether the automation fires for something an agent does. */
export const matcherMatchesSdk = (
  matcher: AutomationMatcher,
  event: AgentEvent,
  input: Readonly<Record<string, unknown>>,
): boolean => matcherMatchesWithContext(matcher, event, getMatchValueForSdkInput(event, input), input)

function matcherMatchesWithContext(
  matcher: AutomationMatcher,
  event: AutomationEvent,
  matchValue: string,
  payload: Readonly<Record<string, unknown>>,
): boolean {
  const context = { payload, matcherTimezone: matcher.timezone }
  // Conditions are evaluated only once the automation matches otherwise. An automation without
  // conditions passes with an empty list.
  return matchesBasePredicate(matcher, event, matchValue) && evaluateConditions(matcher.conditions ?? [], context)
}

function matchesBasePredicate(matcher: AutomationMatcher, event: AutomationEvent, matchValue: string): boolean {
  if (matcher.enabled === false) return false
  // For ticks the cron expression alone decides; a pattern is ignored, and without an expression
  // the automation never fires.
  if (event === 'SchedulerTick') return !!matcher.cron && matchesCron(matcher.cron, matcher.timezone)
  // No pattern means every event of this kind.
  return matcher.matcher === undefined || matchesInTime(matcher.matcher, matchValue)
}

/** The text that an automation's regular expression is tested against. */
function getMatchValue(event: AppEvent, payload: EventPayload): string {
  // There is no default, so that strict type checks report an event that is added to AppEvent
  // without a case here.
  switch (event) {
    case 'LabelAdd':
    case 'LabelRemove':
      return textOf(payload.label)
    case 'PermissionModeChange':
      return textOf(payload.newMode)
    case 'SessionStatusChange':
      return textOf(payload.newState)
    case 'FlagChange':
      // The text is "true" or "false", and a missing flag counts as "false".
      return String(payload.isFlagged === true)
    case 'LabelConfigChange':
    case 'SchedulerTick':
      return ''
  }
}

/**
 * Names the input field that the pattern is tested against. Agent events that aren't listed have
 * no text of their own.
 */
const SDK_MATCH_FIELDS: Partial<Record<AgentEvent, string>> = {
  PreToolUse: 'tool_name',
  PostToolUse: 'tool_name',
  PostToolUseFailure: 'tool_name',
  PermissionRequest: 'tool_name',
  Notification: 'message',
  SessionStart: 'source',
  SubagentStart: 'agent_type',
  SubagentStop: 'agent_type',
}

const getMatchValueForSdkInput = (event: AgentEvent, input: Readonly<Record<string, unknown>>): string =>
  textOf(input[SDK_MATCH_FIELDS[event] ?? ''])

/**
 * Numbers, objects and missing fields become empty text, so a pattern such as "." fails on them.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Whether the expression falls due in the present minute, by the clock of the zone or else of this machine. */
export function matchesCron(expression: string, timezone?: string): boolean {
  const minuteStart = Math.floor(Date.now() / MINUTE) * MINUTE
  try {
    // The search starts a second before the minute so that a run at its very start is found. At
    // 14:00:59.900 it starts from 13:59:59: a run at 14:00:00 lies before 14:01:00 and is due, one
    // at 14:01:00 isn't.
    const next = nextRunTime(expression, new Date(minuteStart - 1000), timezone)
    const isDue = next !== undefined && next.getTime() < minuteStart + MINUTE
    logger.debug(`[matchesCron] "${expression}" in ${timezone ?? 'default'}, due ${next?.toISOString()}: ${isDue}`)
    return isDue
  } catch (error) {
    logger.error('[matchesCron] Error:', error)
    // An expression or zone that can't be used counts as not due, so that the other automations of
    // the same tick still get their turn.
    return false
  }
}
