import type { AgentEvent, AgentEventOf } from '../../agent/events/agent-event'
import type { BrowserPanes } from '../agents/browser-panes'
import type { ManagedSession } from '../records/managed-session'
import type { MessageClock } from '../registry/message-clock'
import type { SessionEdits } from '../registry/session-edits'
import type { SessionPersistence } from '../registry/session-persistence'
import type { Transcript } from '../registry/transcript'
import type { BackgroundWork } from '../turns/background-work'
import type { ContentRun } from '../turns/content-run'
import type { TurnRetries } from '../turns/turn-retries'
import type { TurnState } from '../turns/turn-state'
import type { DeltaBatcher } from './delta-batcher'
import type { SessionEventPublisher } from './session-event-publisher'

export interface EventServices {
  clock: MessageClock
  transcript: Transcript
  persistence: SessionPersistence
  publisher: SessionEventPublisher
  deltas: DeltaBatcher
  edits: SessionEdits
  turnState: TurnState
  retries: TurnRetries
  contentRun: ContentRun
  background: BackgroundWork
  browserPanes: BrowserPanes
}

export type EventHandler<Type extends AgentEvent['type']> = (
  services: EventServices,
  session: ManagedSession,
  event: AgentEventOf<Type>,
) => void | Promise<void>

/** What a group of events does. */
export type EventHandlers<Type extends AgentEvent['type']> = { [Name in Type]: EventHandler<Name> }
