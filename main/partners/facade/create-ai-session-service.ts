/*
 * Constructs the modules behind the AI session service in the order of their dependencies and
 * passes them on together. Workspaces need the official connector, while sources, settings and
 * pictures need the workspaces. The two gateways are holders that stay empty here and are filled
 * once the partner profiles exist.
 */
import type { HttpRequestClient } from '../../cloud/cloud-http-client'
import type { SessionManager } from '../../sessions/session-manager'
import { reinitializeAuth } from '../../sessions/settings/provider-auth'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { installOnce } from '../../store/install-once'
import { AgentWorkspaces } from './agent-workspaces'
import type { ProductTaskWorkspaceGateway, SourceScopeGateway } from './ai-session-modules'
import { AiSessionService } from './ai-session-service'
import { LlmConnections } from './llm-connections'
import { OfficialConnector } from './official-connector'
import { type AppRunBindings, ProductTaskSessions } from './product-task-sessions'
import { ProvisionedLlm } from './provisioned-llm'
import { SourceOperations } from './source-operations'
import { WorkspaceImage } from './workspace-image'
import { WorkspaceSettingsOperations } from './workspace-settings'

/**
 * The outside parts that the modules are built on; of the cloud client only `ask` is used.
 */
export interface SessionSurroundings {
  sessions: SessionManager
  files: FileAssetService
  cloud: Pick<HttpRequestClient, 'ask'>
  appRuns: AppRunBindings
  /** The application's resources folder. */
  resourcesRoot?: string
}

export function createAiSessionService(surroundings: SessionSurroundings): AiSessionService {
  const { sessions, files, cloud, appRuns, resourcesRoot } = surroundings
  // The text is the error for a use before installation. Product tasks keep the holder and look
  // into it later.
  const partnerWorkspaces = installOnce<ProductTaskWorkspaceGateway>('Product task workspace gateway is not configured')
  // Shared by sources and settings, so one installation serves both.
  const sourceScope = installOnce<SourceScopeGateway>('连接器运行时设置尚未准备好')
  const officialConnector = new OfficialConnector(sessions)
  const workspaces = new AgentWorkspaces(sessions, officialConnector)
  // One instance for the listed connections and for the provisioned model, which installs its
  // connection through it.
  const connections = new LlmConnections(reinitializeAuth)
  return new AiSessionService({
    sessions,
    partnerWorkspaces,
    sourceScope,
    officialConnector,
    workspaces,
    connections,
    tasks: new ProductTaskSessions(sessions, partnerWorkspaces, appRuns),
    sources: new SourceOperations(sessions, workspaces, officialConnector, sourceScope),
    settings: new WorkspaceSettingsOperations(sessions, workspaces, sourceScope, resourcesRoot),
    image: new WorkspaceImage(workspaces, files),
    provisionedLlm: new ProvisionedLlm(cloud, connections, reinitializeAuth),
  })
}
