import { errorText } from '../../common/error-text'
import { explainFullDisk } from '../store/full-disk'
import { NewerSchemaError } from '../store/newer-schema-error'

const NO_RIGHTS = /^(EACCES|EPERM|EROFS|SQLITE_READONLY.*|SQLITE_CANTOPEN)$/

/** What the user reads when the program can't start. */
export function startFailureText(failure: unknown, userData: string): string {
  const message = errorText(explainFullDisk(failure)).trim()
  if (failure instanceof NewerSchemaError) {
    return `Korvane 的数据来自更新的版本，这个版本打不开。请安装最新版本的 Korvane，数据没有改动。\n${message}`
  }
  const place = forbiddenPlace(failure, userData)
  // Mostly the program was once started as root, whose files nobody else can change.
  if (place) return `没有权限使用“${place}”。请检查它的所有者和权限，然后重新启动。`
  return message || '应用无法完成启动初始化。'
}

function forbiddenPlace(failure: unknown, userData: string): string | undefined {
  if (!(failure instanceof Error)) return undefined
  const { code = '', path, cause } = failure as NodeJS.ErrnoException
  return NO_RIGHTS.test(code) ? (path ?? userData) : forbiddenPlace(cause, userData)
}
