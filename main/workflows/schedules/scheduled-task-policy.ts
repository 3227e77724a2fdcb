import type { ScheduledTask } from '../../../common/workflows/scheduled-task'

type FailureReason = 'workspace-missing' | 'app-missing'

export type ScheduledTriggerDecision =
  | { type: 'skip'; reason: 'task-disabled' }
  | { type: 'fail'; reason: FailureReason }
  | { type: 'enqueue'; queueMode: 'append' | 'if-idle' }

export interface TriggerContext {
  /** Before the cloud's first list has arrived, a missing partner or app proves nothing. */
  workspaceCacheReady: boolean
  workspaceExists: boolean
  appInstanceExists: boolean
}

/** What becomes of an app task whose time has come. */
export function decideTrigger(task: ScheduledTask, context: TriggerContext): ScheduledTriggerDecision {
  if (!task.enabled) return { type: 'skip', reason: 'task-disabled' }
  if (context.workspaceCacheReady && !context.workspaceExists) return { type: 'fail', reason: 'workspace-missing' }
  if (context.workspaceCacheReady && !context.appInstanceExists) return { type: 'fail', reason: 'app-missing' }
  return { type: 'enqueue', queueMode: task.queueEnabled ? 'append' : 'if-idle' }
}

export const getFailureReasonMessage = (reason: FailureReason, { wkpCode, appCode }: ScheduledTask): string =>
  reason === 'workspace-missing' ? `工作区 ${wkpCode} 不存在` : `应用 ${appCode} 不存在于工作区 ${wkpCode}`
