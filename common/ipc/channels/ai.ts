import type { ListedLlmConnections, LlmConnection, ProvisionedLlmResult } from '../../config/llm-connection'
import type { PermissionMode } from '../../config/permission-modes'
import type { LoadedSkill } from '../../config/skill'
import type { Workspace } from '../../config/stored-config'
import type { ThinkingLevel } from '../../config/thinking-levels'
import type { WorkspaceSettings, WorkspaceSettingsView } from '../../config/workspace-settings'
import type { CliConnectorView } from '../../partners/cli-connector'
import type { LocalProductTaskInput, ProductTaskFollowUpInput } from '../../partners/product-task'
import type { UnreadSummary } from '../../sessions/session-events'
import type { PermissionRequest, UserInputRequest, UserInputResponse } from '../../sessions/session-requests'
import type {
  CreateSessionOptions,
  ListedSessionsPage,
  SendMessageOptions,
  Session,
  StoredAttachment,
  StoredSession,
} from '../../sessions/session-types'
import type { CreateSourceInput, FolderSourceConfig, LoadedSource } from '../../sources/source-types'
import { request } from '../contract'

export interface SessionsPageOptions {
  limit?: number
  /** Only archived sessions, only others, or both when absent. */
  archived?: boolean
  cursor?: NonNullable<ListedSessionsPage['nextCursor']>
}

/** Agent sessions, their workspaces and what these use. For a partner the workspace id is its `wkpCode`. */
export const ai = {
  getWorkspaces: request<[], Workspace[]>('ai:get-workspaces'),
  getSessions: request<[workspaceId?: string], Session[]>('ai:get-sessions'),
  getSessionsPage: request<[workspaceId: string, options?: SessionsPageOptions], ListedSessionsPage>(
    'ai:get-sessions-page',
  ),
  getSession: request<[sessionId: string], Session | null>('ai:get-session'),
  /** As it was last stored: text that is still streaming isn't in it. */
  getStoredSession: request<[sessionId: string], (StoredSession & { workspaceId: string }) | null>(
    'ai:get-stored-session',
  ),
  createSession: request<[workspaceId: string, options?: CreateSessionOptions], Session>('ai:create-session'),
  createLocalProductTaskSession: request<[input: LocalProductTaskInput], Session>(
    'ai:create-local-product-task-session',
  ),
  /** Answered when the turn has ended, like `sendMessage`. */
  followUpLocalProductTask: request<[input: ProductTaskFollowUpInput], void>('ai:follow-up-local-product-task'),
  deleteSession: request<[sessionId: string], void>('ai:delete-session'),
  /** Answered when the turn has ended, or at once when another turn takes the message over. */
  sendMessage: request<
    [sessionId: string, message: string, storedAttachments?: StoredAttachment[], options?: SendMessageOptions],
    void
  >('ai:send-message'),
  cancelProcessing: request<[sessionId: string], void>('ai:cancel-processing'),
  /** The tool calls that wait for an answer, oldest first. */
  getPendingPermissions: request<[sessionId: string], PermissionRequest[]>('ai:get-pending-permissions'),
  /** False when nobody waits for the answer any more. */
  respondToPermission: request<[sessionId: string, requestId: string, allowed: boolean, alwaysAllow: boolean], boolean>(
    'ai:respond-to-permission',
  ),
  getPendingUserInputRequest: request<[sessionId: string], UserInputRequest | null>('ai:get-pending-user-input'),
  /** The same. */
  respondToUserInput: request<
    [sessionId: string, requestId: string, response: Omit<UserInputResponse, 'requestId'>],
    boolean
  >('ai:respond-to-user-input'),
  renameSession: request<[sessionId: string, name: string], void>('ai:rename-session'),
  archiveSession: request<[sessionId: string], void>('ai:archive-session'),
  /** The session that the user looks at; null for none. */
  setActiveSession: request<[sessionId: string | null, workspaceId: string], void>('ai:set-active-session'),
  getUnreadSummary: request<[], UnreadSummary>('ai:get-unread-summary'),
  setThinkingLevel: request<[sessionId: string, level: ThinkingLevel], void>('ai:set-thinking-level'),
  setSessionPermissionMode: request<[sessionId: string, mode: PermissionMode], void>('ai:set-permission-mode'),
  setSessionModel: request<[sessionId: string, model: string], void>('ai:set-session-model'),

  createWorkspaceAtPath: request<[name: string, rootPath: string], Workspace>('ai:create-workspace-at-path'),
  getLlmConnections: request<[], LlmConnection[]>('ai:get-llm-connections'),
  getConnectionsWithDefault: request<[], ListedLlmConnections>('ai:connections:list-with-default'),
  /** Fetches the language model that comes with the account. The source says in logs who asked. */
  ensureManagedLlmConnection: request<[source: string], ProvisionedLlmResult>('ai:ensure-managed-llm-connection'),

  listSources: request<[], LoadedSource[]>('ai:sources:list'),
  getSources: request<[workspaceId: string], LoadedSource[]>('ai:sources:get'),
  createSource: request<[workspaceId: string, input: CreateSourceInput & { tagline?: string }], LoadedSource>(
    'ai:sources:create',
  ),
  updateSource: request<[workspaceId: string, slug: string, patch: Partial<FolderSourceConfig>], LoadedSource>(
    'ai:sources:update',
  ),
  deleteSource: request<[workspaceId: string, slug: string], void>('ai:sources:delete'),
  authorizeSource: request<[workspaceId: string, slug: string], LoadedSource>('ai:sources:authorize'),
  saveSourceCredential: request<[workspaceId: string, slug: string, credential: string], LoadedSource>(
    'ai:sources:save-credential',
  ),

  /** Null when the workspace has no configuration. */
  getWorkspaceSettings: request<[workspaceId: string], WorkspaceSettingsView | null>('ai:workspace-settings:get'),
  /** Without a value the setting goes back to its default. */
  updateWorkspaceSetting: request<[workspaceId: string, key: keyof WorkspaceSettings, value?: unknown], void>(
    'ai:workspace-settings:update',
  ),
  removeWorkspacePermissionRule: request<[workspaceId: string, ruleId: string], void>(
    'ai:workspace-permissions:remove',
  ),
  /** A data address, or null when the workspace has no picture. */
  readWorkspaceImage: request<[workspaceId: string, relativePath: string], string | null>('ai:workspace-image:read'),
  writeWorkspaceImage: request<[workspaceId: string, relativePath: string, base64: string, mimeType: string], void>(
    'ai:workspace-image:write',
  ),
  listSkills: request<[], LoadedSkill[]>('ai:skills:list'),
}

export interface FileFilter {
  name: string
  extensions: string[]
}

/** Native dialogs. They answer the chosen path, or null; a path chosen here opens no further access to files. */
export const aiDialogs = {
  selectDirectory: request<[], string | null>('ai:dialog:select-directory'),
  selectFile: request<[options?: { title?: string; filters?: FileFilter[] }], string | null>('ai:dialog:select-file'),
  saveFile: request<[options?: { title?: string; defaultPath?: string; filters?: FileFilter[] }], string | null>(
    'ai:dialog:save-file',
  ),
}

/** The office platforms of a partner. */
export const connectors = {
  listConnectors: request<[wkpCode: string], CliConnectorView[]>('ai:connectors:list'),
  /** Answered when the user has signed in, which may take minutes. What went wrong stands in the answer. */
  authorizeConnector: request<[wkpCode: string, connectorId: string, sessionId?: string], CliConnectorView>(
    'ai:connectors:authorize',
  ),
  setConnectorEnabled: request<[wkpCode: string, connectorId: string, enabled: boolean], CliConnectorView>(
    'ai:connectors:set-enabled',
  ),
}
