import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import { getAiApi, getWorkspaceSessionApi } from './bridge'
import { toIso } from './map-session'
import type { AITask } from './task-records'
import { sendAfterRender } from './task-updates'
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
  optimisticMessageId?: string
}

/** Sends a further message of a conversation. Returns the conversation as soon as the message can be shown in it. */
export async function sendFollowUp(
  task: AITask,
  prompt: string,
  thinkingLevel?: ThinkingLevel,
  model?: string,
  attachments?: UploadDescriptor[],
  options: FollowUpOptions = {},
): Promise<AITask> {
  const { sessionId } = task
  const workspace = await getWorkspaceSessionApi().ensureSessionWorkspace(task.wkpCode)
  const optimisticMessageId = options.internal ? undefined : (options.optimisticMessageId ?? newOptimisticMessageId())
  const [storedAttachments] = await Promise.all([
    storeAttachmentsForSession(sessionId, attachments),
    connectRuntime(
      { sessionId, workspaceId: workspace.id, workspaceRoot: workspace.rootPath, userMessage: prompt },
      'follow-up',
    ),
  ])
  const turnOptions = buildTurnMessageOptions(options)
  sendAfterRender(sessionId, () =>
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
