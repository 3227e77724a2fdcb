import type { AgentEvent, AgentEventOf } from '../../agent/events/agent-event'
import type { ManagedSession } from '../records/managed-session'
import type { SessionServices } from '../session-services'

export type EventServices = Pick<
  SessionServices,
  | 'clock'
  | 'transcript'
  | 'persistence'
  | 'publisher'
  | 'deltas'
  | 'edits'
  | 'turnState'
  | 'turnRunner'
  | 'contentRun'
  | 'background'
  | 'agents'
>

export type EventHandler<Type extends AgentEvent['type']> = (
  services: EventServices,
  session: ManagedSession,
  event: AgentEventOf<Type>,
) => void | Promise<void>

/** What a group of events does. */
export type EventHandlers<Type extends AgentEvent['type']> = { [Name in Type]: EventHandler<Name> }
