import { errorText } from '../../../common/error-text'
import type { ErrorCode } from '../../../common/sessions/error-definitions'
import { parseError } from '../../../common/sessions/parse-error'
import { explainFailure, failureOf, type TypedError } from '../../../common/sessions/typed-error'
import { type QueryOptions, query } from '../../../platform/agent-sdk'
import { debug } from '../../logging/debug-logger'
import { getDefaultOptions } from './default-options'

export interface ConnectionToTest {
  model: string
  apiKey?: string
  oauthToken?: string
  baseUrl?: string
}

export interface ConnectionTestResult {
  success: boolean
  /** For the user. */
  error?: string
  code?: ErrorCode
}

/** Asks the model for one short answer. The caller sets the time limit. */
export async function validateAnthropicConnection(connection: ConnectionToTest): Promise<ConnectionTestResult> {
  const { model, apiKey, oauthToken, baseUrl } = connection
  debug('[llm-validation] Validating connection', {
    model,
    hasApiKey: Boolean(apiKey),
    hasOAuthToken: Boolean(oauthToken),
    baseUrl,
  })
  const abortController = new AbortController()
  try {
    const options: QueryOptions = {
      ...getDefaultOptions(credentialOverrides(connection)),
      model,
      maxTurns: 1,
      tools: [],
      persistSession: false,
      systemPrompt: 'Reply with OK.',
      abortController,
    }
    const failure = await findFailure(options)
    return failure ? refusal(failure) : { success: true }
  } catch (error) {
    debug('[llm-validation] Validation failed:', errorText(error))
    return refusal(parseError(error))
  } finally {
    abortController.abort()
  }
}

const refusal = ({ code, message }: TypedError): ConnectionTestResult => ({ success: false, error: message, code })

/** A key for a custom endpoint goes out in both headers, as it does in a session. */
function credentialOverrides({ apiKey, oauthToken, baseUrl }: ConnectionToTest): Record<string, string> {
  return {
    ...(apiKey
      ? { ANTHROPIC_API_KEY: apiKey, CLAUDE_CODE_OAUTH_TOKEN: '', ...(baseUrl && { ANTHROPIC_AUTH_TOKEN: apiKey }) }
      : oauthToken && { CLAUDE_CODE_OAUTH_TOKEN: oauthToken, ANTHROPIC_API_KEY: '' }),
    ...(baseUrl && { ANTHROPIC_BASE_URL: baseUrl }),
  }
}

/** Nothing when the model answers. */
async function findFailure(options: QueryOptions): Promise<TypedError | undefined> {
  for await (const message of query({ prompt: 'hi', options })) {
    if (message.type === 'assistant') return undefined
    if (message.type === 'result' && message.failure) return explainFailure(message.failure)
  }
  return explainFailure(failureOf('empty_answer'))
}
