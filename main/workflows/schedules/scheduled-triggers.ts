import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { ApplicationSettings } from '../../../common/apps/account'
import { runLogFileName, runLogFolderName } from '../../../common/apps/executor-contract'
import { APP_STATUS } from '../../../common/apps/run-log'
import type { RunQueueItem, RunQueueRequest } from '../../../common/apps/run-queue'
import type { ListedLlmConnections } from '../../../common/config/llm-connection'
import type { WorkspaceSettings } from '../../../common/config/workspace-settings'
import { parseError } from '../../../common/sessions/parse-error'
import type { Session } from '../../../common/sessions/session-types'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { appendLogLine } from '../../apps/executor/startup-log'
import type { ExecutionService } from '../../apps/queue/execution-service'
import type { RunLogPatch, RunLogRepository } from '../../apps/run-logs/run-log-repository'
import type { WorkspaceCacheRepository } from '../../apps/workspaces/workspace-cache-repository'
import { resolveWorkspaceChromeUserDataPath } from '../../apps/workspaces/workspace-paths'
import { log } from '../../logging/product-log'
import { lastFailure } from '../../sessions/records/interruption'
import { type ProductTaskStartInput, ProductTaskUseCase } from '../product-task-use-case'
import { PROMPT_TARGET_NAME, promptOf } from './scheduled-task-input'
import { decideTrigger, getFailureReasonMessage } from './scheduled-task-policy'
import type { ScheduledTaskRepository } from './scheduled-task-repository'

const DEFAULT_SCHEDULED_PROMPT_MODEL = 'deepseek-v4-flash'
const SIGNED_OUT = { success: false, error: '登录状态不可用' } as const
const PARTNER_BUSY = '到时间时数字伙伴正忙，这次没有运行。要等它忙完再运行，请在任务里打开“数字伙伴繁忙时排队运行”'
const GONE = { success: true, skipped: true, reason: '任务不存在或已禁用' } as const

type Later<T> = T | Promise<T>

/** What a scheduled prompt needs of the partners and their conversations. */
export interface ScheduledAiRuntime {
  aiSessionService: {
    createSession: ProductTaskStartInput['createSession']
    /** Lasts until the turn has ended. */
    sendMessage(sessionId: string, text: string): Promise<unknown>
    getSession(sessionId: string): Later<Pick<Session, 'messages'> | null>
    cancelProcessing(sessionId: string): Promise<unknown>
    getWorkspaceSettings(workspaceId: string): Later<Pick<WorkspaceSettings, 'model' | 'defaultLlmConnection'> | null>
    getLlmConnectionsWithDefault(): Promise<ListedLlmConnections>
  }
  workspaceSessionService: {
    ensureSessionWorkspace(wkpCode: string): Later<{ id: string }>
    getRuntimePolicy(wkpCode: string): ProductTaskStartInput['runtimePolicy']
  }
}

export interface ScheduledTriggerParts {
  tasks: ScheduledTaskRepository
  settings: { getSetting(): Pick<ApplicationSettings, 'workspace_root_path' | 'data_dir'> }
  cache: Pick<WorkspaceCacheRepository, 'hasAnyWorkspace' | 'hasWorkspace' | 'hasAppInstance' | 'getOwnerDir'>
  execution: Pick<ExecutionService, 'enqueue' | 'enqueueIfIdle'>
  runLogs: Pick<RunLogRepository, 'createRunLog'>
}

export interface ScheduledTriggerResult {
  success: boolean
  /** The slot gave no run. */
  skipped?: true
  /** Whether the run went behind others. */
  queued?: boolean
  accepted?: true
  item?: RunQueueItem
  sessionId?: string
  reason?: string
  error?: string
}

/** Starts what a task stands for, in the name of the user who is signed in. */
export class ScheduledTriggers {
  private aiRuntime: ScheduledAiRuntime | undefined
  private authenticated = false
  private authGeneration = 0
  /** Only while their first turn lasts: what the user does there afterwards is no scheduled work. */
  private readonly scheduledSessions = new Set<string>()

  constructor(private readonly parts: ScheduledTriggerParts) {}

  setAiRuntime(runtime: ScheduledAiRuntime): void {
    this.aiRuntime = runtime
  }

  /** The pages confirm the sign-in at every reload, which must not drop a prompt whose chat is just being made. */
  activate(): void {
    if (this.authenticated) return
    this.authenticated = true
    this.authGeneration++
  }

  async suspend(): Promise<void> {
    this.authenticated = false
    this.authGeneration++
    const sessionIds = [...this.scheduledSessions]
    this.scheduledSessions.clear()
    await Promise.allSettled(sessionIds.map(async id => this.aiRuntime?.aiSessionService.cancelProcessing(id)))
  }

  async handleTriggeredTask(taskId: string): Promise<ScheduledTriggerResult> {
    if (!this.authenticated) return SIGNED_OUT
    const task = this.parts.tasks.getScheduledTaskById(taskId)
    if (!task) return GONE
    this.parts.tasks.updateLastRunTime(taskId, new Date().toISOString())
    if (!task.enabled) return GONE
    return task.targetType === 'prompt' ? this.handleTriggeredPromptTask(task) : this.handleTriggeredAppTask(task)
  }

  private async handleTriggeredAppTask(task: ScheduledTask): Promise<ScheduledTriggerResult> {
    const { cache, settings, execution } = this.parts
    const { appCode, appName, wkpCode } = task
    const decision = decideTrigger(task, {
      workspaceCacheReady: cache.hasAnyWorkspace(),
      workspaceExists: cache.hasWorkspace(wkpCode),
      appInstanceExists: cache.hasAppInstance(appCode, wkpCode),
    })
    if (decision.type === 'skip') return GONE
    if (decision.type === 'fail')
      return this.recordAndReturnFailure(task, getFailureReasonMessage(decision.reason, task))

    const root = settings.getSetting().workspace_root_path
    const request: RunQueueRequest = {
      appCode,
      appName,
      wkpCode,
      appVersion: '',
      runParams: task.paramsJson || '{}',
      userDir: resolveWorkspaceChromeUserDataPath(cache.getOwnerDir(wkpCode) ?? '', root),
      triggerType: 'scheduled',
      scheduledTaskId: task.id,
    }
    const reply = await (decision.queueMode === 'append'
      ? execution.enqueue(request)
      : execution.enqueueIfIdle(request))
    if (!reply.success) return { success: false, skipped: true, error: reply.error || '执行任务入队失败' }
    if ('item' in reply) return { success: true, queued: true, item: reply.item }
    if (reply.executed) return { success: true, queued: false }
    log.info('[ScheduledTask] skipped, the partner is busy', { taskId: task.id, wkpCode })
    this.record(task, `[跳过] ${PARTNER_BUSY}`, { status: APP_STATUS.CANCELLED, warnings: [PARTNER_BUSY] })
    return { success: true, skipped: true, reason: `工作区 ${wkpCode} 忙碌` }
  }

  private async handleTriggeredPromptTask(task: ScheduledTask): Promise<ScheduledTriggerResult> {
    const { id: taskId, taskName, wkpCode, targetType, cronExpr } = task
    const traceId = `scheduled-prompt:${taskId}:${Date.now().toString(36)}:${Math.random().toString(36).slice(2, 8)}`
    const note = (step: string, details: object) =>
      log.info(`[ScheduledTaskPrompt] ${step}`, { traceId, taskId, ...details })
    const { aiRuntime, authGeneration } = this
    note('trigger start', { taskName, wkpCode, targetType, cronExpr })
    if (!aiRuntime) return this.recordAndReturnFailure(task, '定时任务运行环境尚未初始化', traceId)
    const prompt = promptOf(task.paramsJson)
    if (!prompt) return this.recordAndReturnFailure(task, '缺少定时任务提示词', traceId)

    try {
      const sessionId = await openScheduledSession(aiRuntime, task, note)
      if (this.authGeneration !== authGeneration) return SIGNED_OUT
      this.parts.tasks.updateScheduledTask(taskId, { lastSessionId: sessionId })
      note('sending prompt', { sessionId, promptLength: prompt.length })
      this.scheduledSessions.add(sessionId)
      await aiRuntime.aiSessionService
        .sendMessage(sessionId, prompt)
        .finally(() => this.scheduledSessions.delete(sessionId))
      note('prompt dispatched', { sessionId })
      const failure = lastFailure((await aiRuntime.aiSessionService.getSession(sessionId))?.messages ?? [])
      if (failure) return { ...this.recordAndReturnFailure(task, failure.content, traceId, '运行失败'), sessionId }
      return { success: true, accepted: true, queued: false, sessionId }
    } catch (error) {
      log.error('[ScheduledTaskPrompt] trigger error', { traceId, taskId }, error)
      return this.recordAndReturnFailure(task, parseError(error).message, traceId)
    }
  }

  private recordAndReturnFailure(
    task: ScheduledTask,
    reason: string,
    traceId?: string,
    step: '启动失败' | '运行失败' = '启动失败',
  ): ScheduledTriggerResult {
    const { id: taskId, wkpCode, targetId, targetName } = task
    log.warn('[ScheduledTask] trigger failed', { traceId, taskId, wkpCode, targetId, targetName, reason })
    this.record(task, `[${step}] ${reason}`, { status: APP_STATUS.FAILED })
    return { success: false, skipped: true, error: reason }
  }

  /** The user finds the reason where that of any other run stands. */
  private record({ id, targetId, targetName }: ScheduledTask, reason: string, outcome: RunLogPatch): void {
    const runId = randomUUID()
    const { data_dir } = this.parts.settings.getSetting()
    const path = join(data_dir, runLogFolderName(targetId, runId), runLogFileName(runId))
    appendLogLine(path, reason)
    const run = { appName: targetName, triggerType: 'scheduled', scheduledTaskId: id } as const
    this.parts.runLogs.createRunLog({ ...run, ...outcome, path })
  }
}

async function openScheduledSession(
  { aiSessionService: sessions, workspaceSessionService: partners }: ScheduledAiRuntime,
  { wkpCode, taskName }: ScheduledTask,
  note: (step: string, details: object) => void,
): Promise<string> {
  note('resolving workspace', { wkpCode })
  const { id: workspaceId } = await partners.ensureSessionWorkspace(wkpCode)
  const automationName = taskName || PROMPT_TARGET_NAME
  const name = `定时任务：${automationName}`
  const model = await chooseModel(sessions, workspaceId)
  note('creating session', { name, workspaceId, wkpCode, model })
  const session = await new ProductTaskUseCase().start({
    actor: 'scheduled',
    workspaceId,
    workspaceCode: wkpCode,
    name,
    model,
    runtimePolicy: partners.getRuntimePolicy(wkpCode),
    labels: ['scheduled-task', 'prompt'],
    triggeredBy: { automationName, event: 'scheduled-task', timestamp: Date.now() },
    createSession: (id, options) => sessions.createSession(id, options),
  })
  return session.id
}

/** A connection that doesn't list the usual model would refuse the first turn. "default" leaves the choice to it. */
async function chooseModel(sessions: ScheduledAiRuntime['aiSessionService'], workspaceId: string): Promise<string> {
  const settings = await sessions.getWorkspaceSettings(workspaceId)
  const named = settings?.model?.trim()
  if (named) return named
  const { connections, defaultSlug } = await sessions.getLlmConnectionsWithDefault()
  const find = (wanted: string | null | undefined) => connections.find(({ slug }) => slug === wanted)
  const { models = [] } = find(settings?.defaultLlmConnection) ?? find(defaultSlug) ?? {}
  const isListed = models.some(
    entry => (typeof entry === 'string' ? entry : entry.id) === DEFAULT_SCHEDULED_PROMPT_MODEL,
  )
  return isListed ? DEFAULT_SCHEDULED_PROMPT_MODEL : 'default'
}
