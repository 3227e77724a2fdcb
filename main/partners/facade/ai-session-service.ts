/*
 * Builds the objects behind partners' conversations once and joins them into a single service
 * object. Callers reach an operation through its group, such as `tasks`, or through one of the
 * functions on the top level; both lead to the same instances and so share their state. The two
 * gateways arrive later through their setters, and operations that need one fail until then.
 */
import type { HttpRequestClient } from '../../cloud/cloud-http-client'
import type { SessionManager } from '../../sessions/session-manager'
import { reinitializeAuth } from '../../sessions/settings/provider-auth'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { installOnce } from '../../store/install-once'
import { AgentWorkspaces } from './agent-workspaces'
import { LlmConnections } from './llm-connections'
import { OfficialConnector } from './official-connector'
import { type AppRunBindings, ProductTaskSessions, type ProductTaskWorkspaceGateway } from './product-task-sessions'
import { ProvisionedLlm } from './provisioned-llm'
import { SourceOperations } from './source-operations'
import type { SourceScopeGateway } from './source-scope-gateway'
import { WorkspaceImage } from './workspace-image'
import { WorkspaceSettingsOperations } from './workspace-settings'

/**
 * What the caller has to supply. `cloud` is narrowed to the one method used here, so a test can
 * pass a plain object.
 */
export interface SessionSurroundings {
  sessions: SessionManager
  files: FileAssetService
  cloud: Pick<HttpRequestClient, 'ask'>
  appRuns: AppRunBindings
  /** The application's resources folder. */
  resourcesRoot?: string
}

/** What partners' conversations and their workspaces need beyond the sessions themselves. */
export type AiSessionService = ReturnType<typeof createAiSessionService>

// Most operations take a workspace by its id, its name or its root folder.
export function createAiSessionService(surroundings: SessionSurroundings) {
  const { sessions, files, cloud, appRuns, resourcesRoot } = surroundings
  const { registry } = sessions
  // An empty holder with the message for a use that comes too early. Modules receive the holder,
  // not the gateway, and can therefore be built before the gateway exists.
  const partnerWorkspaces = installOnce<ProductTaskWorkspaceGateway>('Product task workspace gateway is not configured')
  const sourceScope = installOnce<SourceScopeGateway>('连接器运行时设置尚未准备好')
  // Created before the workspaces, which call it for each workspace they create.
  const officialConnector = new OfficialConnector(registry)
  const workspaces = new AgentWorkspaces(registry, officialConnector)
  // The provisioned model gets this same object, so both work on one view of the connections.
  const connections = new LlmConnections(reinitializeAuth)
  const tasks = new ProductTaskSessions(sessions, partnerWorkspaces, appRuns)
  const settings = new WorkspaceSettingsOperations(sessions, workspaces, sourceScope, resourcesRoot)
  const provisionedLlm = new ProvisionedLlm(cloud, connections, reinitializeAuth)
  // The type `AiSessionService` is derived from this object, so adding or removing a member here
  // changes it for all users. Class methods are bound because callers may take them off the
  // object, and they would lose `this`.
  return {
    sessions,
    tasks,
    workspaces,
    sources: new SourceOperations(sessions, workspaces, officialConnector, sourceScope),
    settings,
    image: new WorkspaceImage(workspaces, files),
    connections,
    provisionedLlm,

    // Installed by start-up, once the partner profiles exist.
    setProductTaskWorkspaceGateway: partnerWorkspaces.install,
    setSourceScopeGateway: sourceScope.install,

    // What other subjects of the program ask of it. Each is the function itself.
    getWorkspaces: sessions.getWorkspaces,
    getSession: sessions.getSession,
    createSession: sessions.createSession,
    sendMessage: sessions.sendMessage,
    getStoredSession: tasks.getStoredSession.bind(tasks),
    cancelProcessing: tasks.cancelProcessing.bind(tasks),
    deleteSession: tasks.deleteSession.bind(tasks),
    getLlmConnectionsWithDefault: connections.getLlmConnectionsWithDefault.bind(connections),
    getWorkspaceSettings: settings.getWorkspaceSettings.bind(settings),
    createWorkspaceAtPath: workspaces.createWorkspaceAtPath.bind(workspaces),
    getWorkspaceOrThrow: workspaces.getWorkspaceOrThrow.bind(workspaces),
    ensureOfficialConnectorSources: officialConnector.ensureOfficialConnectorSources.bind(officialConnector),
    ensureServerManagedLlmConnection: provisionedLlm.ensureServerManagedLlmConnection.bind(provisionedLlm),
    renewAccountModel: provisionedLlm.renewAfterRefusal.bind(provisionedLlm),
    clearServerManagedLlmAccess: provisionedLlm.clearServerManagedLlmAccess.bind(provisionedLlm),
  }
}
