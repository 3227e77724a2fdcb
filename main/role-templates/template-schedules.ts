import type { TemplateScheduleEntry } from '../../common/digital-humans/role-template'
import type { ScheduledTask, ScheduledTaskInput } from '../../common/workflows/scheduled-task'
import { sha256 } from '../../platform/sha256'
import { PROMPT_TARGET_NAME, parseParamsJson } from '../workflows/schedules/scheduled-task-input'
import { toText } from './naming'
import { hasPasswords, withoutMachinePaths, withoutPasswords, withPasswordsOf } from './schedule-params'
import type { RoleSurroundings, ScheduledTasks } from './surroundings'

const PAGE_SIZE = 100

/**
 * Makes a task for each schedule, or updates the one that an earlier import made. Answers their names. The schedule of
 * an app that the partner lacks could only fail, so it waits, switched off, until somebody brings the app.
 */
export function registerSchedules(
  { partners, scheduledTasks: tasks }: Pick<RoleSurroundings, 'partners' | 'scheduledTasks'>,
  wkpCode: string,
  templateId: string,
  schedules: readonly TemplateScheduleEntry[],
): string[] {
  const appCodes = partners.listWorkspaceAppAccess(wkpCode).map(({ appCode }) => appCode)
  // Of several tasks with one id the oldest counts, which the list gives last.
  const known = new Map(listAllScheduledTasks(tasks, wkpCode).map(task => [templateScheduleIdOf(task), task]))
  return schedules.map((schedule, index) => {
    const id = schedule.id ?? derivedScheduleId(templateId, schedule, index)
    const earlier = known.get(id)
    const task = toTaskInput(schedule, earlier)
    const canRun = schedule.target.type !== 'app' || appCodes.includes(targetIdOf(schedule))
    const input = {
      ...task,
      enabled: canRun ? task.enabled : 0,
      wkpCode,
      targetMetaJson: JSON.stringify({ templateScheduleId: id }),
    }
    const outcome = earlier ? tasks.updateTask(earlier.id, input) : tasks.createTask(input)
    if (!outcome.success) throw new Error(outcome.error || `注册定时任务失败: ${schedule.name}`)
    return schedule.name
  })
}

/**
 * For strangers: without passwords and paths. A schedule that needs a password waits until it gets one; that of an app
 * that isn't among the exported ones stays behind with it.
 */
export const exportSchedules = (
  tasks: ScheduledTasks,
  wkpCode: string,
  appCodes: readonly string[],
): TemplateScheduleEntry[] =>
  listAllScheduledTasks(tasks, wkpCode).flatMap(task => {
    const type = task.targetType || 'app'
    const id = type === 'app' ? task.targetId || task.appCode : undefined
    if (type === 'app' && !appCodes.includes(id ?? '')) return []
    const params = parseParamsJson(task.paramsJson)
    return {
      id: templateScheduleIdOf(task) || task.id,
      name: task.taskName || task.targetName || task.id,
      cron: task.cronExpr,
      target: { type, id, appCode: id && (task.appCode || id), name: task.targetName || task.appName || id },
      params: task.paramsJson ? withoutPasswords(withoutMachinePaths(params)) : undefined,
      enabled: task.enabled !== 0 && !hasPasswords(params),
      queueEnabled: task.queueEnabled !== 0,
    }
  })

/** Newest first. */
function listAllScheduledTasks(tasks: ScheduledTasks, wkpCode: string): ScheduledTask[] {
  const all: ScheduledTask[] = []
  for (let pageNo = 1; ; pageNo++) {
    const { data, hasNextPage } = tasks.listTasks({ wkpCode, pageNo, pageSize: PAGE_SIZE })
    all.push(...data)
    if (!hasNextPage || data.length === 0) return all
  }
}

const templateScheduleIdOf = ({ targetMetaJson }: ScheduledTask): string =>
  toText(parseParamsJson(targetMetaJson).templateScheduleId)

const targetIdOf = ({ target }: TemplateScheduleEntry): string => target.id ?? target.appCode ?? ''

function derivedScheduleId(templateId: string, schedule: TemplateScheduleEntry, index: number): string {
  const { name, target } = schedule
  // Hashed text: the order of the keys counts.
  const identity = { templateId, index, name, targetType: target.type, targetId: targetIdOf(schedule) }
  return `${templateId}:schedule:${sha256(JSON.stringify(identity)).slice(0, 16)}`
}

export function toTaskInput(schedule: TemplateScheduleEntry, earlier?: ScheduledTask): ScheduledTaskInput {
  const { name, cron, target, params } = schedule
  const isApp = target.type === 'app'
  const targetId = isApp ? targetIdOf(schedule) : 'prompt'
  const targetName = isApp ? (target.name ?? name) : PROMPT_TARGET_NAME
  // Any package can name any schedule id, so what was entered for one app never goes on to another.
  const isSameTarget = earlier?.targetId === targetId
  const entered = parseParamsJson(isSameTarget ? earlier.paramsJson : null)
  const withoutParams = isSameTarget ? undefined : null
  return {
    targetType: target.type,
    targetId,
    targetName,
    appCode: targetId,
    appName: targetName,
    taskName: name,
    cronExpr: cron,
    enabled: schedule.enabled ? 1 : 0,
    queueEnabled: isApp && schedule.queueEnabled !== false ? 1 : 0,
    paramsJson: params ? JSON.stringify(withPasswordsOf(entered, withoutMachinePaths(params))) : withoutParams,
    sessionMode: isApp ? undefined : 'new-per-run',
  }
}
