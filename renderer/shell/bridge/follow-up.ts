/*
 * Sends one more prompt into an existing conversation and returns the task record as it should
 * look at once, without waiting for the send to settle. The workspace comes first because the
 * runtime connection needs its id and root path. Storing the attachments and connecting then run
 * side by side, and the message leaves when both have succeeded. One message id runs through the
 * send options and the returned record, so that both speak of the same message.
 */
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import { getAiApi, getWorkspaceSessionApi } from './bridge'
import type { Departure } from './departure'
import { toIso } from './map-session'
import type { AITask } from './task-records'
import { sendInBackground } from './task-updates'
import {
  buildTurnMessageOptions,
  connectRuntime,
  makeOptimisticMessage,
  newOptimisticMessageId,
  storeAttachmentsForSession,
  type TurnOptions,
} from './turn-message'

export interface FollowUpOptions extends TurnOptions {
  /** For a page that shows the message before it calls. */
  departure?: Departure
}

/** Sends a further message of a conversation. Returns the conversation as the message leaves it. */
export async function sendFollowUp(
  task: AITask,
  prompt: string,
  thinkingLevel?: ThinkingLevel,
  model?: string,
  attachments?: UploadDescriptor[],
  options: FollowUpOptions = {},
): Promise<AITask> {
  const { sessionId } = task
  const { departure } = options
  const workspace = await getWorkspaceSessionApi().ensureSessionWorkspace(task.wkpCode)
  // An internal turn gets no id, so it adds no message to the returned record and sends no id
  // along. Otherwise the id the page already shows is kept, and a new one is made when there is
  // none.
  const optimisticMessageId = options.internal ? undefined : (departure?.messageId ?? newOptimisticMessageId())
  const [storedAttachments] = await Promise.all([
    storeAttachmentsForSession(sessionId, attachments, departure),
    connectRuntime(
      { sessionId, workspaceId: workspace.id, workspaceRoot: workspace.rootPath, userMessage: prompt },
      'follow-up',
    ),
  ])
  // The last point at which leaving can stop the message: the send below starts at once and isn't
  // awaited.
  departure?.signal.throwIfAborted()
  const turnOptions = buildTurnMessageOptions(options)
  // The level and the model go along just where they differ from the task's own; a false condition
  // spreads nothing into the input.
  void sendInBackground(sessionId, departure?.messageId, () =>
    getAiApi().followUpLocalProductTask({
      sessionId,
      prompt,
      ...(thinkingLevel && thinkingLevel !== task.thinkingLevel && { thinkingLevel }),
      ...(model && model !== task.model && { model }),
      storedAttachments,
      options: optimisticMessageId ? { ...turnOptions, optimisticMessageId } : turnOptions,
    }),
  )
  const message = optimisticMessageId && makeOptimisticMessage(optimisticMessageId, prompt, storedAttachments)
  return {
    ...task,
    status: 'running',
    updatedAt: toIso(),
    thinkingLevel: thinkingLevel ?? task.thinkingLevel,
    model: model ?? task.model,
    messages: message ? [...task.messages, message] : task.messages,
  }
}
