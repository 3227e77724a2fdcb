import type { AgentEvent } from '../../agent/events/agent-event'
import { sessionLog } from '../session-platform'
import type { EventHandlers } from './event-handlers'
import { keepStreamedText } from './text-events'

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
    const statusType = message.includes('Compacting') ? 'compacting' : undefined
    publisher.send(session, { type: 'status', message, statusType })
  },

  info({ clock, transcript, edits, publisher }, session, { message }) {
    if (!message.startsWith('Compacted')) {
      return publisher.send(session, { type: 'info', message, timestamp: clock.monotonic() })
    }
    const statusType = 'compaction_complete'
    const { timestamp } = transcript.append(session, { role: 'info', content: message, statusType })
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
    const { transcript, turnRunner, publisher } = services
    if (isEcho(session.isProcessing, message, 'error')) return
    if (isAuthFailure(message) && turnRunner.attemptAuthRetry(session)) return
    keepStreamedText(services, session)
    const { timestamp } = transcript.append(session, { role: 'error', content: message })
    publisher.send(session, { type: 'error', error: message, timestamp })
  },

  typed_error(services, session, { error }) {
    const { transcript, turnRunner, publisher } = services
    const { code, title, message, actions, canRetry, details, originalError } = error
    sessionLog.info('typed_error:', { code, title, canRetry })
    if (isEcho(session.isProcessing, message || title, 'typed_error')) return
    const isAuthError = code === 'invalid_api_key' || code === 'expired_oauth_token'
    if (isAuthError && turnRunner.attemptAuthRetry(session, code)) return
    keepStreamedText(services, session)
    const { timestamp } = transcript.append(session, {
      role: 'error',
      content: [title, message].filter(Boolean).join(': ') || 'An error occurred',
      errorCode: code,
      errorTitle: title,
      errorDetails: details,
      errorOriginal: originalError,
      errorCanRetry: canRetry,
    })
    const shown = { code, title, message, actions, canRetry, details, originalError }
    publisher.send(session, { type: 'typed_error', error: shown, timestamp })
  },

  source_activated({ turnRunner, publisher }, session, { sourceSlug, originalMessage }) {
    sessionLog.info(`Source "${sourceSlug}" activated, sending the message again`)
    publisher.send(session, { type: 'source_activated', sourceSlug, originalMessage })
    turnRunner.retryAfterActivation(session)
  },

  steer_undelivered({ turnState }, session) {
    sessionLog.info(`Steer message undelivered, re-queuing for session ${session.id}`)
    turnState.requeueSteered(session)
  },

  task_backgrounded: ({ publisher }, session, event) => publisher.send(session, event),
  task_progress: ({ publisher }, session, event) => publisher.send(session, event),

  task_completed({ background, publisher }, session, event) {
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
function isEcho(isProcessing: boolean, text: string, type: 'error' | 'typed_error'): boolean {
  const isAbort = text.includes('aborted') || text.includes('AbortError')
  if (!isProcessing) sessionLog.info(`Skipping ${type} event after handoff/stop:`, text)
  else if (isAbort) {
    sessionLog.info(`Skipping ${type === 'error' ? '' : 'typed '}abort error event (expected during interrupt)`)
  }
  return !isProcessing || isAbort
}

function isAuthFailure(message: string): boolean {
  const text = message.toLowerCase()
  // "unauthorized" holds "auth" too.
  if (text.includes('401') && text.includes('auth')) return true
  return text.includes('token is expired') || text.includes('please try signing in again')
}
