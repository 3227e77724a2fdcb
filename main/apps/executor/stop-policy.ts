import { CustomCodeMode } from '../../../common/apps/task-document'

/** Whether a stop takes along all that the executor has started, Chrome included. */
export type ExecutionStopPolicy = 'process-tree' | 'process-only'

export const resolveExecutionStopPolicy = (document: unknown, closesChrome: 0 | 1): ExecutionStopPolicy =>
  closesChrome === 0 || containsPythonSandboxCode(document) ? 'process-only' : 'process-tree'

/** Without recursion: a stranger's flow may be nested to any depth. */
function containsPythonSandboxCode(document: unknown): boolean {
  const values = [document]
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue
    if ('codeMode' in value && Number(value.codeMode) === CustomCodeMode.PYTHON_SNIPPET) return true
    for (const inner of Object.values(value)) values.push(inner)
  }
  return false
}
