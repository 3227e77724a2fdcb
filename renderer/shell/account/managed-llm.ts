import type { ProvisionedLlmResult } from '../../../common/config/llm-connection'
import { errorText } from '../../../common/error-text'
import { pageGlobals } from '../bridge/bridge'

/** Has the language model installed that comes with the account. Never fails: the program works on without it. */
export async function ensureServerManagedLlmConnection({ source = 'unknown' } = {}): Promise<ProvisionedLlmResult> {
  const traceId = getTraceId()
  const { aiApi } = pageGlobals()
  if (!aiApi) {
    logCloudBootstrap(traceId, 'warn', 'aiApi is not ready; skip managed LLM setup', { source })
    return { configured: false, reason: 'aiApi-unavailable', modelCount: 0 }
  }
  try {
    const result = await aiApi.ensureManagedLlmConnection(source)
    const { configured, reason, modelCount, firstModel } = result
    if (!configured) {
      logCloudBootstrap(traceId, 'warn', 'managed LLM setup skipped', { source, reason, modelCount, firstModel })
    }
    return result
  } catch (error) {
    const message = errorText(error)
    logCloudBootstrap(traceId, 'error', 'managed LLM setup failed', { source, message })
    return { configured: false, reason: 'setup-failed', modelCount: 0 }
  }
}

/** Finds the lines of one attempt among others. */
const getTraceId = () => `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`

const logCloudBootstrap = (
  traceId: string,
  level: 'warn' | 'error',
  message: string,
  fields: Record<string, unknown>,
) => console[level]('[cloud-llm-bootstrap]', message, { traceId, ...fields })
