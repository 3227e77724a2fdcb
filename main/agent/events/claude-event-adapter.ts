import { parseSDKErrorText } from '../../../platform/agent-sdk/errors/parse-error'
import type { ApiStreamEvent, ResponseBlock } from '../../../platform/agent-sdk/messages-api'
import type {
  SdkAssistantMessage,
  SdkMessage,
  SdkResultMessage,
  SdkSystemMessage,
  SdkToolProgressMessage,
  SdkToolResultsMessage,
} from '../../../platform/agent-sdk/types'
import type { TurnEventAdapter } from '../backend/backend-types'
import type { AgentEvent, AgentEventOf, AgentUsage } from './agent-event'
import { BaseEventAdapter } from './base-event-adapter'
import { logSdkMessage, nameOfSdkMessage } from './sdk-message-log'
import { extractThinkContent, isStandaloneThinkingControlToken, normalizeTerminalAssistantText } from './terminal-text'
import { extractToolResults, extractToolStarts, type ToolIndex, TurnToolCalls } from './tool-calls'

export interface ClaudeEventAdapterCallbacks {
  onDebug?: (text: string) => void
  /** Explains the error code of an assistant message. */
  mapSDKError: (code: string) => Promise<AgentEvent>
}

type InputUsage = Pick<AgentUsage, 'inputTokens' | 'cacheReadTokens' | 'cacheCreationTokens'>

/** What lives exactly as long as one turn. */
class TurnState {
  readonly toolCalls = new TurnToolCalls()
  /** The whole text of the latest response. Whether it is the answer shows only its stop reason. */
  pendingText = ''
  pendingThinking = ''
  /** The response began again after a broken connection, and has no new text yet. */
  startsOver = false
  hasFinalText = false
  hasTypedError = false
  /** The last final text held nothing but reasoning. */
  isDegenerate = false
  usage: InputUsage | undefined
}

/** Turns the messages of the agent program into the events of a turn. */
export class ClaudeEventAdapter extends BaseEventAdapter implements TurnEventAdapter {
  /** The tools on offer, as the agent program named them at its last start. */
  sdkTools: readonly string[] = []
  #turn = new TurnState()
  #contextWindow: number | undefined

  constructor(private readonly callbacks: ClaudeEventAdapterCallbacks) {
    super('claude-adapter')
  }

  protected override onTurnStart(): void {
    this.#turn = new TurnState()
  }

  get hasDegenerateFinalResponse(): boolean {
    return this.#turn.isDegenerate
  }

  getToolIndex(): ToolIndex {
    return this.#turn.toolCalls.index
  }

  async adapt(message: SdkMessage): Promise<AgentEvent[]> {
    if (message.type !== 'stream_event') this.#debug(`SDK message: ${nameOfSdkMessage(message)}`)
    logSdkMessage(message)
    switch (message.type) {
      case 'stream_event':
        return this.#adaptStreamEvent(message.event)
      case 'assistant':
        return this.#adaptAssistantMessage(message)
      case 'user':
        return this.#adaptToolResults(message)
      case 'tool_progress':
        return this.#adaptToolProgress(message)
      case 'result':
        return this.#adaptResult(message)
      case 'system':
        return this.#adaptSystemMessage(message)
      case 'auth_status': {
        const { error } = message
        return error ? [{ type: 'error', message: `Auth error: ${error}. Try running /auth to re-authenticate.` }] : []
      }
      default:
        this.#debug(`Unhandled SDK message type: ${(message as { type: string }).type}`)
        return []
    }
  }

  /** What is still held back when the messages have ended. */
  flushPending(): AgentEvent | null {
    const { pendingText } = this.#turn
    this.#turn.pendingText = ''
    return pendingText ? this.#finalText(pendingText) : this.#takePendingThinking()
  }

  async #adaptAssistantMessage(message: SdkAssistantMessage): Promise<AgentEvent[]> {
    if (message.error) {
      this.#turn.hasTypedError = true
      return [await this.callbacks.mapSDKError(message.error)]
    }
    if (message.isReplay) return []

    const parentToolUseId = message.parent_tool_use_id ?? undefined
    const { content, usage } = message.message
    const events: AgentEvent[] = []
    if (usage && !parentToolUseId) {
      this.#turn.usage = inputUsageOf(usage)
      const { inputTokens } = this.#turn.usage
      events.push({ type: 'usage_update', usage: { inputTokens, contextWindow: this.#contextWindow } })
    }
    for (const block of content) {
      if (block.type !== 'thinking' && block.type !== 'redacted_thinking') continue
      const thinking = block.type === 'thinking' ? { text: block.thinking } : { text: '', redacted: true as const }
      events.push({ type: 'thinking_complete', ...thinking, turnId: this.currentTurnId, parentToolUseId })
      this.#turn.pendingThinking = ''
    }
    events.push(...this.#toolStarts(content, parentToolUseId))
    this.#turn.toolCalls.endResponse()

    const text = content.map(block => (block.type === 'text' ? block.text : '')).join('')
    if (text) this.#turn.pendingText = text
    return events
  }

  /** Streamed events show progress. Only the main conversation has them. */
  #adaptStreamEvent(event: ApiStreamEvent): AgentEvent[] {
    switch (event.type) {
      case 'message_start':
        this.#debug(`stream_event: ${event.type}`)
        this.#turn.startsOver = event.message.id === this.currentTurnId
        if (event.message.id) this.currentTurnId = event.message.id
        return []
      case 'message_stop':
        this.#debug(`stream_event: ${event.type}`)
        return []
      case 'message_delta':
        // After a pause the endpoint goes on with its own tools.
        return this.#endText(event.delta.stop_reason === 'tool_use' || event.delta.stop_reason === 'pause_turn')
      case 'content_block_start':
        return this.#toolStarts([event.content_block])
      case 'content_block_delta': {
        const { delta } = event
        const turnId = this.currentTurnId
        if (delta.type === 'text_delta') {
          const { text } = delta
          if (isStandaloneThinkingControlToken(text)) return []
          if (!this.#turn.startsOver) return [{ type: 'text_delta', text, turnId }]
          this.#turn.startsOver = false
          return [{ type: 'text_delta', text, turnId, startsOver: true }]
        }
        if (delta.type !== 'thinking_delta') return []
        this.#turn.pendingThinking += delta.thinking
        return [{ type: 'thinking_delta', text: delta.thinking, turnId }]
      }
      default:
        return []
    }
  }

  #endText(isNarration: boolean): AgentEvent[] {
    const text = this.#turn.pendingText
    this.#turn.pendingText = ''
    if (!text) return []
    if (!isNarration) return listOf(this.#finalText(text))
    return [{ type: 'text_complete', text, isIntermediate: true, lane: 'narration', turnId: this.currentTurnId }]
  }

  /** The answer without the reasoning in it, or that reasoning when there is nothing else. */
  #finalText(text: string): AgentEvent | null {
    const turnId = this.currentTurnId
    const final = normalizeTerminalAssistantText(text)
    if (final.kind === 'empty') return null
    this.#turn.isDegenerate = final.kind === 'reasoning_only'
    if (final.kind === 'usable') {
      this.#turn.hasFinalText = true
      return { type: 'text_complete', text: final.text, isIntermediate: false, lane: 'response', turnId }
    }
    const thinking = extractThinkContent(text)
    return thinking ? { type: 'thinking_complete', text: thinking, turnId } : null
  }

  #takePendingThinking(): AgentEventOf<'thinking_complete'> | null {
    const text = this.#turn.pendingThinking
    this.#turn.pendingThinking = ''
    return text ? { type: 'thinking_complete', text, turnId: this.currentTurnId } : null
  }

  #toolStarts(blocks: readonly ResponseBlock[], parentToolUseId?: string): AgentEvent[] {
    const { currentTurnId: turnId, sessionDir } = this
    return extractToolStarts(blocks, this.#turn.toolCalls, { turnId, parentToolUseId, sessionDir })
  }

  #adaptToolResults(message: SdkToolResultsMessage): AgentEvent[] {
    if (message.isReplay) return []
    const parentToolUseId = message.parent_tool_use_id ?? undefined
    return extractToolResults(message, this.#turn.toolCalls, { turnId: this.currentTurnId, parentToolUseId })
  }

  #adaptToolProgress(message: SdkToolProgressMessage): AgentEvent[] {
    const { tool_use_id: id, tool_name: name, elapsed_seconds: elapsedSeconds } = message
    const parentToolUseId = message.parent_tool_use_id ?? undefined
    // A call whose start was missed shows itself here at the latest.
    const starts = this.#turn.toolCalls.startedIds.has(id)
      ? []
      : this.#toolStarts([{ type: 'tool_use', id, name, input: {} }], parentToolUseId)
    const turnId = this.currentTurnId
    return [{ type: 'task_progress', toolUseId: parentToolUseId ?? id, elapsedSeconds, turnId }, ...starts]
  }

  #adaptResult(message: SdkResultMessage): AgentEvent[] {
    const modelUsage = Object.values(message.model_usage ?? {})[0]
    this.#contextWindow = modelUsage?.context_window ?? this.#contextWindow
    const complete: AgentEvent = {
      type: 'complete',
      usage: {
        ...(this.#turn.usage ?? inputUsageOf(message.usage)),
        outputTokens: message.usage.output_tokens,
        costUsd: message.cost_usd,
        contextWindow: modelUsage?.context_window,
      },
    }
    const outcome = message.subtype === 'success' ? this.#adaptSuccess(message) : [describeFailure(message)]
    return [...listOf(this.#takePendingThinking()), ...outcome, complete]
  }

  /** A "successful" result can still be the report of a failed call. */
  #adaptSuccess({ is_error: isError, result = '' }: SdkResultMessage): AgentEvent[] {
    const error = isError && !this.#turn.hasTypedError ? parseSDKErrorText(result) : undefined
    if (error) this.#turn.hasTypedError = true
    const events: AgentEvent[] = error ? [{ type: 'typed_error', error }] : []

    const { pendingText, hasFinalText, isDegenerate } = this.#turn
    if (pendingText) return [...events, ...this.#endText(false)]
    const isUnseen = !hasFinalText && !isDegenerate && !isError
    return isUnseen ? [...events, ...listOf(this.#finalText(result))] : events
  }

  #adaptSystemMessage(message: SdkSystemMessage): AgentEvent[] {
    switch (message.subtype) {
      case 'init':
        this.sdkTools = message.tools
        this.#debug(`SDK init: captured ${message.tools.length} tools`)
        return []
      case 'compact_boundary':
        return [{ type: 'info', message: 'Compacted Conversation' }]
      case 'status':
        return message.status === 'compacting' ? [{ type: 'status', message: 'Compacting conversation...' }] : []
      case 'retry_wait':
        return [{ type: 'status', message: `模型服务繁忙，${message.wait_seconds} 秒后重试…` }]
      case 'task_notification': {
        const { task_id: taskId, output_file: outputFile, summary } = message
        if (!taskId) {
          this.#debug('[EventAdapter] task_notification missing task_id, skipping')
          return []
        }
        const status = VALID_TASK_STATUSES.find(valid => valid === message.status) ?? 'completed'
        return [{ type: 'task_completed', taskId, status, outputFile, summary, turnId: this.currentTurnId }]
      }
      default:
        return []
    }
  }

  #debug(text: string): void {
    this.callbacks.onDebug?.(text)
  }
}

const VALID_TASK_STATUSES = ['completed', 'failed', 'stopped'] as const

const listOf = (event: AgentEvent | null): AgentEvent[] => (event ? [event] : [])

function inputUsageOf(usage: NonNullable<SdkAssistantMessage['message']['usage']>): InputUsage {
  const cacheReadTokens = usage.cache_read_input_tokens ?? 0
  const cacheCreationTokens = usage.cache_creation_input_tokens ?? 0
  return {
    inputTokens: usage.input_tokens + cacheReadTokens + cacheCreationTokens,
    cacheReadTokens,
    cacheCreationTokens,
  }
}

function describeFailure({ errors }: SdkResultMessage): AgentEvent {
  const message = errors?.join(', ') || 'Query failed'
  return buildWindowsSkillsDirError(message) ?? { type: 'error', message }
}

/** On Windows the agent program can't start without its skills folder. Nothing for any other failure. */
export function buildWindowsSkillsDirError(text: string): AgentEventOf<'typed_error'> | undefined {
  if (!text.includes('ENOENT') || !text.includes('skills')) return undefined
  return {
    type: 'typed_error',
    error: {
      code: 'unknown_error',
      title: '运行环境初始化失败',
      message: '运行环境缺少必要目录。请重启应用；如果仍然失败，请重新安装后再试。',
      details: ['缺少必要的本地运行目录。', '重启或重新安装后，应用会重新准备运行环境。'],
      actions: [],
      canRetry: true,
      originalError: text,
    },
  }
}
