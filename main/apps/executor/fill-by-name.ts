import { isRecord } from '../../../common/is-record'
import { textOrNull } from '../../store/stored-values'

/** An app's variables with the caller's values, each as it was given. A value that names no variable is dropped. */
export const fillByName = (globalParams: readonly unknown[], values: Record<string, unknown>): unknown[] =>
  globalParams.map(param => {
    if (!isRecord(param)) return param
    const name = textOrNull(param.name)
    return name && Object.hasOwn(values, name) ? { ...param, value: values[name] } : param
  })
