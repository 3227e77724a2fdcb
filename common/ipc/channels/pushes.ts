import type { AppStatus } from '../../apps/run-log'
import type { RunQueueSnapshot } from '../../apps/run-queue'
import type { LoadedSkill } from '../../config/skill'
import type { WorkspaceContentChangedEvent } from '../../content/views'
import type { WorkspaceTaskChange } from '../../partners/task'
import type { PushTarget, SessionEvent, UnreadSummary } from '../../sessions/session-events'
import type { LoadedSource } from '../../sources/source-types'
import type { ScheduledTaskChange } from '../../workflows/scheduled-task'
import { push } from '../contract'
import type { PipedEvent } from './system'

export interface BrowserTab {
  id: string
  title: string
  url: string
  active: boolean
}

/** What an app run does at the moment. */
export interface AppRunNotice {
  event: 'app_status'
  data: {
    status: AppStatus
    appCode?: string
    appName?: string
    wkpCode: string
    task_id: string
    /** With lines of the run's log, or with its results. */
    extends?: { type: string; content?: unknown }
  }
}

/** The cloud has signed the user out. */
export interface LogoutNotice {
  event: 'logout'
}

export interface RunnableAgentChange {
  action: 'create' | 'update' | 'delete'
  slug: string
  workspaceRootPath?: string
}

export interface RuntimeSessionChange {
  sessionId: string
  action: 'start' | 'ensure-session' | 'start-if-matched'
}

/** What the main process tells the pages without being asked. */
export const pushes = {
  /** The cloud no longer takes the login. */
  authExpired: push<[]>('auth:expired'),
  /** The system's close button was pressed, and the user wants to be asked first. */
  closeRequested: push<[]>('main-close-requested'),
  /** Something could not be read. A new start repairs it. */
  databaseDamaged: push<[]>('database-damaged'),
  defaultPermissionsChanged: push<[target: PushTarget, permissions: null]>('permissions:defaultsChanged'),
  digitalHumanRuntimeChanged: push<[change: RuntimeSessionChange]>('digital-human-runtime:changed'),
  /** Again and again, as long as something waits to be saved. */
  diskFull: push<[]>('disk-full'),
  eventPipe: push<[event: PipedEvent]>('__eventPipe'),
  mainProcessMessage: push<[localTime: string]>('main-process-message'),
  /** A partner's runs after each change. */
  runQueueUpdated: push<[snapshot: RunQueueSnapshot]>('run-queue:updated'),
  runnableAgentChanged: push<[change: RunnableAgentChange]>('runnable-agent:changed'),
  scheduledTaskChanged: push<[change: ScheduledTaskChange]>('scheduled-task:changed'),
  /** Every window gets the events of all workspaces. */
  sessionEvent: push<[target: PushTarget, event: SessionEvent]>('session:event'),
  socketEvent: push<[notice: AppRunNotice | LogoutNotice]>('socket-event'),
  tabsUpdate: push<[tabs: BrowserTab[]]>('tabs-update'),
  trayChanged: push<[hasTray: boolean]>('main-tray-changed'),
  /** Only for pages that watch the workspace. */
  workspaceContentChanged: push<[change: WorkspaceContentChangedEvent]>('workspace-content:changed'),
  workspaceTaskTrackingChanged: push<[change: WorkspaceTaskChange]>('workspace-task-tracking:changed'),

  // What sessions say besides their events. No page listens yet.
  appThemeChanged: push<[target: PushTarget, theme: unknown]>('theme:appChanged'),
  automationsChanged: push<[target: PushTarget, workspaceId: string]>('automations:changed'),
  labelsChanged: push<[target: PushTarget, workspaceId: string]>('labels:changed'),
  llmConnectionsChanged: push<[target: PushTarget]>('LLM_Connection:changed'),
  skillsChanged: push<[target: PushTarget, workspaceId: string, skills: LoadedSkill[]]>('skills:changed'),
  sourcesChanged: push<[target: PushTarget, workspaceId: string, sources: LoadedSource[]]>('sources:changed'),
  statusesChanged: push<[target: PushTarget, workspaceId: string]>('statuses:changed'),
  unreadSummaryChanged: push<[target: PushTarget, summary: UnreadSummary]>('sessions:unreadSummaryChanged'),
}
