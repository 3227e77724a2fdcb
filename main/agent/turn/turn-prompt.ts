/*
 * Makes the start of a query out of the user's message, and tells a trace about it.
 * `composePrompt` picks one of three forms, a command, a message with pictures or plain text, and
 * prepares the traced version in the same step, while the file inputs are at hand. `tracePrompt`
 * later combines that version with the query's options and passes both to the callback, if there
 * is one.
 */
import { errorText } from '../../../common/error-text'
import type { NativeFileInput } from '../../../common/knowledge/file-resources'
import type { McpServerConfig, QueryOptions, SdkUserMessage } from '../../../platform/agent-sdk/types'
import type { ChatOptions, ProviderPromptTrace } from '../backend/backend-types'
import { readUserCommand } from '../prompt/user-command'
import {
  buildClaudeNativeFileUserMessage,
  redactNativeFileTextForTrace,
  summarizeClaudeNativeFileUserMessage,
} from './native-file-message'
import { buildTextPrompt } from './text-prompt'
import type { TurnHost } from './turn-host'

/** What a query is started with, and how a trace tells it. */
export interface TurnPrompt {
  kind: ProviderPromptTrace['userPromptKind']
  prompt: string | AsyncIterable<SdkUserMessage>
  /**
   * Kept apart from `prompt` because file contents are summarised or redacted here, and because a
   * prompt that is a generator can be read only once: a trace that read it would leave nothing for
   * the query.
   */
  traced: unknown
}

const BRANCH_HINT = `<branch_context>
This is a branched conversation. All prior messages in this conversation are part of your shared context with the user. When the user refers to "this conversation" or asks what you discussed, include the full conversation history — not just messages after the branch point.
</branch_context>`

export function composePrompt(host: TurnHost, message: string, options: ChatOptions): TurnPrompt {
  const { nativeFileInputs = [], fileResourceOperation } = options
  const command = readUserCommand(message)
  // A command goes out alone, without branch hint or file inputs. It returns before
  // `buildTextPrompt` runs, so whatever that tells only once is still there for the next message.
  if (command) return { kind: 'slash_command', prompt: command, traced: command }
  const said = host.branchOrigin ? `${BRANCH_HINT}\n\n${message}` : message
  const text = buildTextPrompt(host, said, fileResourceOperation)
  // A string can't carry a picture. One image among the inputs is enough to choose the message
  // form, and its builder then receives all inputs, texts included.
  if (nativeFileInputs.some(input => input.kind === 'image')) {
    const traced = summarizeClaudeNativeFileUserMessage(text, nativeFileInputs)
    return { kind: 'sdk_user_message', prompt: oneMessage(text, nativeFileInputs), traced }
  }
  return { kind: 'text', prompt: text, traced: redactNativeFileTextForTrace(text, nativeFileInputs) }
}

/**
 * Ends after a single message. Another attempt needs a new prompt, since a finished generator
 * yields nothing more.
 */
async function* oneMessage(text: string, inputs: readonly NativeFileInput[]): AsyncGenerator<SdkUserMessage> {
  yield buildClaudeNativeFileUserMessage(text, inputs)
}

/** A trace that can't be written must not cost the turn. */
export function tracePrompt(
  host: TurnHost,
  { onProviderPrompt, isRetry = false }: ChatOptions,
  options: QueryOptions,
  { kind, traced }: TurnPrompt,
): void {
  if (!onProviderPrompt) return
  const { systemPromptPreset, systemPromptAppend = '' } = host.config
  const { systemPrompt, model, cwd, permissionMode, resume, forkSession, resumeSessionAt } = options
  // Only the names of the servers enter the trace, not their configurations. Without servers the
  // list is empty.
  const servers: Record<string, McpServerConfig> = options.mcpServers ?? {}
  try {
    onProviderPrompt({
      provider: 'anthropic',
      transport: 'claude_agent_sdk',
      userPromptKind: kind,
      systemPromptTransport: typeof systemPrompt === 'string' ? 'direct_system_prompt' : 'claude_code_preset_append',
      systemPrompt,
      userPrompt: traced,
      options: {
        model,
        cwd,
        permissionMode,
        resume,
        forkSession,
        resumeSessionAt,
        mcpServers: Object.keys(servers),
        disallowedTools: options.disallowedTools ?? [],
      },
      metadata: {
        sessionId: host.modeSessionId,
        isRetry,
        systemPromptPreset,
        systemPromptAppendChars: systemPromptAppend.length,
      },
    })
  } catch (error) {
    const reason = errorText(error)
    host.debug(`[debug-tracer] Provider prompt trace callback failed: ${reason}`)
  }
}
