/*
 * Holds the rules of the task form and the two-way translation between a stored task and its
 * fields. `toFormValues` fills the form, the schema checks and trims it, and `promptTarget` or
 * `appTarget` turns the chosen target back into the record's fields. Both kinds share one
 * `paramsJson`, so the target type decides how it is read.
 */
import { z } from 'zod'
import { isRecord } from '../../../common/is-record'
import type { StoredRunParams } from '../../../common/run-params'
import { readString } from '../../shell/cloud/read-fields'
import { parseRunParams } from '../run-params/run-template'
import type { ScheduledTaskEditorData } from './task-records'

export const MAX_TASK_NAME = 50
export const NO_PARTNER = '请选择数字伙伴'

/**
 * Trimming comes before the length checks: a name of blanks counts as empty, and outer blanks do
 * not use up the 50 characters. The refinements require only the field of the chosen type, and
 * attach the error to it.
 */
export const scheduledTaskFormSchema = z
  .object({
    taskName: z.string().trim().min(1, '请输入任务名称').max(MAX_TASK_NAME, `任务名称不能超过 ${MAX_TASK_NAME} 个字符`),
    wkpCode: z.string().min(1, NO_PARTNER),
    targetType: z.enum(['app', 'prompt']),
    appCode: z.string(),
    prompt: z.string().trim(),
    queueEnabled: z.boolean(),
    enabled: z.boolean(),
  })
  .refine(({ targetType, appCode }) => targetType !== 'app' || appCode, { path: ['appCode'], error: '请选择应用' })
  .refine(({ targetType, prompt }) => targetType !== 'prompt' || prompt, { path: ['prompt'], error: '请输入提示词' })

export type ScheduledTaskFormValues = z.infer<typeof scheduledTaskFormSchema>

export function toFormValues(task: ScheduledTaskEditorData | undefined, presetWkpCode = ''): ScheduledTaskFormValues {
  // No task counts as a prompt, so a new form starts there, switched off. The app code of a prompt
  // task is blanked, since it is no choice from the app list.
  const isPrompt = !task || task.targetType === 'prompt'
  const params: unknown = parseRunParams(task?.paramsJson)
  return {
    taskName: task?.taskName ?? '',
    wkpCode: task?.wkpCode ?? presetWkpCode,
    targetType: isPrompt ? 'prompt' : 'app',
    appCode: isPrompt ? '' : task.appCode,
    prompt: (isPrompt && isRecord(params) && readString(params.prompt)) || '',
    queueEnabled: task?.queueEnabled ?? false,
    enabled: task?.enabled ?? false,
  }
}

/**
 * The part that depends on the target. The caller adds the five omitted fields.
 */
type Target = Omit<ScheduledTaskEditorData, 'id' | 'wkpCode' | 'taskName' | 'cronExpr' | 'enabled'>

/**
 * The counterpart of `toFormValues`: the prompt `hi` is stored as `{"prompt":"hi"}` and read back
 * as `hi`. Queueing is off whatever the form held for an app.
 */
export const promptTarget = (prompt: string): Target => ({
  targetType: 'prompt',
  targetId: 'prompt',
  targetName: '提示词',
  appCode: 'prompt',
  appName: '提示词',
  sessionMode: 'new-per-run',
  queueEnabled: false,
  paramsJson: JSON.stringify({ prompt }),
})

export const appTarget = (
  { appCode, appName }: { appCode: string; appName: string },
  runParams: StoredRunParams,
  queueEnabled: boolean,
): Target => ({
  targetType: 'app',
  targetId: appCode,
  targetName: appName,
  appCode,
  appName,
  queueEnabled,
  paramsJson: JSON.stringify(runParams),
})
