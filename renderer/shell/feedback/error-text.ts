import { isRecord } from '../../../common/is-record'
import { normalizeOptionalText } from '../cloud/read-fields'

export { failureReasonCode as workspaceOperationFailureReasonCode } from '../../../common/failure-reason'

/** What a failure says to the user. The cloud refuses with its reply, which is no error object. */
export function failureText(failure: unknown, fallback: string): string {
  const text = failure instanceof Error ? failure.message : isRecord(failure) ? failure.msg : failure
  return normalizeOptionalText(text) ?? fallback
}

const INTERNAL_WORDS = /workspaceSessionApi|aiApi|ipc|preload|runtime|sdk|claude|codex|not available/i

/** As `failureText`, but texts that speak of the program's inside give way to `internalFallback`. */
export function safeWorkspaceBridgeErrorMessage(
  failure: unknown,
  internalFallback: string,
  fallback = internalFallback,
): string {
  const text = failureText(failure, fallback)
  return text !== fallback && INTERNAL_WORDS.test(text) ? internalFallback : text
}

export const safeWorkspaceKnowledgeErrorMessage = (failure: unknown, fallback = '导入职业本地知识文件失败') =>
  safeWorkspaceBridgeErrorMessage(failure, '当前无法导入本地知识文件，请稍后重试', fallback)
