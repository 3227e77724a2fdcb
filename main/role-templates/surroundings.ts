import type { RuntimeAuditLogService } from '../digital-humans/runtime/runtime-audit-log'
import type { RunnableAgentService } from '../partners/agents/runnable-agent-service'
import type { KnowledgeLibrary } from '../partners/knowledge/knowledge-library'
import type { WorkspaceSessionService } from '../partners/profile/workspace-session-service'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import type { ScheduledTaskService } from '../workflows/schedules/scheduled-task-service'

/**
 * Tasks can be listed, created and updated through this, but not deleted.
 */
export type ScheduledTasks = Pick<ScheduledTaskService, 'listTasks' | 'createTask' | 'updateTask'>

/** The services that a partner's role is spread over. */
export interface RoleSurroundings {
  partners: WorkspaceSessionService
  agents: Pick<RunnableAgentService, 'getAgent' | 'createAgent'>
  scheduledTasks: ScheduledTasks
  knowledge: Pick<
    KnowledgeLibrary,
    'importKnowledgeFiles' | 'listKnowledgeFiles' | 'refreshKnowledgeIndex' | 'takeOverKnowledgeDocuments'
  >
  /**
   * Holds the prompts: installing a role writes through it, and an export reads them from it.
   */
  files: FileAssetService
  auditLog: Pick<RuntimeAuditLogService, 'write'>
  /** Reference of the Python that partners work with. */
  pythonRef: string
}
