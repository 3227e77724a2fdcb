import { explainFailure } from '../../../common/sessions/typed-error'
import { query } from '../../../platform/agent-sdk'
import type { ProgramSettings, ThinkingOptions } from '../../../platform/agent-sdk/types'
import {
  applyProviderCallTraceContextEnvironment,
  createProviderCallTraceContext,
} from '../../../platform/journal/trace-context'
import { getDefaultOptions } from '../../config/agent-program/default-options'
import { buildConversationSummaryPrompt } from '../../tools/prompts/conversation-summary'
import type { CallLlmRequest } from '../../tools/session-server/session-tool-callbacks'
import type { RecoveryMessage } from '../backend/backend-types'
import type { TurnHost } from './turn-host'

const MINI_PROMPT = 'Reply with ONLY the requested text. No explanation.'

type Asker = Pick<TurnHost, 'config' | 'modeSessionId' | 'runtimeWorkspaceId' | 'getModel'>

/** One short answer of the session's model, outside the conversation. Nothing when the answer is empty. */
export async function runMiniCompletion(
  host: Asker,
  prompt: string,
  abortController?: AbortController,
): Promise<string | null> {
  const settings = { systemPrompt: MINI_PROMPT, thinking: { type: 'disabled' as const } }
  const { text } = await askBeside(host, 'mini-completion', prompt, settings, abortController)
  return text || null
}

/** What the call_llm tool asks. With a schema the answer is JSON. */
export async function queryLlm(host: Asker, request: CallLlmRequest): Promise<{ text: string }> {
  const { prompt, systemPrompt = MINI_PROMPT, maxTokens, temperature, outputSchema } = request
  const { text, value } = await askBeside(host, 'call-llm-tool', prompt, {
    systemPrompt,
    ...(maxTokens && { maxTokens }),
    ...(temperature !== undefined && { temperature }),
    ...(outputSchema && { outputFormat: { type: 'json_schema', schema: outputSchema } }),
  })
  return { text: value === undefined ? text : JSON.stringify(value, null, 2) }
}

/** Without a list of tools the agent program offers none. A failed query fails here too. */
async function askBeside(
  host: Asker,
  operation: string,
  prompt: string,
  settings: Pick<ProgramSettings, 'systemPrompt' | 'maxTokens' | 'temperature' | 'outputFormat'> & ThinkingOptions,
  abortController?: AbortController,
): Promise<{ text: string; value?: unknown }> {
  const { DRELLIS_SESSION_DIR: _ofTheConversation, ...environment } = host.config.envOverrides ?? {}
  const trace = createProviderCallTraceContext({
    source: 'app-main',
    sessionId: host.modeSessionId,
    workspaceId: host.runtimeWorkspaceId,
    operation,
  })
  applyProviderCallTraceContextEnvironment(environment, trace)
  const options = {
    ...getDefaultOptions(environment),
    ...settings,
    model: host.getModel(),
    maxTurns: 1,
    persistSession: false,
    abortController,
  }
  let text = ''
  let value: unknown
  for await (const message of query({ prompt, options })) {
    if (message.type === 'assistant') {
      text += message.message.content.map(block => (block.type === 'text' ? block.text : '')).join('')
    } else if (message.type === 'result') {
      if (message.failure) throw new Error(explainFailure(message.failure).message)
      value = message.structured_output
    }
  }
  return { text: text.trim(), value }
}

/** Nothing for a conversation without messages. */
export async function generateConversationSummary(
  messages: readonly RecoveryMessage[],
  complete: (prompt: string) => Promise<string | null>,
): Promise<string | null> {
  const prompt = buildConversationSummaryPrompt(messages)
  return prompt ? complete(prompt) : null
}

/** What a branch has to know of its parent when the parent's conversation can't be forked. */
export async function generateBranchFallbackContext(
  host: TurnHost,
  abortController: AbortController,
): Promise<string | null> {
  try {
    const messages = host.config.getBranchFallbackMessages?.() ?? []
    return await generateConversationSummary(messages, prompt => runMiniCompletion(host, prompt, abortController))
  } catch (error) {
    host.debug(`[ClaudeAgent] Branch fallback mini summary failed: ${error}`)
    return null
  }
}
