import { isRecord } from '../../../common/is-record'
import { textOrNull } from '../../store/stored-values'
import { parseParamsJson } from './scheduled-task-input'

const variablesIn = (params: Record<string, unknown>): Record<string, unknown>[] =>
  Array.isArray(params.globalParams) ? params.globalParams.filter(isRecord) : []

/** What the user has picked for a task stays his own choice while an agent changes the other values. */
export function keepPickedFiles(paramsJson: string, storedJson: string | null): string {
  const picked = variablesIn(parseParamsJson(storedJson)).filter(({ isPicked }) => isPicked === true)
  if (picked.length === 0) return paramsJson
  const params = parseParamsJson(paramsJson)
  for (const variable of variablesIn(params))
    if (picked.some(({ name, value }) => name === variable.name && value === variable.value)) variable.isPicked = true
  return JSON.stringify(params)
}

/** Web pages get no file that only an agent has named. So that no run fails for it, the agent says it to the user now. */
export function adviceOnFiles(paramsJson: string): { advice?: string } {
  const names = variablesIn(parseParamsJson(paramsJson)).flatMap(({ name, value, isPicked, inputConfig }) => {
    const isFile = isRecord(inputConfig) && inputConfig.controlType === 'file'
    return isFile && textOrNull(value) && isPicked !== true ? [textOrNull(inputConfig.displayName) ?? name] : []
  })
  if (names.length === 0) return {}
  return {
    advice: `网页只能得到用户亲自选的文件。请告诉用户：在“定时任务”里编辑这个任务，重新选择「${names.join('、')}」，否则到时间会运行失败。`,
  }
}
