import type { CreateSessionOptions, Session, StoredAttachment } from '../../../common/sessions/session-types'
import type { AutomationSystem } from '../../config/automations/automation-system'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { SessionEdits } from '../registry/session-edits'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import type { Transcript } from '../registry/transcript'
import type { AuthRequests } from '../requests/auth-requests'
import type { PermissionRequests } from '../requests/permission-requests'
import type { UserInputRequests } from '../requests/user-input-requests'
import type { AppToolset } from '../settings/app-toolset'
import type { SessionPreferences } from '../settings/session-preferences'
import type { ContentRun } from '../turns/content-run'
import type { ToolAttachments } from '../turns/tool-attachments'
import type { TurnState } from '../turns/turn-state'
import type { BrowserPanes } from './browser-panes'

/** What agents and their tools reach of the sessions. */
export interface AgentServices {
  registry: SessionRegistry
  transcript: Transcript
  persistence: SessionPersistence
  publisher: SessionEventPublisher
  edits: SessionEdits
  turnState: TurnState
  contentRun: ContentRun
  attachments: ToolAttachments
  permissions: PermissionRequests
  preferences: SessionPreferences
  auth: AuthRequests
  userInput: UserInputRequests
  toolset: AppToolset
  browserPanes: BrowserPanes
  /** By the root folders of their workspaces. */
  automationSystems: ReadonlyMap<string, AutomationSystem>
  // A message and a new session need an agent themselves, so these two come in as functions.
  sendMessage: SendMessage
  createSession(workspaceId: string, options: CreateSessionOptions): Promise<Session>
}

/** Completes when the turn has ended, or when another turn has taken the message over. */
export type SendMessage = (sessionId: string, message: string, attachments?: StoredAttachment[]) => Promise<void>
