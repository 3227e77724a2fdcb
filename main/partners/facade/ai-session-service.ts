import type { PermissionMode } from '../../../common/config/permission-modes'
import type { WorkspaceDefaults } from '../../../common/config/stored-config'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { WorkspaceSettings } from '../../../common/config/workspace-settings'
import type { LocalProductTaskInput, ProductTaskFollowUpInput } from '../../../common/partners/product-task'
import type { UserInputResponse } from '../../../common/sessions/session-requests'
import type {
  ContentBadge,
  CreateSessionOptions,
  SendMessageOptions,
  StoredAttachment,
} from '../../../common/sessions/session-types'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import type { SessionPageOptions } from '../../config/sessions/session-state-store'
import type {
  AiSessionModules,
  NewWorkspaceSource,
  ProductTaskWorkspaceGateway,
  SourceScopeGateway,
} from './ai-session-modules'

/** Agent sessions and their workspaces for pages and product features. What happens stands in the module of a line. */
export class AiSessionService {
  constructor(private readonly modules: AiSessionModules) {}

  getWorkspaces = () => this.modules.sessions.getWorkspaces()
  getSessions = (workspaceId?: string) => this.modules.sessions.getSessions(workspaceId)
  getSessionsPage = (workspace: string, options?: SessionPageOptions) =>
    this.modules.sessions.getSessionsPage(workspace, options)
  getSession = (sessionId: string) => this.modules.sessions.getSession(sessionId)
  getStoredSession = (sessionId: string) => this.modules.tasks.getStoredSession(sessionId)
  createSession = (workspaceId: string, options?: CreateSessionOptions) =>
    this.modules.sessions.createSession(workspaceId, options)
  renameSession = (sessionId: string, name: string) => this.modules.sessions.renameSession(sessionId, name)
  archiveSession = (sessionId: string) => this.modules.sessions.archiveSession(sessionId)
  deleteSession = (sessionId: string) => this.modules.tasks.deleteSession(sessionId)
  getUnreadSummary = () => this.modules.sessions.getUnreadSummary()
  setActiveViewingSession = (sessionId: string | null, workspaceId: string) =>
    this.modules.sessions.setActiveViewingSession(sessionId, workspaceId)

  createLocalProductTaskSession = (input: LocalProductTaskInput) =>
    this.modules.tasks.createLocalProductTaskSession(input)
  followUpLocalProductTask = (input: ProductTaskFollowUpInput) => this.modules.tasks.followUpLocalProductTask(input)
  sendMessage = (sessionId: string, text: string, attachments?: StoredAttachment[], options?: SendMessageOptions) =>
    this.modules.sessions.sendMessage(sessionId, text, attachments, options)
  appendLocalUserMessage = (sessionId: string, content: string, { badges }: { badges?: ContentBadge[] } = {}) =>
    this.modules.sessions.appendLocalMessage(sessionId, { role: 'user', content, badges })
  cancelProcessing = (sessionId: string) => this.modules.tasks.cancelProcessing(sessionId)

  getPendingPermissions = (sessionId: string) => this.modules.sessions.getPendingPermissions(sessionId)
  respondToPermission = (sessionId: string, requestId: string, allowed: boolean, alwaysAllow: boolean) =>
    this.modules.sessions.respondToPermission(sessionId, requestId, allowed, alwaysAllow)
  getPendingUserInputRequest = (sessionId: string) => this.modules.sessions.getPendingUserInputRequest(sessionId)
  respondToUserInput = (sessionId: string, requestId: string, response: UserInputResponse) =>
    this.modules.sessions.respondToUserInput(sessionId, requestId, response)

  getSessionSources = (sessionId: string) => this.modules.sessions.getSessionSources(sessionId)
  setSessionSources = (sessionId: string, slugs: string[]) => this.modules.sessions.setSessionSources(sessionId, slugs)
  setThinkingLevel = (sessionId: string, level: ThinkingLevel) =>
    this.modules.sessions.setSessionThinkingLevel(sessionId, level)
  setSessionPermissionMode = (sessionId: string, mode: PermissionMode) =>
    this.modules.sessions.setSessionPermissionMode(sessionId, mode)
  setSessionModel = (sessionId: string, model: string) => this.modules.tasks.setSessionModel(sessionId, model)

  setProductTaskWorkspaceGateway = (gateway: ProductTaskWorkspaceGateway) =>
    this.modules.partnerWorkspaces.install(gateway)
  setSourceScopeGateway = (gateway: SourceScopeGateway) => this.modules.sourceScope.install(gateway)

  createWorkspaceAtPath = (name: string, rootPath: string, defaults?: WorkspaceDefaults, workspaceId?: string) =>
    this.modules.workspaces.createWorkspaceAtPath(name, rootPath, defaults, workspaceId)
  getWorkspaceOrThrow = (workspace: string) => this.modules.workspaces.getWorkspaceOrThrow(workspace)
  ensureOfficialConnectorSource = (workspaceRootPath: string) =>
    this.modules.officialConnector.ensureOfficialConnectorSource(workspaceRootPath)
  ensureOfficialConnectorSources = () => this.modules.officialConnector.ensureOfficialConnectorSources()

  listSources = () => this.modules.sources.listSources()
  getWorkspaceSources = (workspace: string) => this.modules.sources.getWorkspaceSources(workspace)
  createWorkspaceSource = (workspace: string, input: NewWorkspaceSource) =>
    this.modules.sources.createWorkspaceSource(workspace, input)
  updateWorkspaceSource = (workspace: string, slug: string, patch: Partial<FolderSourceConfig>) =>
    this.modules.sources.updateWorkspaceSource(workspace, slug, patch)
  deleteWorkspaceSource = (workspace: string, slug: string) =>
    this.modules.sources.deleteWorkspaceSource(workspace, slug)
  authorizeWorkspaceSource = (workspace: string, slug: string) =>
    this.modules.sources.authorizeWorkspaceSource(workspace, slug)
  saveWorkspaceSourceCredential = (workspace: string, slug: string, credential: string) =>
    this.modules.sources.saveWorkspaceSourceCredential(workspace, slug, credential)

  getWorkspaceSettings = (workspace: string) => this.modules.settings.getWorkspaceSettings(workspace)
  updateWorkspaceSetting = (workspace: string, key: keyof WorkspaceSettings, value: unknown) =>
    this.modules.settings.updateWorkspaceSetting(workspace, key, value)
  removeWorkspacePermissionRule = (workspace: string, ruleId: string) =>
    this.modules.settings.removeWorkspacePermissionRule(workspace, ruleId)
  readWorkspaceImage = (workspace: string, relativePath: string) =>
    this.modules.image.readWorkspaceImage(workspace, relativePath)
  writeWorkspaceImage = (workspace: string, relativePath: string, base64: string, mimeType: string) =>
    this.modules.image.writeWorkspaceImage(workspace, relativePath, base64, mimeType)
  listSkills = () => this.modules.settings.listSkills()

  getLlmConnections = () => this.modules.connections.getLlmConnections()
  getLlmConnectionsWithDefault = () => this.modules.connections.getLlmConnectionsWithDefault()
  setDefaultLlmConnection = (slug: string) => this.modules.connections.setDefaultLlmConnection(slug)
  ensureServerManagedLlmConnection = (source: string) => this.modules.provisionedLlm.refresh(source)
  clearServerManagedLlmAccess = () => this.modules.provisionedLlm.clear()
}
