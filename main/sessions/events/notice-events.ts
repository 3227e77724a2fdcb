/*
 * Handles the agent's reports that are neither words nor tool calls. Most branches turn an event
 * into something the pages receive through the publisher, and those that must outlast the moment
 * go into the transcript first, which supplies their timestamp. Errors pass filters before that:
 * an echo of a stop or a failure that isFailureUnseen reports ends the handler early, and an auth
 * error may become a retry instead. Text that was still streaming is stored ahead of the error, so
 * the order in the handlers matters.
 */
import { NOTICES } from '../../../common/sessions/notices'
import type { AgentEvent } from '../../agent/events/agent-event'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { EventHandlers } from './event-handlers'
import { keepStreamedText } from './text-events'
import { isFailureUnseen } from './withheld-answer'

/**
 * A new type of agent event lands in this union by itself unless it is added to the list here.
 */
type NoticeEvent = Exclude<
  AgentEvent['type'],
  | 'text_delta'
  | 'text_complete'
  | 'thinking_delta'
  | 'thinking_complete'
  | 'tool_start'
  | 'tool_result'
  | 'complete'
  | 'usage_update'
>

/** What the agent reports besides its words and its tool calls. */
export const noticeEvents: EventHandlers<NoticeEvent> = {
  status({ publisher }, session, { message }) {
    // Any text other than the compacting notice goes out with statusType undefined. The status is
    // only sent, never stored.
    const statusType = message === NOTICES.compacting ? 'compacting' : undefined
    publisher.send(session, { type: 'status', message, statusType })
  },

  info({ clock, transcript, edits, publisher }, session, { message }) {
    if (message !== NOTICES.compacted) {
      // The answer to a command stays, as every answer does.
      const isAnswer = message === NOTICES.nothingToCompact
      // Only the answer to a command gets a transcript entry. Other infos are just sent, so they
      // need a timestamp from the clock.
      const { timestamp } = isAnswer
        ? transcript.append(session, { role: 'info', content: message })
        : { timestamp: clock.monotonic() }
      return publisher.send(session, { type: 'info', message, timestamp })
    }
    const statusType = 'compaction_complete'
    const { timestamp } = transcript.append(session, { role: 'info', content: message, statusType })
    // This isn't awaited: the pages hear of the compaction whether or not the plan is marked yet,
    // and a rejection ends in the log.
    edits.markCompactionComplete(session.id).then(
      () => sessionLog.info(`Session ${session.id}: compaction complete, marked pending plan ready`),
      error => sessionLog.error(`Session ${session.id}: failed to mark the pending plan ready:`, error),
    )
    if (session.tokenUsage) {
      const { inputTokens, contextWindow } = session.tokenUsage
      publisher.send(session, { type: 'usage_update', tokenUsage: { inputTokens, contextWindow } })
    }
    publisher.send(session, { type: 'info', message, statusType, timestamp })
  },

  error(services, session, { message }) {
    const { transcript, publisher } = services
    if (isEchoOfStop(session, message) || isFailureUnseen(session)) return
    // It has to run before the append below, so that the partial answer stands above the error in
    // the transcript.
    keepStreamedText(services, session)
    const { timestamp } = transcript.append(session, { role: 'error', content: message })
    publisher.send(session, { type: 'error', error: message, timestamp })
  },

  typed_error(services, session, { error }) {
    const { transcript, retries, publisher } = services
    const { code, title, message, actions, canRetry, details, originalError } = error
    sessionLog.info('typed_error:', { code, title, canRetry })
    if (isEchoOfStop(session, title)) return
    const isAuthError = ['invalid_api_key', 'expired_oauth_token', 'invalid_credentials'].includes(code)
    // The retry comes before anything is stored or sent, so an auth error that a retry takes over
    // leaves no message. Other codes never call attemptAuthRetry.
    if (isAuthError && retries.attemptAuthRetry(session, code)) return
    if (isFailureUnseen(session)) return
    keepStreamedText(services, session)
    const { timestamp } = transcript.append(session, {
      role: 'error',
      content: message,
      errorCode: code,
      errorTitle: title,
      errorDetails: details,
      errorOriginal: originalError,
      errorCanRetry: canRetry,
    })
    const shown = { code, title, message, actions, canRetry, details, originalError }
    publisher.send(session, { type: 'typed_error', error: shown, timestamp })
  },

  source_activated({ retries, publisher }, session, { sourceSlug, originalMessage }) {
    sessionLog.info(`Source "${sourceSlug}" activated, sending the message again`)
    publisher.send(session, { type: 'source_activated', sourceSlug, originalMessage })
    retries.retryAfterActivation(session)
  },

  steer_undelivered({ turnState }, session) {
    sessionLog.info(`Steer message undelivered, re-queuing for session ${session.id}`)
    turnState.requeueSteered(session)
  },

  task_backgrounded: ({ publisher }, session, event) => publisher.send(session, event),
  task_progress: ({ publisher }, session, event) => publisher.send(session, event),

  task_completed({ background, publisher }, session, event) {
    // The note gets empty strings for an absent file or summary, while the pages get the event as
    // it came.
    const { taskId, status, outputFile = '', summary = '' } = event
    background.noteTaskOutput(session, taskId, { status, outputFile, summary })
    sessionLog.info(`Background task ${taskId} completed (status=${status})`)
    publisher.send(session, event)
  },

  shell_backgrounded: ({ publisher }, session, event) => publisher.send(session, event),
  /** The agent ended it itself, and its tool call says so. */
  shell_killed() {},
}

/** A turn that was stopped or handed over still reports that it was cut off. */
function isEchoOfStop({ isProcessing, stopRequested = false }: ManagedSession, text: string): boolean {
  // With isProcessing true and stopRequested absent the error is handled. With isProcessing false,
  // or a stop requested, it is only logged.
  const isEcho = !isProcessing || stopRequested
  if (isEcho) sessionLog.info('Skipping error event after handoff/stop:', text)
  return isEcho
}
