import type { PermissionMode } from '../../../common/config/permission-modes'
import type { WorkspaceSettings, WorkspaceSettingsView } from '../../../common/config/workspace-settings'
import type { RoleMemoryQuery, RuntimeSessionInput } from '../../../common/ipc/channels/digital-human'
import type { RuntimeSessionChange } from '../../../common/ipc/channels/pushes'
import { MAX_SESSION_PAGE } from '../../../common/limits'
import type { UserInputResponse } from '../../../common/sessions/session-requests'
import { normalizeWorkspaceSessionCode } from '../paths'
import { traceRunnableAgent } from './agent-trace'
import { getAiApi, getDigitalHumanRuntimeApi, getRunnableAgentApi, getWorkspaceSessionApi } from './bridge'
import { sendFollowUp } from './follow-up'
import { mapDrellisSession } from './map-session'
import { toTaskPermissionRequest } from './map-session-event'
import { startTask } from './start-task'
import type { AITask, TaskPermissionRequest } from './task-records'
import { onTaskUpdate } from './task-updates'

export type { FollowUpOptions } from './follow-up'
export type { AITaskStartConfig } from './start-task'

/** The user's answer to a `TaskPermissionRequest`. */
export interface TaskPermissionResponse {
  taskId: string
  requestId: string
  decision: 'allow' | 'deny'
  alwaysAllow?: boolean
}

/** The partner's content folder; without a partner, the agents that belong to none. */
async function agentFolder(wkpCode: string | undefined): Promise<string | undefined> {
  const code = normalizeWorkspaceSessionCode(wkpCode)
  return code && getWorkspaceSessionApi().getWorkspacePath(code)
}

/** The pages' door to the agent side of the program. It keeps nothing. */
export const aiBridge = {
  startTask,
  sendFollowUp,
  onTaskUpdate,

  startDigitalHumanRuntime: (input: RuntimeSessionInput & { userMessage: string }) =>
    getDigitalHumanRuntimeApi().start(input),
  ensureDigitalHumanRuntimeSession: (input: RuntimeSessionInput) => getDigitalHumanRuntimeApi().ensureSession(input),
  startDigitalHumanRuntimeIfMatched: (input: RuntimeSessionInput & { userMessage: string }) =>
    getDigitalHumanRuntimeApi().startIfMatched(input),
  listDigitalHumanRoleMemory: (sessionId: string, query?: RoleMemoryQuery) =>
    getDigitalHumanRuntimeApi().listRoleMemory(sessionId, query),
  onDigitalHumanRuntimeChanged: (callback: (change: RuntimeSessionChange) => void) =>
    getDigitalHumanRuntimeApi().onChanged(callback),

  async listRunnableAgents(wkpCode?: string) {
    const workspaceRootPath = await agentFolder(wkpCode)
    traceRunnableAgent('list agents request', { wkpCode, workspaceRootPath })
    const agents = await getRunnableAgentApi().listAgents(workspaceRootPath)
    const slugs = agents.map(({ slug }) => slug)
    traceRunnableAgent('list agents response', { wkpCode, workspaceRootPath, count: agents.length, slugs })
    return agents
  },

  validateRunnableAgent: (manifest: unknown, skill: unknown) => getRunnableAgentApi().validate(manifest, skill),

  async runRunnableAgentInSession(sessionId: string, slug: string, input: Record<string, unknown>) {
    traceRunnableAgent('run in session request', { sessionId, slug, inputKeys: Object.keys(input) })
    const run = await getRunnableAgentApi().runInSession(sessionId, slug, input)
    traceRunnableAgent('run in session response', { sessionId, slug, runId: run.id, status: run.status })
    return run
  },

  listAgentRunsBySession: (sessionId: string) => getRunnableAgentApi().listRunsBySession(sessionId),
  getAgentRun: (runId: string) => getRunnableAgentApi().getRun(runId),

  async deleteRunnableAgent(slug: string, wkpCode?: string) {
    const workspaceRootPath = await agentFolder(wkpCode)
    traceRunnableAgent('delete request', { wkpCode, workspaceRootPath, slug })
    const deleted = await getRunnableAgentApi().deleteAgent(slug, workspaceRootPath)
    traceRunnableAgent('delete response', { wkpCode, workspaceRootPath, slug, deleted })
    return deleted
  },

  getWorkspaceContext: (wkpCode: string) => getWorkspaceSessionApi().getWorkspaceContext(wkpCode),

  /** Nothing for a partner that has never had a conversation. */
  async getWorkspaceSettings(wkpCode: string): Promise<WorkspaceSettingsView | null> {
    const workspace = await getWorkspaceSessionApi().findSessionWorkspace(wkpCode)
    return workspace && getAiApi().getWorkspaceSettings(workspace.id)
  },

  async updateWorkspaceSetting<K extends keyof WorkspaceSettings>(
    wkpCode: string,
    key: K,
    value?: WorkspaceSettings[K],
  ) {
    const workspace = await getWorkspaceSessionApi().ensureSessionWorkspace(wkpCode)
    await getAiApi().updateWorkspaceSetting(workspace.id, key, value)
  },

  /** The partner's conversations without their messages, the one used last first. */
  async loadTasks(wkpCode: string): Promise<AITask[]> {
    const workspace = await getWorkspaceSessionApi().findSessionWorkspace(wkpCode)
    if (!workspace) return []
    const { items } = await getAiApi().getSessionsPage(workspace.id, { limit: MAX_SESSION_PAGE })
    return items.map(session => mapDrellisSession({ ...session, workspaceId: workspace.id }, wkpCode))
  },

  async loadTaskById(taskId: string, wkpCode: string): Promise<AITask | null> {
    const session = await getAiApi().getSession(taskId)
    return session && mapDrellisSession(session, wkpCode)
  },

  async interruptTask({ sessionId }: Pick<AITask, 'sessionId'>) {
    if (sessionId) await getAiApi().cancelProcessing(sessionId)
  },

  deleteTask: (taskId: string) => getAiApi().deleteSession(taskId),
  setTaskPermissionMode: (sessionId: string, mode: PermissionMode) =>
    getAiApi().setSessionPermissionMode(sessionId, mode),

  respondToPermission: ({ taskId, requestId, decision, alwaysAllow }: TaskPermissionResponse) =>
    getAiApi().respondToPermission(taskId, requestId || taskId, decision === 'allow', alwaysAllow === true),

  /** Tool calls that wait for permission, oldest first. */
  async getPendingPermissionRequests(sessionId: string): Promise<TaskPermissionRequest[]> {
    const requests = await getAiApi().getPendingPermissions(sessionId)
    return requests.map(request => toTaskPermissionRequest(sessionId, request))
  },

  respondToUserInput: (sessionId: string, requestId: string, response: Omit<UserInputResponse, 'requestId'>) =>
    getAiApi().respondToUserInput(sessionId, requestId, response),
  getPendingUserInputRequest: (sessionId: string) => getAiApi().getPendingUserInputRequest(sessionId),
}
