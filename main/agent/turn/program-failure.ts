import type { LlmAuthType } from '../../../common/config/llm-connection'
import type { ErrorAction, ErrorCode } from '../../../common/sessions/typed-error'
import { RETRY } from '../../../platform/agent-sdk/errors/error-definitions'
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connections'
import type { BackendConfig } from '../backend/backend-types'
import { type ErrorDiagnosticsInput, runErrorDiagnostics } from '../errors/diagnostics'
import type { AgentEvent } from '../events/agent-event'

const SETTINGS: Omit<ErrorAction, 'label'> = { key: 's', command: '/settings', action: 'settings' }

/** Looks for the reason why the agent program failed, and tells it with the program's last output. */
export async function describeProgramFailure(
  config: BackendConfig,
  errorMessage: string,
  errorOutput: string,
): Promise<AgentEvent> {
  const connectionSlug = config.connectionSlug ?? getDefaultLlmConnection() ?? undefined
  const connection = connectionSlug ? getLlmConnection(connectionSlug) : null
  const rawError = errorOutput || errorMessage
  const { code, title, message, details } = await runErrorDiagnostics({
    authType: connection ? diagnosticAuthType(connection.authType) : undefined,
    rawError,
    providerType: config.providerType ?? connection?.providerType,
    baseUrl: connection?.baseUrl,
    connectionSlug,
    sessionFolder: config.envOverrides?.DRELLIS_SESSION_DIR,
  })
  return {
    type: 'typed_error',
    error: {
      code,
      title,
      message,
      details: [...details, ...(errorOutput ? [`SDK stderr: ${errorOutput}`] : [])],
      actions: actionsFor(code),
      canRetry: !isUpToTheUser(code),
      retryDelayMs: 1000,
      originalError: rawError,
    },
  }
}

function diagnosticAuthType(authType: LlmAuthType): ErrorDiagnosticsInput['authType'] {
  if (authType === 'oauth') return 'oauth_token'
  return ['api_key', 'api_key_with_endpoint', 'bearer_token'].includes(authType) ? 'api_key' : undefined
}

const isUpToTheUser = (code: ErrorCode): boolean => code === 'billing_error' || code === 'invalid_credentials'

function actionsFor(code: ErrorCode): ErrorAction[] {
  if (isUpToTheUser(code)) return [{ ...SETTINGS, label: 'Update credentials' }]
  if (code === 'token_expired' || code === 'mcp_unreachable') {
    return [{ key: 'w', label: 'Open workspace menu', command: '/workspace' }, RETRY]
  }
  return [RETRY, { ...SETTINGS, label: 'Check settings' }]
}
