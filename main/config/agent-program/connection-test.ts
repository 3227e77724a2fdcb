import { errorText } from '../../../common/error-text'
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
    return failure === undefined ? { success: true } : { success: false, error: failure }
  } catch (error) {
    const message = errorText(error)
    debug('[llm-validation] Validation failed:', message)
    return { success: false, error: parseValidationError(message) }
  } finally {
    abortController.abort()
  }
}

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
async function findFailure(options: QueryOptions): Promise<string | undefined> {
  for await (const message of query({ prompt: 'hi', options })) {
    if (message.type === 'assistant') {
      if (!message.error) return undefined
      const text = message.error_text ?? ''
      // The code is vaguer than the text: it calls a refused permission a failed sign-in.
      return explanationOf(text) ?? parseValidationError(`${message.error.replaceAll('_', ' ')} ${text}`.trim())
    }
    if (message.type === 'result') {
      const text = message.errors?.join(' ') || message.result
      return message.is_error && text ? parseValidationError(text) : NO_ANSWER
    }
  }
  return NO_ANSWER
}

const NO_ANSWER = 'No answer from the model.'

/** The first row with a word that occurs decides. */
const EXPLANATIONS: readonly { words: RegExp; text: string }[] = [
  {
    words: /econnrefused|enotfound|fetch failed/,
    text: 'Cannot connect to API server. Check the URL and ensure the server is running.',
  },
  {
    words: /401|unauthorized|authentication/,
    text: 'Authentication failed. Check your API key or OAuth token.',
  },
  { words: /403|forbidden|permission/, text: 'Access denied. Check your API key permissions.' },
  { words: /429|rate limit|quota/, text: 'Rate limited or quota exceeded. Try again later.' },
  {
    words: /402|credit|billing|insufficient/,
    text: 'Billing issue. Check your account credits or payment method.',
  },
  { words: /model not found|invalid model/, text: 'Model not found. Check the connection configuration.' },
  {
    words: /^(?!.*model).*404/s,
    text: 'Endpoint not found. Ensure the server supports the Anthropic Messages API.',
  },
  {
    words: /500|502|503|service unavailable/,
    text: 'API temporarily unavailable. Try again in a few seconds.',
  },
]

const explanationOf = (message: string): string | undefined =>
  EXPLANATIONS.find(({ words }) => words.test(message.toLowerCase()))?.text

/** What an error text means for the user; an unknown one comes back shortened. */
export const parseValidationError = (message: string): string => explanationOf(message) ?? message.slice(0, 200)
