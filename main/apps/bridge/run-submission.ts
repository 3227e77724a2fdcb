/*
 * Turns a request with ready-made parameter text into a queue entry and answers with its task id
 * and place. A refused entry throws before anything is bound, so a conversation is tied only to a
 * run that was queued.
 */
import type { AppRunRequest, AppRunSubmission } from '../../../common/apps/app-runs'
import type { WorkspaceAppCapability } from '../../../common/apps/workspace-apps'
import type { ExecutionService } from '../queue/execution-service'
import type { CompletionPolling } from './completion-polling'
import type { WorkspaceReadModel } from './read-model'
import type { WorkspaceBridgeSessionBridge } from './session-bridge'

/** Puts the run of an agent or a workflow into its partner's queue, and has it followed for its conversation. */
export class RunSubmission {
  constructor(
    private readonly model: WorkspaceReadModel,
    private readonly execution: Pick<ExecutionService, 'enqueue' | 'enqueueFirst'>,
    private readonly sessionBridge: WorkspaceBridgeSessionBridge,
    private readonly polling: CompletionPolling,
  ) {}

  /** `runParams` as the executor takes them, and `userDir` for the run's Chrome. */
  async submit(
    request: Omit<AppRunRequest, 'runParams'>,
    app: WorkspaceAppCapability,
    userDir: string,
    runParams: string,
  ): Promise<AppRunSubmission> {
    const { wkpCode, appCode, appName } = app
    const { appVersion = '', triggerType = 'manual', is_close_chrome } = request
    const sessionId = request.sessionId?.trim()
    // Without an `enqueueMode`, or with one other than 'append', `enqueueFirst` is taken.
    // Spreading false or an empty text adds no key, so `agentSessionId` is there only for an
    // agent's run with a session id that isn't blank.
    const reply = await this.execution[request.enqueueMode === 'append' ? 'enqueue' : 'enqueueFirst']({
      wkpCode,
      appCode,
      appName,
      appVersion,
      runParams,
      userDir,
      is_close_chrome,
      triggerType,
      ...(triggerType === 'agent' && sessionId && { agentSessionId: sessionId }),
    })
    if (!reply.success) throw new Error(reply.error || '执行任务入队失败')

    const { id: taskId, status } = reply.item
    // Leaving `notifySessionOnComplete` out counts as yes. The binding comes before the polling
    // because `notifyTaskComplete` drops the result of a task that has none.
    if (sessionId && request.notifySessionOnComplete !== false) {
      this.sessionBridge.bindTask(taskId, sessionId, appName, request.toolUseId?.trim())
      this.polling.startTaskCompletionPolling({ taskId, wkpCode, appCode, appName })
    }
    const queuePosition = this.model.queuePositionOf(wkpCode, taskId)
    return { taskId, status: status === 'running' ? 'running' : 'queued', queuePosition, queueItem: reply.item, app }
  }
}
