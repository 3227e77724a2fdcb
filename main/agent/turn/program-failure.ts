/*
 * Turns a failed run of the agent program into a typed error. The connection in use supplies the
 * authentication type and address for the diagnostics, and the code they return picks the
 * explanation. Error output takes precedence over the error message as raw text.
 */
import type { LlmAuthType } from '../../../common/config/llm-connection'
import { explainFailure, failureOf, type TypedError } from '../../../common/sessions/typed-error'
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connections'
import type { BackendConfig } from '../backend/backend-types'
import { type ErrorDiagnosticsInput, runErrorDiagnostics } from '../errors/diagnostics'

/** Looks for the reason why the agent program failed, and keeps the program's last output for a closer look. */
export async function describeProgramFailure(
  config: BackendConfig,
  errorMessage: string,
  errorOutput: string,
): Promise<TypedError> {
  // With neither a configured nor a default connection, the diagnostics still run, but without
  // authentication type or base address.
  const connectionSlug = config.connectionSlug ?? getDefaultLlmConnection() ?? undefined
  const connection = connectionSlug ? getLlmConnection(connectionSlug) : null
  const rawError = errorOutput || errorMessage
  const { code, details } = await runErrorDiagnostics({
    authType: connection ? diagnosticAuthType(connection.authType) : undefined,
    rawError,
    providerType: config.providerType ?? connection?.providerType,
    baseUrl: connection?.baseUrl,
    connectionSlug,
  })
  return {
    ...explainFailure(failureOf(code)),
    details: [...details, ...(errorOutput ? [`SDK stderr: ${errorOutput}`] : [])],
    originalError: rawError,
  }
}

/**
 * Groups the connection types for the diagnostics: bearer_token becomes api_key, oauth becomes
 * oauth_token, and an unlisted type gives undefined.
 */
function diagnosticAuthType(authType: LlmAuthType): ErrorDiagnosticsInput['authType'] {
  if (authType === 'oauth') return 'oauth_token'
  return ['api_key', 'api_key_with_endpoint', 'bearer_token'].includes(authType) ? 'api_key' : undefined
}
