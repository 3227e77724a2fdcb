/*
 * Answers an agent's tool calls for creating, listing, changing, deleting and preparing scheduled
 * tasks. Each call is first tied to the partner of its conversation, and a task of another partner
 * counts as not found. App tasks also need an app within the runtime scope and complete parameters
 * before anything is stored. The writes themselves go through the task service, and the replies
 * are trimmed summaries in which parameters appear as a count. Errors are thrown as texts that the
 * agent can act on.
 */
import { cutText } from '../../../common/cut-text'
import type { ScheduledTask, ScheduledTaskInput } from '../../../common/workflows/scheduled-task'
import type { WorkflowValues } from '../../../common/workflows/workflow-run'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { log } from '../../logging/product-log'
import type {
  WorkspaceToolCallbacks,
  WorkspaceToolContext,
} from '../../tools/workspace-server/workspace-tool-callbacks'
import { partnerOfCall } from '../agent-tools/partner-of-call'
import type { AppCatalogService } from '../catalog/app-catalog'
import type { AppCatalogEntry } from '../catalog/catalog-entry'
import { adviceOnFiles, keepPickedFiles } from './picked-files'
import { parseParamsJson, promptOf } from './scheduled-task-input'
import type { ScheduledTaskService } from './scheduled-task-service'
import { createPasswordRestorer, paramsForModel } from './stored-passwords'

const LONGEST_PREVIEW = 120
const DEFAULT_LIST_LENGTH = 50

/** What the tool's schema has let through: its texts are trimmed and filled. */
type InputOf<Tool extends keyof WorkspaceToolCallbacks> = Parameters<NonNullable<WorkspaceToolCallbacks[Tool]>>[1]

/** Lets an agent manage its partner's scheduled tasks. None of the tools runs anything. */
export class ScheduledTaskToolService {
  constructor(
    private readonly tasks: ScheduledTaskService,
    private readonly catalog: Pick<AppCatalogService, 'getEntry'>,
    private readonly bridge: Pick<WorkspaceBridgeService, 'listWorkspaces' | 'prepareAppRun' | 'normalizeAppRunParams'>,
  ) {}

  /**
   * All checks come before createTask: expression, partner, app and parameters. A call that fails
   * at one of them leaves no task behind.
   */
  async createAppTask(context: WorkspaceToolContext, input: InputOf<'scheduleAppTask'>) {
    const { appCode, params = {}, enabled = true, queueEnabled = false } = input
    const cronExpr = this.readValidCron(input.cronExpr)
    const wkpCode = this.resolveWorkspaceCode(context)
    const app = this.assertCallableApp(context, wkpCode, appCode)
    const { appName } = app
    const taskName = input.taskName ?? `${appName}定时任务`
    const paramsJson = await this.readyParams(app, params)
    // The same object feeds both the new task and the log line, so parameters are kept out of it
    // and added only for the task.
    const task = { wkpCode, appCode, taskName, cronExpr, enabled: flag(enabled), queueEnabled: flag(queueEnabled) }
    const { data } = this.tasks.createTask({ ...task, targetType: 'app', appName, paramsJson })
    // Counts what the agent passed in, before preparation could add or change anything. The log
    // gets this number instead of the values.
    const parameterCount = Object.keys(params).length
    log.info('[scheduled-app-task-tool] created', { sessionId: context.sessionId, ...task, parameterCount })
    const { nextRunTime } = data
    const created = { created: true, taskName, appName, ...scheduleOf(data), queueEnabled, nextRunTime, parameterCount }
    return { ...created, ...adviceOnFiles(paramsJson) }
  }

  createPromptTask(context: WorkspaceToolContext, input: InputOf<'schedulePromptTask'>) {
    const { prompt, taskName = '提示词定时任务', enabled = true } = input
    const cronExpr = this.readValidCron(input.cronExpr)
    const task = { wkpCode: this.resolveWorkspaceCode(context), taskName, cronExpr, enabled: flag(enabled) }
    // The prompt is wrapped in an object because promptOf reads it from the `prompt` member later.
    const { data } = this.tasks.createTask({ ...task, targetType: 'prompt', paramsJson: JSON.stringify({ prompt }) })
    const promptLength = prompt.length
    log.info('[scheduled-prompt-task-tool] created', { sessionId: context.sessionId, ...task, promptLength })
    const { sessionMode, nextRunTime } = data
    return { created: true, taskName, ...scheduleOf(data), sessionMode, nextRunTime, promptLength }
  }

  listTasks(context: WorkspaceToolContext, { query, enabled, targetType, limit }: InputOf<'scheduledTaskList'>) {
    // The agent's query goes in as the task name, but the repository matches it against the
    // target's name as well.
    const { data, totalCount, hasNextPage } = this.tasks.listTasks({
      wkpCode: this.resolveWorkspaceCode(context),
      pageSize: limit ?? DEFAULT_LIST_LENGTH,
      taskName: query,
      enabled: givenFlag(enabled),
      targetType,
    })
    return { tasks: data.map(toTaskSummary), totalCount, hasMore: hasNextPage }
  }

  async updateTask(context: WorkspaceToolContext, { taskId, ...given }: InputOf<'scheduledTaskUpdate'>) {
    // Comes first, so that an unknown or foreign id fails before the fields are looked at. The
    // stored parameters are needed further down.
    const { wkpCode, targetType, appCode, paramsJson } = this.requireWorkspaceTask(context, taskId)
    // A member that is present but undefined doesn't count: { taskName: undefined, enabled: false
    // } gives ["enabled"]. An update without a real field would otherwise be stored and announced
    // for nothing.
    const fields = Object.entries(given).flatMap(([name, value]) => (value === undefined ? [] : name))
    if (fields.length === 0) throw new Error('没有提供需要修改的定时任务字段。')
    const { taskName, cronExpr, enabled, queueEnabled, prompt, params } = given
    const changes: ScheduledTaskInput = {
      taskName,
      cronExpr: cronExpr && this.readValidCron(cronExpr),
      enabled: givenFlag(enabled),
      queueEnabled: givenFlag(queueEnabled),
    }
    // A task's kind can't be changed here, so fields of the other kind are refused and not
    // ignored. Otherwise the agent would report a change that never happened.
    if (targetType === 'prompt') {
      if (params || queueEnabled !== undefined) throw new Error('提示词定时任务不支持 APP 参数或排队设置。')
      if (prompt) changes.paramsJson = JSON.stringify({ prompt })
    } else {
      if (prompt) throw new Error('APP 定时任务不支持提示词字段。')
      if (params) {
        // The app is checked only when parameters change. A task can thus still be renamed or
        // switched off after its app has left the scope.
        const given = await this.readyParams(this.assertCallableApp(context, wkpCode, appCode), params)
        // The stored parameters serve as the record of what the user picked. A file keeps its mark
        // only if both its name and its value are the same as before.
        changes.paramsJson = keepPickedFiles(given, paramsJson)
      }
    }
    const updated = this.tasks.updateTask(taskId, changes)
    if (!updated.success) throw new Error(updated.error)
    log.info('[scheduled-task-tool] updated', { sessionId: context.sessionId, wkpCode, taskId, fields })
    // Without new parameters the empty text parses to an empty object, so no advice is given on
    // files that this call didn't touch.
    return { updated: true, task: toTaskSummary(updated.data), ...adviceOnFiles(changes.paramsJson ?? '') }
  }

  deleteTask(context: WorkspaceToolContext, { taskId }: InputOf<'scheduledTaskDelete'>) {
    // Besides checking the partner, this keeps the name and kind for the reply, which can't be
    // read after the deletion.
    const task = this.requireWorkspaceTask(context, taskId)
    if (!this.tasks.deleteTask(taskId).success) throw new Error('删除定时任务失败。')
    log.info('[scheduled-task-tool] deleted', { sessionId: context.sessionId, wkpCode: task.wkpCode, taskId })
    return { deleted: true, taskName: nameOf(task), targetType: task.targetType }
  }

  /** Gives what the agent is to do now, in its own conversation. The schedule stays as it is. */
  runTask(context: WorkspaceToolContext, { taskId }: InputOf<'scheduledTaskRun'>) {
    const task = this.requireWorkspaceTask(context, taskId)
    const { wkpCode, targetType, appCode } = task
    const details = { sessionId: context.sessionId, wkpCode, taskId, targetType }
    log.info('[scheduled-task-tool] prepared-current-session-run', details)
    const prepared = { prepared: true, executionMode: 'current-session', taskName: nameOf(task), targetType }
    if (targetType === 'app') {
      // Checked again although the task was accepted once, since the scope and the catalog may
      // have changed since then.
      const { appName } = this.assertCallableApp(context, wkpCode, appCode)
      return { ...prepared, appName, appCode, params: paramsForModel(task) }
    }
    const prompt = promptOf(task.paramsJson)
    // promptOf gives an empty text for missing or broken parameters, and the agent would have
    // nothing to carry out.
    if (!prompt) throw new Error('定时任务缺少可执行提示词。')
    return { ...prepared, prompt }
  }

  private resolveWorkspaceCode(context: WorkspaceToolContext): string {
    return partnerOfCall(this.bridge, context, '当前会话未绑定业务工作区，无法创建定时任务。')
  }

  /**
   * Gives the text back unchanged. The trimming happens when the task service normalizes its
   * input.
   */
  private readValidCron(cronExpr: string): string {
    if (this.tasks.validateCronExpr(cronExpr).valid) return cronExpr
    throw new Error('Cron 表达式不合法，请使用五段式规则，例如：0 9 * * 1-5。')
  }

  /**
   * A task of another partner gets the same message as one that doesn't exist, so the agent learns
   * nothing about it.
   */
  private requireWorkspaceTask(context: WorkspaceToolContext, taskId: string): ScheduledTask {
    const wkpCode = this.resolveWorkspaceCode(context)
    const found = this.tasks.getTask(taskId)
    if (!found.success || found.data.wkpCode !== wkpCode) throw new Error('当前工作区找不到该定时任务。')
    return found.data
  }

  /**
   * The scope is asked before the catalog: an app that the partner has but this runtime may not
   * use is refused. An entry of level 0 exists but has an invalid configuration, so it can't be
   * scheduled.
   */
  private assertCallableApp({ runtimeScope }: WorkspaceToolContext, wkpCode: string, appCode: string): AppCatalogEntry {
    if (!runtimeScope?.apps.length) throw new Error('当前运行时没有可用于定时任务的 APP。')
    if (!runtimeScope.apps.includes(appCode)) throw new Error('该 APP 不在当前数字人的运行时权限范围内。')
    const entry = this.catalog.getEntry(wkpCode, appCode)
    if (!entry) throw new Error('当前工作区找不到该 APP。')
    if (entry.level === 0) throw new Error(`APP「${entry.appName}」的能力配置无效，暂时无法创建定时任务。`)
    return entry
  }

  /** As a run of the app needs them. Nobody will be there to ask for what is missing. */
  private readyParams(app: AppCatalogEntry, params: WorkflowValues): Promise<string> {
    const { wkpCode, appCode, appName } = app
    // Passwords are restored before the parameters are checked and normalized, so both later steps
    // work on the same completed values.
    const runParams = createPasswordRestorer(this.tasks)(app, params)
    // A missing required parameter has to fail here, while the agent can still ask the user for
    // it. The message names all that are missing at once.
    const { ready, missingRequiredParams: missing } = this.bridge.prepareAppRun({ wkpCode, appCode, runParams })
    if (!ready) throw new Error(`APP「${appName}」缺少必填参数：${missing.map(({ name }) => name).join('、')}`)
    return this.bridge.normalizeAppRunParams({ appCode, runParams })
  }
}

const flag = (isOn: boolean): 0 | 1 => (isOn ? 1 : 0)
/**
 * Undefined must stay undefined. As 0 it would switch a task off in an update, and hide the
 * enabled ones in a list.
 */
const givenFlag = (isOn: boolean | undefined) => (isOn === undefined ? undefined : flag(isOn))
/**
 * Falls back to the target's name for a task that was stored without a name of its own.
 */
const nameOf = (task: ScheduledTask): string => task.taskName || task.targetName
const scheduleOf = ({ cronExpr, enabled }: ScheduledTask) => ({
  cronExpr,
  timezone: 'host-local',
  enabled: enabled !== 0,
})

/**
 * Gives the agent sizes in place of full contents. Flags become booleans here, while the stored
 * tasks use 0 and 1.
 */
function toTaskSummary(task: ScheduledTask) {
  const { id: taskId, targetType, targetName, nextRunTime, lastRunTime } = task
  const summary = {
    taskId,
    taskName: nameOf(task),
    targetType,
    targetName,
    ...scheduleOf(task),
    queueEnabled: task.queueEnabled !== 0,
    nextRunTime,
    lastRunTime,
  }
  if (targetType === 'app') {
    const params = parseParamsJson(task.paramsJson)
    // If there is a globalParams list, its entries are counted, otherwise the top-level keys.
    // {"globalParams":[{},{}],"x":1} gives 2, and {"a":1,"b":2,"c":3} gives 3. Parameters that
    // can't be parsed give 0.
    return {
      ...summary,
      parameterCount: (Array.isArray(params.globalParams) ? params.globalParams : Object.keys(params)).length,
    }
  }
  const prompt = promptOf(task.paramsJson)
  // A prompt of 120 characters is shown whole, one of 121 is cut and ends in an ellipsis.
  // promptLength gives the full length, so the agent can tell how much is left out.
  const promptPreview = prompt.length > LONGEST_PREVIEW ? `${cutText(prompt, LONGEST_PREVIEW)}…` : prompt
  return { ...summary, promptPreview, promptLength: prompt.length }
}
