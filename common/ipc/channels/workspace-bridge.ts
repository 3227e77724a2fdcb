import type { AppCancelResult, AppRunResult, AppRunStatusRecord } from '../../apps/app-runs'
import type { RunLogQuery } from '../../apps/run-log'
import type {
  WorkspaceAppCapability,
  WorkspaceBridgeDetail,
  WorkspaceBridgeSnapshot,
  WorkspaceBridgeSummary,
  WorkspaceRunStatus,
} from '../../apps/workspace-apps'
import type { AppWorkflowRequest, WorkflowRun } from '../../workflows/workflow-run'
import { type Outcome, request, sessionRequest } from '../contract'

/** Partners and their apps as the main process knows them, with what they are doing. */
export const workspaceBridge = {
  listWorkspaces: request<[], Outcome<{ workspaces: WorkspaceBridgeSummary[] }>>('workspace-bridge:list-workspaces'),
  getWorkspaceDetail: request<[partner: { wkpCode: string }], Outcome<{ workspace: WorkspaceBridgeDetail }>>(
    'workspace-bridge:get-workspace-detail',
  ),
  getAppCapability: request<[app: { wkpCode: string; appCode: string }], Outcome<{ app: WorkspaceAppCapability }>>(
    'workspace-bridge:get-app-capability',
  ),
  /** With the latest run logs, or those that the query asks for. */
  getSnapshot: request<[logQuery?: RunLogQuery], Outcome<{ snapshot: WorkspaceBridgeSnapshot }>>(
    'workspace-bridge:get-snapshot',
  ),
  /** All apps of the partner for a blank keyword. */
  searchApps: request<[search: { wkpCode: string; keyword?: string }], Outcome<{ apps: WorkspaceAppCapability[] }>>(
    'workspace-bridge:search-apps',
  ),
  getWorkspaceStatus: request<[partner: { wkpCode: string }], Outcome<{ status: WorkspaceRunStatus }>>(
    'workspace-bridge:get-workspace-status',
  ),
  getAppRunStatus: request<[run: { taskId: string }], Outcome<{ status: AppRunStatusRecord }>>(
    'workspace-bridge:get-app-run-status',
  ),
  /** Refused for a run whose files belong to a conversation. */
  getAppRunResult: request<[run: { taskId: string }], Outcome<{ result: AppRunResult }>>(
    'workspace-bridge:get-app-run-result',
  ),
  /** A success also when the run had ended already. */
  cancelApp: request<[run: { taskId: string }], Outcome<{ cancelled: AppCancelResult }>>('workspace-bridge:cancel-app'),
}

export const workflows = {
  /** Answers as soon as the step has started, with the same run under both names. */
  runApp: request<[run: AppWorkflowRequest], Outcome<{ run: WorkflowRun; workflowRun: WorkflowRun }>>(
    'workspace-bridge:run-app',
    { sessionOf: run => run?.sessionId },
  ),
  /** Null also on a failure. */
  getWorkflowRun: request<[runId: string], WorkflowRun | null>('workspace-bridge:get-workflow-run'),
  /** The run that changed last comes first. Empty on a failure. */
  listWorkflowRunsBySession: sessionRequest<[], WorkflowRun[]>('workspace-bridge:list-workflow-runs-by-session'),
}
