import type { PermissionMode } from '../../../common/config/permission-modes'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { PermissionModeChange } from '../../../common/sessions/session-events'
import type {
  ApprovalScope,
  AuthRequest,
  AuthResult,
  CredentialResponse,
  PermissionRequest,
  UserInputRequest,
  UserInputResponse,
} from '../../../common/sessions/session-requests'
import type { AutomationSystem } from '../../config/automations/automation-system'
import type { ManagedSession } from '../records/managed-session'

/** How the apps of a partner changed. */
export interface AppToolsetChange {
  reason?: string
  oldRevision?: string
  newRevision?: string
  addedAppCodes: string[]
  removedAppCodes: string[]
  updatedAppCodes: string[]
}

/** The services for what the user decides: answers to the agent's requests, and how a session works. */
export interface SettingServices {
  userInput: {
    requestUserInput(sessionId: string, request: UserInputRequest): Promise<UserInputResponse>
    getPendingUserInputRequest(sessionId: string): UserInputRequest | null
    respondToUserInput(sessionId: string, requestId: string, response: UserInputResponse): boolean
    clearPendingUserInputRequestsForSession(sessionId: string, cancelled?: boolean): void
    /** Answers every request as cancelled, without an event. */
    cancelAll(): void
  }

  permissions: {
    /** Asks the user, unless an approval is still remembered. */
    requestPermission(session: ManagedSession, request: PermissionRequest): void
    getPendingPermissions(sessionId: string): PermissionRequest[]
    respondToPermission(
      sessionId: string,
      requestId: string,
      allowed: boolean,
      alwaysAllow: boolean,
      options?: { rememberForMinutes?: number; scope?: ApprovalScope },
    ): boolean
    clearPendingPermissionRequestsForSession(sessionId: string): void
    clearAdminRememberApprovalsForSession(sessionId: string): void
    clearAll(): void
  }

  auth: {
    /** Opens the browser, unless the request is for a credential that the user types. */
    startSignIn(session: ManagedSession, request: AuthRequest): void
    /** The conversation goes on with the outcome. */
    completeAuthRequest(sessionId: string, result: AuthResult): Promise<void>
    /** The user has signed in to the source elsewhere, so every conversation that waits for that goes on. */
    completeRequestsForSource(workspaceId: string, sourceSlug: string): Promise<void>
    /** False when no such request waits. */
    respondToCredential(sessionId: string, requestId: string, response: CredentialResponse): Promise<boolean>
  }

  preferences: {
    setSessionPermissionMode(sessionId: string, mode: PermissionMode): void
    getSessionPermissionModeState(sessionId: string): PermissionModeChange | null
    setSessionLabels(sessionId: string, labels: string[]): void
    setSessionThinkingLevel(sessionId: string, level: ThinkingLevel): void
  }

  connection: {
    setSessionConnection(sessionId: string, connectionSlug: string): Promise<void>
    updateSessionModel(
      sessionId: string,
      workspaceId: string,
      model: string | null,
      connectionSlug?: string,
    ): Promise<void>
  }

  sources: {
    setSessionSources(sessionId: string, sourceSlugs: string[]): Promise<void>
    reloadSourcesForWorkspace(workspaceRootPath: string): Promise<void>
  }

  idlePools: {
    /** A turn begins. */
    noteBusy(session: ManagedSession): void
    /** The session may have connected sources. If it is idle, their rest begins. */
    noteUsed(session: ManagedSession): void
    /** The workspace's sources have changed: idle sessions let go of theirs now, busy ones when they fall idle. */
    disconnectSources(workspaceRootPath: string): void
  }

  folders: {
    updateWorkingDirectory(sessionId: string, path: string): void
    /** Takes the entries as a page gives them. */
    updateWorkspaceTrustedDirectories(workspaceId: string, trustedDirectories: unknown): void
  }

  toolset: {
    captureAppToolsetRevision(session: ManagedSession): Promise<void>
    markWorkspaceAppToolsetsStale(businessWorkspaceCode: string, change: AppToolsetChange): Promise<number>
    /** The model was told about the staleness that the session has now. */
    noteStaleNoticeGiven(session: ManagedSession): void
  }

  watchers: {
    setupConfigWatcher(workspaceRootPath: string, workspaceId: string): void
    getAutomationSystem(workspaceRootPath: string): AutomationSystem | undefined
    notifyConfigFileChange(workspaceRootPath: string, relativePath: string): void
    notifyAutomationsChanged(workspaceId: string, workspaceRootPath: string): void
    notifyLabelsChanged(workspaceId: string, workspaceRootPath: string): void
    dispose(): void
  }
}
