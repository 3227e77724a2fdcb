/*
 * Reads the messages of one attempt, lets the host's adapter turn them into events, and passes
 * these on until the turn ends or the stream runs out. The result steers the caller: after true
 * the closing events are already out, while after false runAttempt has to decide from the record
 * what comes next. That record is filled here while the stream runs. On the way, the session takes
 * over the conversation id, and a tool call that failed for want of its source may activate it.
 */
import { NOTICES } from '../../../common/sessions/notices'
import type { Query, SdkMessage } from '../../../platform/agent-sdk/types'
import { log } from '../../logging/product-log'
import { AbortReason, type SourceActivation } from '../backend/backend-types'
import type { AgentEvent, AgentEventOf } from '../events/agent-event'
import type { RunningTurn } from './running-turn'
import { detectInactiveSourceToolError, explainInactiveSource } from './source-activation'
import type { ToolCallGate } from './tool-call-gate'
import { finishToolResult } from './tool-results'
import { endTurn } from './turn-end'
import type { TurnHost } from './turn-host'
import { type AttemptRecord, withholdFailure } from './turn-recovery'

/** A started attempt. */
export interface RunningAttempt {
  message: string
  query: Query
  gate: ToolCallGate
  record: AttemptRecord
}

/** Passes on what the agent program tells. True: the turn has ended, and nothing may follow. */
export async function* relayEvents(
  host: TurnHost,
  turn: RunningTurn,
  attempt: RunningAttempt,
): AsyncGenerator<AgentEvent, boolean, undefined> {
  const { query, gate, record } = attempt
  for await (const message of query) {
    // Once true it stays true, whatever follows. A stopped turn reads it to decide whether the
    // conversation is worth keeping.
    record.receivedAssistantContent ||= isAssistantContent(message)
    // Done before any event is yielded, so a consumer that stops at the first event still leaves
    // the host with the right id.
    adoptConversation(host, message.session_id)
    if (message.type === 'system' && message.subtype === 'prompt_stored') turn.noteStored(message.prompt_ids)
    for (const event of host.eventAdapter.adapt(message)) {
      switch (event.type) {
        case 'complete':
          // After a withheld failure this event is swallowed. The break leaves only the switch, so
          // the stream is read to its end and false is returned, which leads to the recovery.
          if (!record.withheld) {
            yield* endTurn(host, turn, event)
            return true
          }
          break
        case 'typed_error':
          if (!withholdFailure(record, event.error)) yield event
          break
        case 'tool_result': {
          // A call refused by the gate failed for the gate's reason, so no source is activated for
          // it.
          const activation = gate.hasRefused(event.toolUseId) ? undefined : await activateSource(host, event)
          if (activation?.isActive) {
            // The rest of the answer is given up. The stop comes first, then the closing event
            // with the source and the attempt's message.
            turn.stop(AbortReason.SourceActivated)
            const { sourceSlug } = activation
            yield* endTurn(host, turn, { type: 'source_activated', sourceSlug, originalMessage: attempt.message })
            return true
          }
          // The explanation of a failed activation takes the place of the tool's own result.
          yield activation?.failure ?? (await finishToolResult(host, event))
          break
        }
        default:
          if (event.type === 'info' && event.message === NOTICES.compacted) host.resetPrerequisiteState()
          yield event
      }
    }
  }
  return false
}

/**
 * An assistant message without content doesn't count, but in the stream message_start does, before
 * any text has come.
 */
const isAssistantContent = (message: SdkMessage): boolean =>
  message.type === 'assistant'
    ? message.message.content.length > 0
    : message.type === 'stream_event' && ['content_block_delta', 'message_start'].includes(message.event.type)

function adoptConversation(host: TurnHost, sdkSessionId: string): void {
  // Messages repeat the id, so an empty or known one changes nothing and the callback fires only
  // on a change. A new id also ends a pending fork, and later attempts resume the session's own
  // conversation.
  if (!sdkSessionId || sdkSessionId === host.sessionId) return
  host.sessionId = sdkSessionId
  host.branchOrigin = null
  host.config.onSdkSessionIdUpdate?.(sdkSessionId)
}

/** For a call that failed because the session doesn't use the tool's source. */
async function activateSource(
  host: TurnHost,
  event: AgentEventOf<'tool_result'>,
): Promise<{ sourceSlug: string; isActive: boolean; failure?: AgentEvent } | undefined> {
  const sourceSlug = detectInactiveSourceToolError(host, event)
  if (!sourceSlug || !host.onSourceActivationRequest) return undefined
  let activation: SourceActivation
  try {
    activation = await host.onSourceActivationRequest(sourceSlug)
  } catch (error) {
    log.warn(`[claude-agent] Activating the source ${sourceSlug} failed:`, error)
    // Undefined lets the tool's original error go through as an ordinary result.
    return undefined
  }
  if (activation === 'activated') return { sourceSlug, isActive: true }
  const result =
    activation !== 'refused'
      ? explainInactiveSource(sourceSlug, activation)
      : `Source "${sourceSlug}" could not be activated. It may require authentication. Please check the source status in the sources panel.`
  // The failed call's structured content is dropped, since it would contradict the new text.
  const { structuredContent: _ofTheFailedCall, ...call } = event
  return { sourceSlug, isActive: false, failure: { ...call, result, isError: true } }
}
