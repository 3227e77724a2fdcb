/*
 * Turns raw task input into values fit to be stored, or throws a text for the user. Creation
 * demands a partner, a valid cron expression and a target, while an update fills gaps from the
 * current task before it checks. In both cases a prompt task gets its fixed target and session
 * mode from one shared helper.
 */
import { isRecord } from '../../../common/is-record'
import type { ScheduledTask, ScheduledTaskInput } from '../../../common/workflows/scheduled-task'
import { textOrNull } from '../../store/stored-values'
import { CronPolicy } from './cron-policy'
import type { ScheduledTaskWrite } from './scheduled-task-repository'

export const INVALID_CRON = 'Cron 表达式不合法'
export const PROMPT_TARGET_NAME = '提示词'

/** Empty for all that is no JSON object. */
export function parseParamsJson(paramsJson: string | null | undefined): Record<string, unknown> {
  try {
    // Null and undefined become an empty text, which JSON.parse rejects, so they end in the catch
    // like malformed JSON.
    const params: unknown = JSON.parse(paramsJson ?? '')
    return isRecord(params) ? params : {}
  } catch {
    return {}
  }
}

export const promptOf = (paramsJson: string | null | undefined): string =>
  textOrNull(parseParamsJson(paramsJson).prompt) ?? ''

type CheckedInput = ScheduledTaskWrite & { cronExpr: string }

/** Fails with what the user has to mend. */
export function normalizeCreateInput(input: ScheduledTaskInput): CheckedInput {
  if (!textOrNull(input.wkpCode)) throw new Error('缺少数字伙伴')
  const cronExpr = requireCron(input.cronExpr)
  const targetType = requireTargetType(input.targetType || 'app')
  // The prompt fields are spread last and win over whatever target, queue flag or session mode
  // came in.
  if (targetType === 'prompt') return { ...input, cronExpr, ...promptFields(input.paramsJson) }
  const targetId = textOrNull(input.targetId || input.appCode)
  if (!targetId) throw new Error('请选择应用')
  const targetName = textOrNull(input.targetName || input.appName || targetId)
  if (!targetName) throw new Error('缺少应用名称')
  return { ...input, cronExpr, targetType, targetId, targetName }
}

export function normalizeUpdateInput(changes: ScheduledTaskInput, current: ScheduledTask): CheckedInput {
  const cronExpr = requireCron(textOrNull(changes.cronExpr) ?? current.cronExpr)
  const targetType = requireTargetType(changes.targetType || current.targetType)
  const checked = { ...changes, cronExpr, targetType }
  // A session and a last run belong to the kind of task that made them. Null clears them on a
  // change of kind, while the empty object leaves them as stored.
  const earlierRuns = targetType === current.targetType ? {} : { lastSessionId: null, lastRunRefId: null }
  if (targetType === 'prompt') {
    return { ...checked, ...earlierRuns, ...promptFields(changes.paramsJson ?? current.paramsJson) }
  }
  const targetId = textOrNull(changes.targetId || changes.appCode)
  // What a prompt task has as its target is no app.
  if (!targetId && current.targetType === 'prompt') throw new Error('请选择应用')
  const targetName = changes.targetName || changes.appName
  // An undefined target keeps the stored app. Null clears the session mode that a former prompt
  // task brought along.
  return { ...checked, ...earlierRuns, targetId: targetId ?? undefined, targetName, sessionMode: null }
}

function requireCron(cronExpr: unknown): string {
  if (!CronPolicy.isValid(cronExpr)) throw new Error(INVALID_CRON)
  return cronExpr.trim()
}

function requireTargetType(type: string): ScheduledTask['targetType'] {
  if (type !== 'app' && type !== 'prompt') throw new Error(`不支持的定时任务类型: ${type}`)
  return type
}

/**
 * Only the prompt survives: {"prompt":"a","x":1} is stored as {"prompt":"a"}.
 */
function promptFields(paramsJson: string | null | undefined): ScheduledTaskInput {
  const prompt = promptOf(paramsJson)
  if (!prompt) throw new Error('请输入提示词')
  return {
    targetType: 'prompt',
    targetId: 'prompt',
    targetName: PROMPT_TARGET_NAME,
    queueEnabled: 0,
    paramsJson: JSON.stringify({ prompt }),
    sessionMode: 'new-per-run',
  }
}
