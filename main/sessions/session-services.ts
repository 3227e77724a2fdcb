import type { SessionHeader, SessionMessage } from '../../common/sessions/session-types'
import type { AgentEventOf } from '../agent/events/agent-event'
import type { ExtraServices } from './extra-services'
import type { RegistryServices } from './registry/registry-services'
import type { SettingServices } from './settings/setting-services'
import type { QueuedMessage, TurnFields } from './turns/turn-fields'
import type { TurnServices } from './turns/turn-services'

/** A field given as `undefined` is removed; one that is not given stays. */
export type HeaderChange = Partial<Omit<SessionHeader, 'id' | 'workspaceRootPath' | 'createdAt'>>

/** The transcript gives it its id, its time and its lane. */
export type NewMessage = Omit<SessionMessage, 'id' | 'timestamp'> & Partial<Pick<SessionMessage, 'id' | 'timestamp'>>

export type Outcome<Result = unknown> = ({ success: true } & Result) | { success: false; error: string }

/** How the stream of a turn's events ended. */
export type ChatLoopResult =
  | {
      kind: 'complete'
      disposition: 'auth_retry_pending' | 'already_stopped' | 'interrupted' | 'complete'
      event: AgentEventOf<'complete'>
    }
  | { kind: 'loop_exit'; disposition: 'already_stopped' | 'interrupted' | 'unexpected' }

/** What a turn starts with. */
export type TurnStart = Pick<TurnFields, 'currentClientTurnId' | 'turnStartFinalMessageId'> & {
  lastSent: QueuedMessage
}

/** What was known of a turn that has just ended. */
export type EndedTurn = Pick<
  TurnFields,
  'currentClientTurnId' | 'turnStartFinalMessageId' | 'currentContentExecutionRunId'
>

/** A conversation on its way to another workspace: its summary in place of its messages. */
export interface RemoteSessionTransfer
  extends Pick<SessionHeader, 'name' | 'sessionStatus' | 'labels' | 'permissionMode'> {
  sourceSessionId: string
  summary: string
}

/** How the apps of a partner changed. */
export interface AppToolsetChange {
  reason?: string
  oldRevision?: string
  newRevision?: string
  addedAppCodes: string[]
  removedAppCodes: string[]
  updatedAppCodes: string[]
}

/**
 * Every service of the session manager. Each is a class that implements its `Service` and gets the ones it needs through
 * its constructor. They form circles, so a service calls another only while it works, never while it is being built.
 */
export interface SessionServices extends RegistryServices, TurnServices, SettingServices, ExtraServices {}

/** What the class behind a service implements: `class MessageClock implements Service<'clock'>`. */
export type Service<Name extends keyof SessionServices> = SessionServices[Name]
