import type { AITask, AITaskMessage, AITaskUpdateEvent } from '../../shell/bridge/task-records'
import { isTerminalTaskStatus } from '../model/task-status'
import { appendMessage, isKnownUserMessage, upsertMessage } from './merge-message'
import { addLastWords, endInterruptedTurn, settleMessages } from './settle-messages'

/** Views follow `updatedAt`, and nobody needs to know that a text grows more often than this. */
const STREAMING_UPDATE_MS = 1000

export const isStreamedPiece = ({ type }: AITaskUpdateEvent): boolean =>
  type === 'text_delta' || type === 'thinking_delta'

/** A conversation after one event. The messages that the event doesn't concern stay the same objects. */
export function applyEventToTask(task: AITask, event: AITaskUpdateEvent): AITask {
  const updatedAt = getUpdateTime(task, event)
  if (shouldIgnoreAfterLocalInterrupt(task, event)) {
    const messages = addLastWords(task.messages, event)
    return updatedAt === task.updatedAt && messages === task.messages ? task : { ...task, updatedAt, messages }
  }
  const messages = applyToMessages(task.messages, event)
  if (isStreamedPiece(event)) return { ...task, updatedAt, messages }
  return {
    ...task,
    updatedAt,
    messages,
    status: getStatus(task, event),
    summary: event.title ?? task.summary,
    tokenUsage: event.tokenUsage ?? task.tokenUsage,
    permissionMode: event.permissionMode ?? task.permissionMode,
    authRequest: getAuthRequest(task, event),
  }
}

function getUpdateTime({ updatedAt }: AITask, event: AITaskUpdateEvent): string {
  const now = Date.now()
  const isRecent = isStreamedPiece(event) && Math.abs(now - Date.parse(updatedAt)) < STREAMING_UPDATE_MS
  return isRecent ? updatedAt : new Date(now).toISOString()
}

/** What a stopped turn still sends comes too late; its end, a failure and the next turn don't. */
export function shouldIgnoreAfterLocalInterrupt({ status, messages }: AITask, event: AITaskUpdateEvent): boolean {
  const { type, message, permissionRequest, userInputRequest } = event
  if (status !== 'interrupted' || type === 'complete' || type === 'interrupted' || type === 'error') return false
  if (event.status && isTerminalTaskStatus(event.status)) return false
  if (type === 'user_message' && event.status) return message !== undefined && isKnownUserMessage(messages, message)
  return Boolean(message || permissionRequest || userInputRequest)
}

/** The end of a turn that failed or was stopped says only that it has ended. */
function getStatus({ status }: AITask, event: AITaskUpdateEvent): AITask['status'] {
  if (event.error) return 'failed'
  const isKept = event.type === 'complete' && (status === 'interrupted' || status === 'failed')
  return isKept ? status : (event.status ?? status)
}

function getAuthRequest({ authRequest }: AITask, event: AITaskUpdateEvent): AITask['authRequest'] {
  if (event.authRequest) return event.authRequest
  const { requestId } = event.authResolved ?? {}
  const isSettled = event.authRequest === null && (!requestId || requestId === authRequest?.requestId)
  return isSettled ? undefined : authRequest
}

function applyToMessages(before: AITaskMessage[], event: AITaskUpdateEvent): AITaskMessage[] {
  const { type, message, toolReceipt, status, error } = event
  if (type === 'interrupted') return endInterruptedTurn(before, message, event.withdrawnIds)
  // A message that has to wait for the running turn can still be taken back.
  const isWaiting = type === 'user_message' && !status
  let messages = message ? upsertMessage(before, isWaiting ? { ...message, isPending: true } : message, type) : before
  if (toolReceipt) messages = applyToolReceipt(messages, toolReceipt)
  if (type === 'plan_submitted') messages = messages.map(endPlanCall)
  if (type === 'complete' || (status && isTerminalTaskStatus(status))) messages = settleMessages(messages)
  return error ? appendMessage(messages, makeErrorMessage(error)) : messages
}

const RECEIPT_STATUS = { running: 'loading', completed: 'success', failed: 'error', cancelled: 'abort' } as const

function applyToolReceipt(
  messages: AITaskMessage[],
  { toolUseId, status, summary }: NonNullable<AITaskUpdateEvent['toolReceipt']>,
): AITaskMessage[] {
  if (!toolUseId) return messages
  return messages.map(message =>
    message.toolUseId === toolUseId
      ? { ...message, status: RECEIPT_STATUS[status], content: summary || message.content }
      : message,
  )
}

/** The call that hands over a plan gets no result: the turn ends with it. */
const endPlanCall = (message: AITaskMessage): AITaskMessage =>
  message.status === 'loading' && message.canonicalToolName?.includes('SubmitPlan')
    ? { ...message, status: 'success', content: 'Plan submitted for review' }
    : message

function makeErrorMessage(content: string): AITaskMessage {
  const now = new Date()
  return { id: `error-${now.getTime()}`, type: 'error', content, timestamp: now.toISOString(), status: 'error' }
}
