/*
 * Lets pages start an app as a workflow and read workflow runs. Starting looks up the app, builds
 * a workflow with a single step and returns the run, or a failure in words. Reads that fail are
 * logged and answered with null or an empty list, so the page cannot tell an error from a missing
 * result.
 */
import { workflows as channels } from '../../common/ipc/channels/workspace-bridge'
import type { Outcome } from '../../common/ipc/contract'
import { isRecord } from '../../common/is-record'
import type { AppWorkflowRequest, WorkflowRun, WorkflowValues } from '../../common/workflows/workflow-run'
import { parseRunParamsObject } from '../apps/bridge/run-params-template'
import type { WorkspaceBridgeService } from '../apps/bridge/workspace-bridge-service'
import { handleFamily } from '../desktop/handle-family'
import { textOrNull } from '../store/stored-values'
import type { WorkflowService } from '../workflows/runs/workflow-service'
import { logFailure, outcomeOf } from './outcome'

const DEFAULT_GOAL = '运行业务 APP'

type Apps = Pick<WorkspaceBridgeService, 'getAppCapability' | 'hasWorkspace'>

export function registerWorkflowIpc(service: WorkflowService, apps: Apps): void {
  handleFamily(channels, {
    runApp: (_context, request) =>
      outcomeOf(channels.runApp, () => startAppWorkflow(service, apps, request ?? {}), '执行工作区应用失败'),
    // A run id that is not usable text becomes an empty one, so the service still gets a string.
    getWorkflowRun: (_context, runId) =>
      orElse(channels.getWorkflowRun, null, () => {
        const run = service.getWorkflowRun(textOrNull(runId) ?? '')
        // Another account's runs stay on the machine.
        return run && apps.hasWorkspace(run.wkpCode) ? run : null
      }),
    listWorkflowRunsBySession: (_context, sessionId) =>
      orElse(channels.listWorkflowRunsBySession, [], () =>
        service.listWorkflowRunsBySession(textOrNull(sessionId) ?? ''),
      ),
  })
}

/**
 * The read must be synchronous: a promise would leave the try before it could reject.
 */
function orElse<T>(request: { channel: string }, nothing: T, read: () => T): T {
  try {
    return read()
  } catch (error) {
    logFailure(request, error)
    return nothing
  }
}

function startAppWorkflow(
  service: WorkflowService,
  apps: Apps,
  request: Partial<AppWorkflowRequest>,
): Outcome<{ run: WorkflowRun; workflowRun: WorkflowRun }> {
  // The app's own codes and name are used from here on, not those in the request.
  const app = apps.getAppCapability(textOrNull(request.wkpCode) ?? '', textOrNull(request.appCode) ?? '')
  if (!app) return { success: false, error: '工作区应用不存在' }
  const { wkpCode, appCode, appName } = app
  const sessionId = textOrNull(request.sessionId) ?? undefined
  // is_close_chrome is 0 only for values that convert to 0. A missing value counts as 1, '0' gives
  // 0, and 'no' becomes NaN and so gives 1.
  const step = {
    id: 'step_1',
    type: 'app_run',
    label: appName || DEFAULT_GOAL,
    appCode,
    appName,
    appVersion: request.appVersion?.toString(),
    is_close_chrome: Number(request.is_close_chrome ?? 1) === 0 ? 0 : 1,
    runParams: normalizeWorkflowRunParams(request.runParams ?? {}),
  } as const
  // Without a conversation task, the session id takes its place: session 's1' alone gives 's1' for
  // both, and with neither the task id is empty.
  const run = service.startWorkflow({
    definition: { goal: textOrNull(request.goal) ?? DEFAULT_GOAL, steps: [step] },
    conversationTaskId: textOrNull(request.conversationTaskId) ?? sessionId ?? '',
    sessionId,
    agentId: String(request.agentId ?? ''),
    wkpCode,
  })
  return { success: true, run, workflowRun: run }
}

function normalizeWorkflowRunParams(runParams: unknown): WorkflowValues {
  // An object passes as it is and a string is parsed as JSON. Anything else, such as 7, throws,
  // which outcomeOf turns into a failure before any run has started.
  if (isRecord(runParams)) return runParams
  if (typeof runParams !== 'string') throw new Error('runParams must be an object when submitted to workflow')
  try {
    return parseRunParamsObject(runParams)
  } catch {
    // Replaces the parser's own error, so the page reads which field was wrong.
    throw new Error('runParams must be a JSON object when submitted to workflow')
  }
}
