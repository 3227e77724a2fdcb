/*
 * Translates the agent program's messages, one at a time and in order, into the events of a turn.
 * Text and reasoning are held back until a stop reason, a complete block or the result settles
 * what becomes of them; `flushPending` releases what remains when the messages end early.
 * `startTurn` has to precede the messages of a turn, as it replaces the state that the handlers
 * share. The tool list and the context window size live outside that state and carry over to later
 * turns. Tool calls are left to the helpers in `tool-calls`, which work on the turn's record of
 * calls.
 */
import { modelIsBusy, NOTICES } from '../../../common/sessions/notices'
import { explainFailure } from '../../../common/sessions/typed-error'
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
import { extractToolResults, extractToolStarts, type ToolIndex, TurnToolCalls } from './tool-calls'

/**
 * Output tokens are missing here because they are taken from the result when the turn ends.
 */
type InputUsage = Pick<AgentUsage, 'inputTokens' | 'cacheReadTokens' | 'cacheCreationTokens'>

/** What lives exactly as long as one turn. */
class TurnState {
  readonly toolCalls = new TurnToolCalls()
  /** The whole text of the latest response. Whether it is the answer shows only its stop reason. */
  pendingText = ''
  /**
   * Streamed pieces gathered in case no complete block follows; a block empties it.
   */
  pendingThinking = ''
  /** The response began again after a broken connection, and has no new text yet. */
  startsOver = false
  /** The same for its reasoning. */
  thinksAnew = false
  /**
   * Set once an answer was given out, so that the result's copy of it is not shown again.
   * Narration leaves it false.
   */
  hasFinalText = false
  /**
   * Counts of the latest main response, replaced each time and not added up.
   */
  usage: InputUsage | undefined
}

/** Turns the messages of the agent program into the events of a turn. */
export class ClaudeEventAdapter extends BaseEventAdapter implements TurnEventAdapter {
  /** The tools on offer, as the agent program named them at its last start. */
  sdkTools: readonly string[] = []
  #turn = new TurnState()
  /**
   * Learned from a result and kept across turns, so that later usage updates can name it from the
   * start.
   */
  #contextWindow: number | undefined

  constructor(private readonly onDebug?: (text: string) => void) {
    super('claude-adapter')
  }

  protected override onTurnStart(): void {
    this.#turn = new TurnState()
  }

  /**
   * Belongs to the current turn. The next `startTurn` puts a new record in its place, so an index
   * kept from before no longer grows.
   */
  getToolIndex(): ToolIndex {
    return this.#turn.toolCalls.index
  }

  adapt(message: SdkMessage): AgentEvent[] {
    // Streamed events are left out here because there is one for every small piece of text; their
    // handler notes just the start and the stop of a message.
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
      default:
        // By the types nothing can arrive here, hence the cast, but a newer agent program may send
        // other messages. They are noted and give no events.
        this.#debug(`Unhandled SDK message type: ${(message as { type: string }).type}`)
        return []
    }
  }

  /** What is still held back when the messages have ended. */
  flushPending(): AgentEvent | null {
    // Gives one event per call, text before reasoning. If both are held, the reasoning stays for a
    // second call; blank text is skipped in favour of the reasoning.
    const { pendingText } = this.#turn
    this.#turn.pendingText = ''
    return this.#finalText(pendingText) ?? this.#takePendingThinking()
  }

  #adaptAssistantMessage(message: SdkAssistantMessage): AgentEvent[] {
    // A replayed message repeats what was said before, so it must not touch the usage or the held
    // text again.
    if (message.isReplay) return []

    const parentToolUseId = message.parent_tool_use_id ?? undefined
    const { content, usage } = message.message
    const events: AgentEvent[] = []
    // Subagents fill a context of their own, so their usage would distort the main conversation's
    // figure.
    if (usage && !parentToolUseId) {
      this.#turn.usage = inputUsageOf(usage)
      const { inputTokens } = this.#turn.usage
      events.push({ type: 'usage_update', usage: { inputTokens, contextWindow: this.#contextWindow } })
    }
    for (const block of content) {
      if (block.type !== 'thinking' && block.type !== 'redacted_thinking') continue
      const thinking = block.type === 'thinking' ? { text: block.thinking } : { text: '', redacted: true as const }
      events.push({ type: 'thinking_complete', ...thinking, turnId: this.currentTurnId, parentToolUseId })
      // The block holds the whole reasoning, so the pieces gathered for it would only repeat it at
      // the end of the turn.
      this.#turn.pendingThinking = ''
    }
    events.push(...this.#toolStarts(content, parentToolUseId))
    // Has to follow the starts above: calls made in one response stand side by side, and only
    // those of later responses can belong to a subagent started here.
    this.#turn.toolCalls.endResponse()

    const text = content.map(block => (block.type === 'text' ? block.text : '')).join('')
    // Replaces the held text, as a message carries its text whole. A message without text leaves
    // the held one in place.
    if (text) this.#turn.pendingText = text
    else if (this.#turn.startsOver && !parentToolUseId) events.push(this.#textDelta(''))
    return events
  }

  /** Streamed events show progress. Only the main conversation has them. */
  #adaptStreamEvent(event: ApiStreamEvent): AgentEvent[] {
    switch (event.type) {
      case 'message_start':
        this.#debug(`stream_event: ${event.type}`)
        // The same id twice in a row means that the response began again. The comparison has to
        // come before the id is stored below, or each start would look like a repeat.
        this.#turn.startsOver = event.message.id === this.currentTurnId
        this.#turn.thinksAnew = this.#turn.startsOver
        if (event.message.id) this.currentTurnId = event.message.id
        // What an attempt had said before it broke off stays until there is something better.
        return event.wasReasoning ? [this.#textDelta('')] : []
      case 'message_stop':
        this.#debug(`stream_event: ${event.type}`)
        return []
      case 'message_delta':
        // After a pause the endpoint goes on with its own tools.
        return this.#endText(event.delta.stop_reason === 'tool_use' || event.delta.stop_reason === 'pause_turn')
      case 'content_block_start':
        // At this point the input is usually still empty. The assistant message brings the full
        // one later, which gives a second start for the same call.
        return this.#toolStarts([event.content_block])
      case 'content_block_delta': {
        const { delta } = event
        // Text pieces are passed on without being gathered, since the complete text comes with the
        // assistant message.
        if (delta.type === 'text_delta') return [this.#textDelta(delta.text)]
        if (delta.type !== 'thinking_delta') return []
        // Old reasoning goes only when new reasoning arrives, not when the response starts over,
        // so a second break in between loses nothing.
        if (this.#turn.thinksAnew) this.#turn.pendingThinking = ''
        this.#turn.thinksAnew = false
        this.#turn.pendingThinking += delta.thinking
        return [{ type: 'thinking_delta', text: delta.thinking, turnId: this.currentTurnId }]
      }
      default:
        return []
    }
  }

  #textDelta(text: string): AgentEvent {
    // Read before it is reset, so that just the first delta after a new start carries the mark.
    const { startsOver } = this.#turn
    this.#turn.startsOver = false
    return { type: 'text_delta', text, turnId: this.currentTurnId, ...(startsOver && { startsOver }) }
  }

  #endText(isNarration: boolean): AgentEvent[] {
    const text = this.#turn.pendingText
    this.#turn.pendingText = ''
    if (!text) return []
    if (!isNarration) return listOf(this.#finalText(text))
    return [{ type: 'text_complete', text, isIntermediate: true, lane: 'narration', turnId: this.currentTurnId }]
  }

  #finalText(text: string): AgentEvent | null {
    // Blank text is no answer. Returning before the flag is set leaves the result free to supply
    // one.
    if (!text.trim()) return null
    this.#turn.hasFinalText = true
    return { type: 'text_complete', text, isIntermediate: false, lane: 'response', turnId: this.currentTurnId }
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
    // Null becomes undefined, the form in which the events leave a parent out.
    const parentToolUseId = message.parent_tool_use_id ?? undefined
    // A call whose start was missed shows itself here at the latest.
    const starts = this.#turn.toolCalls.startedIds.has(id)
      ? []
      : this.#toolStarts([{ type: 'tool_use', id, name, input: {} }], parentToolUseId)
    const turnId = this.currentTurnId
    // Progress inside a subagent is credited to the subagent's own call, which is the one that
    // takes long.
    return [{ type: 'task_progress', toolUseId: parentToolUseId ?? id, elapsedSeconds, turnId }, ...starts]
  }

  #adaptResult(message: SdkResultMessage): AgentEvent[] {
    // Takes the first model listed; without any entry this is undefined, and the size known from
    // before stays.
    const modelUsage = Object.values(message.model_usage ?? {})[0]
    this.#contextWindow = modelUsage?.context_window ?? this.#contextWindow
    // Input counts come from the last main response if there was one: with 115 there and 999 in
    // the result, 115 is reported.
    const complete: AgentEvent = {
      type: 'complete',
      usage: {
        ...(this.#turn.usage ?? inputUsageOf(message.usage)),
        outputTokens: message.usage.output_tokens,
        costUsd: message.cost_usd,
        contextWindow: modelUsage?.context_window,
      },
    }
    const failure: AgentEvent[] = message.failure
      ? [{ type: 'typed_error', error: explainFailure(message.failure) }]
      : []
    // The order matters: reasoning and text come before the failure that explains why there is no
    // more, and `complete` is last because nobody reads beyond it.
    return [...listOf(this.#takePendingThinking()), ...this.#lastWords(message), ...failure, complete]
  }

  /** What the result says that nobody has seen. */
  #lastWords({ is_error: isError, result = '' }: SdkResultMessage): AgentEvent[] {
    const { pendingText, hasFinalText } = this.#turn
    // Held text goes first, even on an error, so a cut answer still appears.
    if (pendingText) return this.#endText(false)
    // The result's own text serves only when no answer was shown and the turn did not fail.
    return hasFinalText || isError ? [] : listOf(this.#finalText(result))
  }

  #adaptSystemMessage(message: SdkSystemMessage): AgentEvent[] {
    switch (message.subtype) {
      case 'init':
        this.sdkTools = message.tools
        this.#debug(`SDK init: captured ${message.tools.length} tools`)
        return []
      case 'compact_boundary':
        return [{ type: 'info', message: NOTICES.compacted }]
      case 'status':
        // Every status other than compacting is shown as asking again.
        return message.status === 'compacting'
          ? [{ type: 'status', message: NOTICES.compacting }]
          : [{ type: 'info', message: NOTICES.askingAgain }]
      case 'retry_wait':
        return [{ type: 'status', message: modelIsBusy(message.wait_seconds) }]
      case 'task_notification': {
        const { task_id: taskId, output_file: outputFile, summary } = message
        // Without an id nobody could tell which task has ended, so no event is made.
        if (!taskId) {
          this.#debug('[EventAdapter] task_notification missing task_id, skipping')
          return []
        }
        // A status outside the known three counts as completed, so the task does not appear to run
        // on.
        const status = VALID_TASK_STATUSES.find(valid => valid === message.status) ?? 'completed'
        return [{ type: 'task_completed', taskId, status, outputFile, summary, turnId: this.currentTurnId }]
      }
      default:
        return []
    }
  }

  #debug(text: string): void {
    this.onDebug?.(text)
  }
}

const VALID_TASK_STATUSES = ['completed', 'failed', 'stopped'] as const

const listOf = (event: AgentEvent | null): AgentEvent[] => (event ? [event] : [])

/**
 * The program counts cached tokens apart from `input_tokens`, so all three are added, as in 10 +
 * 100 + 5 = 115. Missing cache counts are taken as 0.
 */
function inputUsageOf(usage: NonNullable<SdkAssistantMessage['message']['usage']>): InputUsage {
  const cacheReadTokens = usage.cache_read_input_tokens ?? 0
  const cacheCreationTokens = usage.cache_creation_input_tokens ?? 0
  return {
    inputTokens: usage.input_tokens + cacheReadTokens + cacheCreationTokens,
    cacheReadTokens,
    cacheCreationTokens,
  }
}
