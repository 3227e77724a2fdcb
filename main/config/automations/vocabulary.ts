/** The name under which agents and validators see a workspace's automations. */
export const AUTOMATIONS_CONFIG_FILE = 'automations.json'

/** What happens in a workspace. Only these events run actions. */
export const APP_EVENTS = [
  'LabelAdd',
  'LabelRemove',
  'LabelConfigChange',
  'PermissionModeChange',
  'FlagChange',
  'SessionStatusChange',
  'SchedulerTick',
] as const

/** What an agent does. Automations for these are accepted, but so far only counted. */
export const AGENT_EVENTS = [
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'Notification',
  'UserPromptSubmit',
  'SessionStart',
  'SessionEnd',
  'Stop',
  'SubagentStart',
  'SubagentStop',
  'PreCompact',
  'PermissionRequest',
  'Setup',
] as const

export type AppEvent = (typeof APP_EVENTS)[number]
export type AgentEvent = (typeof AGENT_EVENTS)[number]
export type AutomationEvent = AppEvent | AgentEvent

export const DEPRECATED_EVENT_ALIASES: ReadonlyMap<string, AutomationEvent> = new Map([
  ['TodoStateChange', 'SessionStatusChange'],
])

const APP_EVENT_NAMES: ReadonlySet<string> = new Set(APP_EVENTS)
const AGENT_EVENT_NAMES: ReadonlySet<string> = new Set(AGENT_EVENTS)

export const isAppEvent = (name: string): name is AppEvent => APP_EVENT_NAMES.has(name)

export const isAutomationEvent = (name: string): name is AutomationEvent =>
  isAppEvent(name) || AGENT_EVENT_NAMES.has(name)

/** What an event of the workspace carries, besides the fields of its kind. */
export interface EventPayload {
  workspaceId: string
  /** In milliseconds. */
  timestamp: number
  sessionId?: string
  sessionName?: string
  [field: string]: unknown
}
