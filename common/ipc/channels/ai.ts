import type { ListedLlmConnections, LlmConnection, ProvisionedLlmResult } from '../../config/llm-connection'
import { PERMISSION_MODE_ORDER } from '../../config/permission-modes'
import type { ListedSkill } from '../../config/skill'
import type { Workspace } from '../../config/stored-config'
import { isValidThinkingLevel } from '../../config/thinking-levels'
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
import { listOf, oneOf, optional, record, text } from '../argument-checks'
import { checkedRequest, checkedSessionRequest, request, sessionRequest } from '../contract'

export interface SessionsPageOptions {
  limit?: number
  /** Only archived sessions, only others, or both when absent. */
  archived?: boolean
  cursor?: NonNullable<ListedSessionsPage['nextCursor']>
}

const permissionMode = oneOf(PERMISSION_MODE_ORDER)
const storedAttachments = optional(listOf(record<StoredAttachment>({ id: text, name: text, storedPath: text })))
const sendOptions = optional(
  record<SendMessageOptions>({
    badges: optional(listOf(record({}))),
    skillSlugs: optional(listOf(text)),
    requiredSources: optional(listOf(text)),
  }),
)

/** Agent sessions, their workspaces and what these use. For a partner the workspace id is its `wkpCode`. */
export const ai = {
  getWorkspaces: request<[], Workspace[]>('ai:get-workspaces'),
  getSessions: request<[workspaceId?: string], Session[]>('ai:get-sessions'),
  getSessionsPage: request<[workspaceId: string, options?: SessionsPageOptions], ListedSessionsPage>(
    'ai:get-sessions-page',
  ),
  getSession: sessionRequest<[], Session | null>('ai:get-session'),
  /** As it was last stored: text that is still streaming isn't in it. */
  getStoredSession: sessionRequest<[], (StoredSession & { workspaceId: string }) | null>('ai:get-stored-session'),
  createSession: checkedRequest(
    text,
    optional(
      record<CreateSessionOptions>({
        name: optional(text),
        model: optional(text),
        permissionMode: optional(permissionMode),
        workingDirectory: optional(text),
        labels: optional(listOf(text)),
      }),
    ),
  )<Session>('ai:create-session', { sessionOf: (_workspaceId, options) => options?.branchFromSessionId }),
  createLocalProductTaskSession: checkedRequest(
    record<LocalProductTaskInput>({
      wkpCode: text,
      sessionName: optional(text),
      model: optional(text),
      permissionMode: optional(permissionMode),
    }),
  )<Session>('ai:create-local-product-task-session'),
  /** Answered when the turn has ended, like `sendMessage`. */
  followUpLocalProductTask: checkedRequest(
    record<ProductTaskFollowUpInput>({
      sessionId: text,
      prompt: text,
      thinkingLevel: optional(isValidThinkingLevel),
      model: optional(text),
      storedAttachments,
      options: sendOptions,
    }),
  )<void>('ai:follow-up-local-product-task', { sessionOf: input => input?.sessionId }),
  deleteSession: sessionRequest<[], void>('ai:delete-session'),
  /** Answered when the turn has ended, or at once when another turn takes the message over. */
  sendMessage: checkedSessionRequest(text, storedAttachments, sendOptions)<void>('ai:send-message'),
  cancelProcessing: sessionRequest<[], void>('ai:cancel-processing'),
  /** The tool calls that wait for an answer, oldest first. */
  getPendingPermissions: sessionRequest<[], PermissionRequest[]>('ai:get-pending-permissions'),
  /** False when nobody waits for the answer any more. */
  respondToPermission: sessionRequest<[requestId: string, allowed: boolean, alwaysAllow: boolean], boolean>(
    'ai:respond-to-permission',
  ),
  getPendingUserInputRequest: sessionRequest<[], UserInputRequest | null>('ai:get-pending-user-input'),
  /** The same. */
  respondToUserInput: sessionRequest<[requestId: string, response: Omit<UserInputResponse, 'requestId'>], boolean>(
    'ai:respond-to-user-input',
  ),
  renameSession: checkedSessionRequest(text)<void>('ai:rename-session'),
  archiveSession: sessionRequest<[], void>('ai:archive-session'),
  /** The session that the user looks at; null for none. */
  setActiveSession: request<[sessionId: string | null, workspaceId: string], void>('ai:set-active-session', {
    sessionOf: sessionId => sessionId,
  }),
  getUnreadSummary: request<[], UnreadSummary>('ai:get-unread-summary'),
  setThinkingLevel: checkedSessionRequest(isValidThinkingLevel)<void>('ai:set-thinking-level'),
  setSessionPermissionMode: checkedSessionRequest(permissionMode)<void>('ai:set-permission-mode'),
  setSessionModel: checkedSessionRequest(text)<void>('ai:set-session-model'),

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
  listSkills: request<[], ListedSkill[]>('ai:skills:list'),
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
    { sessionOf: (_wkpCode, _connectorId, sessionId) => sessionId },
  ),
  setConnectorEnabled: request<[wkpCode: string, connectorId: string, enabled: boolean], CliConnectorView>(
    'ai:connectors:set-enabled',
  ),
}
