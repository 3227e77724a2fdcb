/*
 * Translates one session event at a time into an update of the page's conversation record. A
 * switch picks the change for the event's type, small readers build the messages, and the session
 * id and type are added at the end. No state is kept between events; what ties them together is
 * the message id. Pieces of one text share an id made from the turn, a tool's start and result
 * share the tool use id, and status lines share one id per session, so a later event can land on
 * the message of an earlier one.
 */
import type { SessionEvent, SessionEventOf } from '../../../common/sessions/session-events'
import type { PermissionRequest } from '../../../common/sessions/session-requests'
import { copyTokenUsage, makeMessage, mapDrellisMessage, resolveVisibleToolName, toIso } from './map-session'
import { resolveCompleteStreamState, resolveDeltaStreamState } from './stream-text'
import type { AITaskMessage, AITaskUpdateEvent, TaskPermissionRequest } from './task-records'

/**
 * Holds just what an event changes; mapDrellisEvent adds the three omitted fields.
 */
type Change = Omit<AITaskUpdateEvent, 'taskId' | 'sessionId' | 'type'>

/** What an event means for the conversation's record; nothing when the record doesn't care. */
export function mapDrellisEvent(event: SessionEvent): AITaskUpdateEvent | undefined {
  // An empty change is still truthy and gives an update with ids and type alone, as for
  // session_created. Undefined gives no update.
  const change = readChange(event)
  return change && { taskId: event.sessionId, sessionId: event.sessionId, type: event.type, ...change }
}

/**
 * In the changes built here a missing key says nothing about a field, while null says that it is
 * over. That is why optional parts are spread in under a condition and not written as undefined.
 */
function readChange(event: SessionEvent): Change | undefined {
  switch (event.type) {
    case 'user_message':
      return readUserMessage(event)
    case 'text_delta':
      return { message: readTextDelta(event) }
    case 'text_complete':
      return { message: readCompleteText(event) }
    case 'thinking_delta':
      return { message: makeMessage(streamId('thought', event), 'thought', event.delta ?? '', pendingThought(event)) }
    case 'thinking_complete':
      // A stored id is used if there is one, else the id of the streamed pieces. isPending must
      // stand after the spread, which sets it to true.
      return {
        message: makeMessage(event.messageId || streamId('thought', event), 'thought', event.text ?? '', {
          ...pendingThought(event),
          isPending: false,
          redactedThinking: event.redacted,
        }),
      }
    case 'tool_start':
      return { message: readToolStart(event) }
    case 'tool_result':
      return { message: readToolResult(event) }
    case 'tool_receipt': {
      const { taskId, toolUseId, status, appCode, appName, summary } = event
      return { toolReceipt: { taskId, toolUseId, status, appCode, appName, summary } }
    }
    case 'plan_submitted':
      return { message: mapDrellisMessage(event.message) }
    case 'permission_request':
      return { permissionRequest: toTaskPermissionRequest(event.sessionId, event.request) }
    case 'security_audit':
      return { securityAuditEvent: event.event }
    case 'permission_mode_changed':
      return { permissionMode: event.permissionMode }
    case 'user_input_request':
      return { userInputRequest: event.request }
    case 'user_input_resolved':
      // The null takes the question away, and the second field tells which one was settled and
      // whether it was cancelled.
      return {
        userInputRequest: null,
        userInputResolved: { requestId: event.requestId, cancelled: event.cancelled },
      }
    case 'auth_request':
      // The main process itself leads through every other kind of sign-in.
      return event.request.type === 'credential' ? { authRequest: event.request } : undefined
    case 'auth_completed':
      return { authRequest: null, authResolved: { requestId: event.requestId } }
    case 'complete':
      // A finished turn can't wait for an answer any more, so both kinds of question are cleared.
      // Usage is added if the event has it, so that an event without it doesn't speak of usage at
      // all.
      return {
        status: 'completed',
        permissionRequest: null,
        userInputRequest: null,
        ...(event.tokenUsage && { tokenUsage: copyTokenUsage(event.tokenUsage) }),
      }
    case 'interrupted':
      // An event with queuedMessages ["Next"] but no message gives "completed"; one with a message
      // gives "interrupted" and shows that message.
      return {
        // Without a notice the answer was complete, and only what waited behind it is gone.
        ...(event.message
          ? { status: 'interrupted', message: mapDrellisMessage(event.message) }
          : { status: 'completed' }),
        ...(event.withdrawnIds && { withdrawnIds: event.withdrawnIds }),
        permissionRequest: null,
        userInputRequest: null,
      }
    case 'error':
      return { status: 'failed', error: event.error, userInputRequest: null }
    case 'typed_error':
      return { status: 'failed', error: event.error.message, userInputRequest: null }
    case 'status':
      // Stays "loading" until an info event with a statusType arrives under the same id and puts
      // "success" or "error" in its place.
      return {
        message: makeMessage(statusId(event), 'system', event.message, { status: 'loading' }),
      }
    case 'info':
      return { message: readNotice(event) }
    case 'task_completed':
      return { message: readTaskEnd(event) }
    case 'title_generated':
      return { title: event.title }
    case 'session_created':
      // Not the same as undefined: the update still goes out, with nothing but its ids and type.
      return {}
    default:
      return undefined
  }
}

type Streamed = SessionEventOf<'text_delta' | 'text_complete' | 'thinking_delta' | 'thinking_complete'>

/** The same for all pieces of a text, so that the view keeps its place while it grows. */
const streamId = (kind: 'assistant' | 'reasoning' | 'thought', { turnId, sessionId }: Streamed) =>
  `${kind}-${turnId || sessionId}`

/** There is one for each conversation: the next replaces it. */
const statusId = ({ sessionId }: SessionEvent) => `status-${sessionId}`

/**
 * The page may already show this message under an id of its own. The mapped entry therefore takes
 * that id over the stored one, or the message would stand there twice. A queued message leaves the
 * status alone, because its turn hasn't begun.
 */
function readUserMessage({ message, status, optimisticMessageId }: SessionEventOf<'user_message'>): Change {
  const change: Change = status === 'queued' ? {} : { status: 'running' }
  // The result of an app run, handed to the model in the user's place.
  if (message.content?.includes('<workspace_app_run_result')) return change
  return { ...change, message: { ...mapDrellisMessage(message), id: optimisticMessageId || message.id } }
}

/**
 * The lane decides, and the mark counts where there is no lane. With lane "response" and
 * isIntermediate true the first value is "response", so the text is an answer under "assistant-…".
 * With the mark alone it becomes "narration" and goes under "reasoning-…".
 */
function readTextDelta(event: SessionEventOf<'text_delta'>): AITaskMessage {
  const isNarration = (event.lane ?? (event.isIntermediate ? 'narration' : undefined)) === 'narration'
  const type = isNarration ? 'reasoning' : 'assistant'
  return makeMessage(streamId(type, event), type, event.delta ?? '', {
    turnId: event.turnId,
    parentToolUseId: event.parentToolUseId,
    isIntermediate: isNarration,
    reasoningLoading: isNarration,
    startsOver: event.startsOver,
    isPending: true,
    streamState: resolveDeltaStreamState(isNarration),
    status: 'loading',
  })
}

/**
 * Must choose between answer and narration by the same rule as the deltas, since the type is part
 * of the fallback id: a different choice would miss the streamed message. The false values are
 * given on purpose; makeMessage keeps false and drops undefined, so they can switch off what the
 * deltas had set to true.
 */
function readCompleteText(event: SessionEventOf<'text_complete'>): AITaskMessage {
  const isNarration = (event.lane ?? (event.isIntermediate ? 'narration' : 'response')) === 'narration'
  const type = isNarration ? 'reasoning' : 'assistant'
  return makeMessage(event.messageId || streamId(type, event), type, event.text ?? '', {
    turnId: event.turnId,
    parentToolUseId: event.parentToolUseId,
    isIntermediate: isNarration,
    isPending: false,
    streamState: resolveCompleteStreamState(isNarration),
    reasoningLoading: false,
    timestamp: toIso(event.timestamp),
  })
}

/**
 * Shared by the pieces and the end of a thought; the end overrides isPending.
 */
const pendingThought = ({ turnId, parentToolUseId }: Streamed) => ({
  turnId,
  parentToolUseId,
  isIntermediate: true,
  isPending: true,
})

/**
 * The content is the input as indented JSON, "{}" when there is none, until the result brings its
 * own text under the same id. Both names are kept: the visible one for display, the canonical one
 * as the event gave it.
 */
const readToolStart = (event: SessionEventOf<'tool_start'>) =>
  makeMessage(event.toolUseId, 'tool', JSON.stringify(event.toolInput ?? {}, null, 2), {
    toolName: resolveVisibleToolName(event.toolName, event.toolDisplayName),
    canonicalToolName: event.toolName,
    toolUseId: event.toolUseId,
    toolInput: event.toolInput,
    toolIntent: event.toolIntent,
    toolDisplayMeta: event.toolDisplayMeta,
    turnId: event.turnId,
    parentToolUseId: event.parentToolUseId,
    status: 'loading',
  })

/**
 * Carries no toolInput, toolIntent or toolDisplayMeta, so a message laid over that of the start
 * leaves those fields as they were.
 */
const readToolResult = (event: SessionEventOf<'tool_result'>) =>
  makeMessage(event.toolUseId, 'tool', event.result ?? '', {
    toolName: resolveVisibleToolName(event.toolName),
    canonicalToolName: event.toolName,
    toolUseId: event.toolUseId,
    turnId: event.turnId,
    parentToolUseId: event.parentToolUseId,
    status: event.isError ? 'error' : 'success',
  })

function readNotice(event: SessionEventOf<'info'>): AITaskMessage {
  // The end of a work takes the place of the line that announced it.
  const id = event.statusType ? statusId(event) : `info-${event.sessionId}-${event.timestamp ?? ''}`
  // Every level but "error" counts as success, also a missing one.
  const status = event.level === 'error' ? 'error' : 'success'
  return makeMessage(id, 'system', event.message, { status })
}

/**
 * Without a summary the text names the task: b1 with status "stopped" reads "后台任务 b1 已停止". Stopped
 * work isn't marked as an error; only "failed" is. The task id in the message id keeps the ends of
 * different tasks apart.
 */
function readTaskEnd({ taskId, status, summary }: SessionEventOf<'task_completed'>): AITaskMessage {
  const end = status === 'failed' ? '失败' : status === 'stopped' ? '停止' : '完成'
  const text = summary ? `后台任务已完成：${summary}` : `后台任务 ${taskId} 已${end}`
  return makeMessage(`task-completed-${taskId}`, 'system', text, { status: status === 'failed' ? 'error' : 'success' })
}

/**
 * Renames the request for the page: the command goes into filePath and the description into
 * question, so "rm a" and "Delete a" land there. The request's own type becomes promptType, while
 * type is the constant "tool". createdAt is the time of this mapping, not one taken from the
 * request.
 */
export const toTaskPermissionRequest = (sessionId: string, request: PermissionRequest): TaskPermissionRequest => ({
  id: request.requestId,
  requestId: request.requestId,
  taskId: sessionId,
  type: 'tool',
  toolName: request.toolName,
  promptType: request.type,
  question: request.description,
  filePath: request.command,
  reason: request.reason,
  impact: request.impact,
  rememberForMinutes: request.rememberForMinutes,
  createdAt: toIso(),
})
