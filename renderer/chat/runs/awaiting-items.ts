import type { UserInputRequest } from '../../../common/sessions/session-requests'
import type { AITask, TaskPermissionRequest } from '../../shell/bridge/task-records'
import type { SkillNames } from '../page/model/conversation-labels'
import { splitTaskTitle } from './task-entries'

/** A question of a conversation that the user has not answered yet. */
export interface RunAwaitingItem {
  sessionId: string
  /** That of the conversation. */
  title: string
  kind: 'permission' | 'input'
  description?: string
}

type TitledTask = Pick<AITask, 'sessionId' | 'summary' | 'prompt'>

/** Permissions first. Conversations of other partners are here too, though their titles are not known. */
export function buildAwaitingItems(
  permissions: Readonly<Record<string, Pick<TaskPermissionRequest, 'toolName' | 'question'>>>,
  questions: Readonly<Record<string, Pick<UserInputRequest, 'questions'>>>,
  tasks: readonly TitledTask[],
  skillNames: SkillNames,
): RunAwaitingItem[] {
  const titleOf = (sessionId: string) => {
    const task = tasks.find(known => known.sessionId === sessionId)
    return (task && (splitTaskTitle(task, skillNames)[1] || task.summary || task.prompt)) || '任务'
  }
  return [
    ...Object.entries(permissions).map(([sessionId, { toolName, question }]) => ({
      sessionId,
      title: titleOf(sessionId),
      kind: 'permission' as const,
      description: toolName || question,
    })),
    ...Object.entries(questions).map(([sessionId, request]) => ({
      sessionId,
      title: titleOf(sessionId),
      kind: 'input' as const,
      description: request.questions[0]?.question,
    })),
  ]
}
