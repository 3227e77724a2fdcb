import type { AITask } from '../../shell/bridge/task-records'
import { isTerminalTaskStatus } from '../model/task-status'
import { removePendingRequestsForSession } from './pending-requests'
import { settleMessages } from './settle-messages'
import type { TaskFacts } from './task-state'

const MAX_RECENT_TASKS = 10
const NO_MESSAGES: AITask['messages'] = []

type Places = Pick<TaskFacts, 'tasks' | 'currentTask' | 'recentTasks'>

/** A conversation as it stands in the list. */
const headerOf = (task: AITask): AITask => ({ ...task, messages: NO_MESSAGES })

export const findTask = ({ currentTask, recentTasks, tasks }: Places, taskId: string): AITask | undefined =>
  [...(currentTask ? [currentTask] : []), ...recentTasks, ...tasks].find(({ id }) => id === taskId)

/** Changes a conversation wherever the page keeps it. */
export function changeTask(
  { tasks, currentTask, recentTasks }: Places,
  taskId: string,
  change: (task: AITask) => AITask,
): Places {
  const changeIn = (list: AITask[], changeOne: (task: AITask) => AITask) => {
    const place = list.findIndex(({ id }) => id === taskId)
    const task = list[place]
    return task ? list.with(place, changeOne(task)) : list
  }
  if (currentTask?.id === taskId) {
    const changed = change(currentTask)
    return { currentTask: changed, recentTasks, tasks: changeIn(tasks, () => headerOf(changed)) }
  }
  const changeHeader = (task: AITask) => headerOf(change(task))
  return { currentTask, recentTasks: changeIn(recentTasks, change), tasks: changeIn(tasks, changeHeader) }
}

/** Shows another conversation, or none, and remembers the one before. */
export function openTask({ currentTask, recentTasks }: Places, task: AITask | null): Omit<Places, 'tasks'> {
  const others = recentTasks.filter(({ id }) => id !== task?.id)
  const isLeft = currentTask && currentTask.id !== task?.id
  return { currentTask: task, recentTasks: isLeft ? rememberTask(others, currentTask) : others }
}

export const rememberTask = (recentTasks: readonly AITask[], task: AITask): AITask[] =>
  [task, ...recentTasks.filter(({ id }) => id !== task.id)].slice(0, MAX_RECENT_TASKS)

/** Opens a conversation that was just read. How it ended, only the page's own record knows. */
export function openReadTask(facts: TaskFacts, read: AITask): Places {
  const status = findTask(facts, read.id)?.status ?? read.status
  const messages = isTerminalTaskStatus(status) ? settleMessages(read.messages) : read.messages
  const task = { ...read, status, messages }
  const isMissing = task.wkpCode === facts.loadedWorkspaceCode && !facts.tasks.some(({ id }) => id === task.id)
  const tasks = isMissing ? [...facts.tasks, task] : facts.tasks
  return changeTask({ ...openTask(facts, task), tasks }, task.id, () => task)
}

/** Puts a conversation first in the list, if it is the list of its partner. */
export const listFirst = (
  { tasks, loadedWorkspaceCode }: Pick<TaskFacts, 'tasks' | 'loadedWorkspaceCode'>,
  task: AITask,
): AITask[] =>
  task.wkpCode === loadedWorkspaceCode ? [headerOf(task), ...tasks.filter(({ id }) => id !== task.id)] : tasks

/** A list says less of a conversation than the events that the page has heard since. */
export function mergeListing(facts: TaskFacts, listed: readonly AITask[]): AITask[] {
  const { currentTask, loadedWorkspaceCode } = facts
  const tasks = listed.map(task => {
    const known = findTask(facts, task.id)
    return headerOf(known ? { ...task, status: known.status, updatedAt: known.updatedAt } : task)
  })
  const isMissing = currentTask && !tasks.some(({ id }) => id === currentTask.id)
  return isMissing ? listFirst({ tasks, loadedWorkspaceCode }, currentTask) : tasks
}

/** Forgets a conversation and all that it has asked. */
export function removeTask(facts: TaskFacts, taskId: string): Partial<TaskFacts> {
  const { tasks, currentTask, recentTasks, securityAuditEventsBySessionId } = facts
  const isOther = ({ id }: AITask) => id !== taskId
  const { [taskId]: _, ...otherAuditEvents } = securityAuditEventsBySessionId
  return {
    tasks: tasks.filter(isOther),
    currentTask: currentTask && isOther(currentTask) ? currentTask : null,
    recentTasks: recentTasks.filter(isOther),
    pendingPermissions: removePendingRequestsForSession(facts.pendingPermissions, taskId),
    pendingQuestions: removePendingRequestsForSession(facts.pendingQuestions, taskId),
    securityAuditEventsBySessionId: otherAuditEvents,
  }
}
