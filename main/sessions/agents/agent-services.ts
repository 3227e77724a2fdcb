import type { SessionServices } from '../session-services'

/** What agents and their tools reach of the session manager. */
export type AgentServices = Pick<
  SessionServices,
  | 'registry'
  | 'transcript'
  | 'persistence'
  | 'publisher'
  | 'edits'
  | 'creation'
  | 'turnState'
  | 'turnRunner'
  | 'contentRun'
  | 'attachments'
  | 'permissions'
  | 'preferences'
  | 'auth'
  | 'userInput'
  | 'toolset'
  | 'watchers'
  | 'agents'
>
