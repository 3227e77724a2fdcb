/*
 * Builds what is shown above a conversation from its task, the label of the selected model and a
 * few texts that pass through unchanged. Summary, stage, resumability and token counts are derived
 * from the task. A missing or null task is allowed: id, stage and token counts are then undefined,
 * and the conversation can't be resumed.
 */
import type { AITask } from '../../shell/bridge/task-records'
import { isTerminalTaskStatus } from './task-status'
import { sanitizeUserVisibleMessageContent } from './user-text'

/** What stands above a conversation. */
export interface ConversationHeaderView extends HeaderTexts {
  taskId?: string
  summary: string
  progressStage?: string
  /** It rests and can be gone on with. */
  isResumable: boolean
  tokenUsage?: {
    inputTokens: number
    outputTokens: number
    totalTokens: number
    contextWindow?: number
    cacheReadTokens?: number
    cacheCreationTokens?: number
  }
}

interface HeaderTexts {
  agentName?: string
  modelName?: string
  workspaceLabel?: string
  workingDirectory?: string
}

type HeaderTask = Pick<AITask, 'id' | 'sessionId' | 'summary' | 'prompt' | 'status' | 'tokenUsage'>

export function buildConversationHeaderView({
  task,
  selectedModelLabel: modelName,
  ...texts
}: Omit<HeaderTexts, 'modelName'> & { task?: HeaderTask | null; selectedModelLabel?: string }): ConversationHeaderView {
  const usage = task?.tokenUsage
  // The zeros fill gaps in a usage that exists; without one the view has no tokenUsage. With 120
  // tokens in, 30 out and no total given, totalTokens is 150.
  const { inputTokens = 0, outputTokens = 0 } = usage ?? {}
  return {
    ...texts,
    modelName,
    taskId: task?.id,
    summary: sanitizeUserVisibleMessageContent(task?.summary || task?.prompt || ''),
    progressStage: task?.status === 'running' ? '运行中' : undefined,
    isResumable: Boolean(task?.sessionId) && isTerminalTaskStatus(task?.status ?? ''),
    tokenUsage: usage && {
      inputTokens,
      outputTokens,
      totalTokens: usage.totalTokens ?? inputTokens + outputTokens,
      contextWindow: usage.contextWindow,
      cacheReadTokens: usage.cacheReadTokens,
      cacheCreationTokens: usage.cacheCreationTokens,
    },
  }
}
