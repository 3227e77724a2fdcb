import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import type { DigitalHumanRuntimeService } from '../../digital-humans/runtime/digital-human-runtime-service'
import type { RunnableAgentService } from '../../partners/agents/runnable-agent-service'
import type { CliConnectorService } from '../../partners/connectors/cli-connector-service'
import type { AiSessionService } from '../../partners/facade/ai-session-service'
import type { GatewayService } from '../../partners/gateway/gateway-service'
import type { KnowledgeLibrary } from '../../partners/knowledge/knowledge-library'
import type { WorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import type { WorkspaceTaskTrackingService } from '../../partners/tasks/workspace-task-tracking-service'
import type { DigitalHumanTemplateService } from '../../role-templates/template-service'
import type { SessionManager } from '../../sessions/session-manager'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { OutboxDispatcher } from '../../store/outbox-dispatcher'
import type { Infrastructure } from './infrastructure'
import type { Services } from './services'
import type { WorkflowServices } from './workflows'

export interface PartnerServices {
  aiSessionService: AiSessionService
  runnableAgentService: RunnableAgentService
  digitalHumanRuntimeService: DigitalHumanRuntimeService
  workspaceSessionService: WorkspaceSessionService
  knowledgeLibrary: KnowledgeLibrary
  digitalHumanTemplateService: DigitalHumanTemplateService
}

/** These come one after the other. A quit meanwhile, or after a start that failed, finds only some of them. */
interface LateServices extends PartnerServices {
  workspaceContentSessionService: WorkspaceContentSessionService
  sessionManager: SessionManager
  workspaceTaskTrackingService: WorkspaceTaskTrackingService
  cliConnectorService: CliConnectorService
  gatewayService: GatewayService
}

/** Everything that lives as long as the process. Start-up builds it once and hands it to whoever needs a service. */
export interface AppBootstrapContext extends Infrastructure, Services, WorkflowServices, Partial<LateServices> {
  databaseRuntime: DatabaseRuntime
  fileAssetService: FileAssetService
  outboxDispatcher: OutboxDispatcher
}

/** The same once every service is there. */
export type StartedContext = AppBootstrapContext & LateServices
