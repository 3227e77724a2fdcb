import { isRecord } from '../../../common/is-record'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import type { WorkflowValues } from '../../../common/workflows/workflow-run'
import { mapPasswordValues } from '../../apps/schemas/password-values'
import { textOrNull } from '../../store/stored-values'
import type { SecretRestorer } from '../runs/app-runner'
import { ownMember } from '../runs/templates'
import { parseParamsJson } from './scheduled-task-input'
import type { ScheduledTaskService } from './scheduled-task-service'

const PLACEHOLDER = /^\{\{stored-password:([\w-]+)\}\}$/

/** The values of an app task by name. What a model reads ends up in transcripts, so it gets no password. */
export const paramsForModel = ({ id, paramsJson }: ScheduledTask): WorkflowValues =>
  flatParams(paramsJson && mapPasswordValues(paramsJson, () => `{{stored-password:${id}}}`))

/** A placeholder counts only for the same input of the same app and partner: nothing else may get the password. */
export const createPasswordRestorer =
  (tasks: Pick<ScheduledTaskService, 'getTask'>): SecretRestorer =>
  ({ wkpCode, appCode }, params) => {
    const restored = Object.entries(params).map(([name, value]) => {
      const taskId = typeof value === 'string' && PLACEHOLDER.exec(value)?.[1]
      if (!taskId) return [name, value]
      const found = tasks.getTask(taskId)
      const task = found.success && found.data.wkpCode === wkpCode && found.data.appCode === appCode && found.data
      if (!task || ownMember(paramsForModel(task), name) !== value) {
        throw new Error(`参数「${name}」引用的已保存密码不可用，请向用户重新获取。`)
      }
      return [name, flatParams(task.paramsJson)[name]]
    })
    return Object.fromEntries(restored)
  }

function flatParams(paramsJson: string | null): WorkflowValues {
  const params = parseParamsJson(paramsJson)
  if (!Array.isArray(params.globalParams)) return params
  const named = params.globalParams.filter(isRecord).map(({ name, value }) => [textOrNull(name), value])
  return Object.fromEntries(named.filter(([name]) => name))
}
