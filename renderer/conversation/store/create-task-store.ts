import type { StateCreator } from 'zustand'
import type { aiBridge } from '../../shell/bridge/ai-bridge'
import type { AITask, AITaskMessage } from '../../shell/bridge/task-records'
import { normalizeWorkspaceSessionCode } from '../../shell/paths'
import { isTerminalTaskStatus } from '../model/task-status'
import { isStreamedPiece } from './apply-event'
import { applyUpdate } from './apply-update'
import { ListRefresh } from './list-refresh'
import { removePendingRequestsForSession, setPendingRequestForSession } from './pending-requests'
import { getWaitingMessages, interruptTaskLocally, settleMessages } from './settle-messages'
import { changeTask, findTask, listFirst, mergeListing, openTask, removeTask } from './task-places'
import { type AITaskStore, EMPTY_STATE, showState, type TaskFacts } from './task-state'
import { TextDeltaBuffers } from './text-deltas'

export type TaskBridge = Pick<
  typeof aiBridge,
  | 'onTaskUpdate'
  | 'loadTasks'
  | 'loadTaskById'
  | 'startTask'
  | 'sendFollowUp'
  | 'interruptTask'
  | 'deleteTask'
  | 'setTaskPermissionMode'
  | 'respondToPermission'
  | 'respondToUserInput'
  | 'getPendingPermissionRequests'
  | 'getPendingUserInputRequest'
>

/** The store's state and actions. `tell` shows a failure that no part of the page would show. */
export const taskStoreOver =
  (bridge: TaskBridge, tell: (failure: string) => void): StateCreator<AITaskStore> =>
  (set, get) => {
    const change = (update: (facts: TaskFacts) => Partial<TaskFacts>) =>
      set(state => {
        const changed = update(state)
        return { ...changed, ...showState({ ...state, ...changed }, state) }
      })

    let isSubscribed = false
    /** Opening, starting and closing take a number. Only the newest decides what is open. */
    let visit = 0
    /** The messages under way from the conversation on screen. */
    let sends = new Set<symbol>()
    /** Conversations whose message was still under way when the user stopped them. */
    const stoppedEarly = new Set<string>()
    const deletedIds = new Set<string>()
    const deltas = new TextDeltaBuffers(event => change(facts => applyUpdate(facts, event)))

    const list = new ListRefresh(async wkpCode => {
      const listed = await bridge.loadTasks(wkpCode)
      if (get().loadedWorkspaceCode !== wkpCode) return
      change(facts => ({
        tasks: mergeListing(
          facts,
          listed.filter(({ id }) => !deletedIds.has(id)),
        ),
      }))
    })

    const refreshList = () => {
      const { loadedWorkspaceCode } = get()
      if (!loadedWorkspaceCode) return
      list.run(loadedWorkspaceCode).catch(error => console.warn('Failed to refresh the conversations:', error))
    }

    function beginVisit(): number {
      visit += 1
      sends = new Set()
      change(() => ({ isOpening: false, isSending: false, error: null }))
      return visit
    }

    /** Leaving the conversation ends its part in `isSending`. */
    async function whileSending<Result>(isOnScreen: boolean, work: () => Promise<Result>): Promise<Result> {
      const own = isOnScreen ? sends : new Set<symbol>()
      const showSending = () => own === sends && change(() => ({ isSending: own.size > 0 }))
      const send = Symbol()
      own.add(send)
      showSending()
      try {
        return await work()
      } finally {
        own.delete(send)
        showSending()
      }
    }

    async function loadRequests(sessionId: string): Promise<void> {
      const before = get()
      const [permissions, question] = await Promise.allSettled([
        bridge.getPendingPermissionRequests(sessionId),
        bridge.getPendingUserInputRequest(sessionId),
      ])
      // What an event has changed meanwhile is newer than the answer.
      change(({ pendingPermissions, pendingQuestions }) => ({
        ...(permissions.status === 'fulfilled' &&
          pendingPermissions[sessionId] === before.pendingPermissions[sessionId] && {
            pendingPermissions: { ...pendingPermissions, [sessionId]: permissions.value },
          }),
        ...(question.status === 'fulfilled' &&
          pendingQuestions[sessionId] === before.pendingQuestions[sessionId] && {
            pendingQuestions: question.value
              ? setPendingRequestForSession(pendingQuestions, sessionId, question.value)
              : removePendingRequestsForSession(pendingQuestions, sessionId),
          }),
      }))
    }

    return {
      ...EMPTY_STATE,

      ensureEventSubscription() {
        if (isSubscribed) return
        bridge.onTaskUpdate(event => get().handleTaskUpdate(event))
        isSubscribed = true
      },

      handleTaskUpdate(event) {
        const { sessionId, type } = event
        if (isStreamedPiece(event) && get().currentTask?.id !== sessionId) return
        if (type === 'text_delta') return deltas.bufferTextDeltaEvent(event)
        deltas.flushTextDeltaBuffersForSession(sessionId)
        if (type === 'session_created') return refreshList()
        change(facts => applyUpdate(facts, event))
        if (type === 'user_message' && event.status === 'running' && stoppedEarly.delete(sessionId)) {
          bridge.interruptTask({ sessionId }).catch(error => tell(textOf(error)))
        }
      },

      async loadTasks(wkpCode) {
        get().ensureEventSubscription()
        change(({ loadedWorkspaceCode, tasks }) => ({
          isListing: true,
          error: null,
          loadedWorkspaceCode: wkpCode,
          tasks: loadedWorkspaceCode === wkpCode ? tasks : [],
        }))
        const end = (changed: Partial<TaskFacts>) =>
          get().loadedWorkspaceCode === wkpCode && change(() => ({ ...changed, isListing: false }))
        await list.run(wkpCode).then(
          () => end({}),
          error => end({ error: textOf(error) }),
        )
      },

      async loadTaskById(taskId, wkpCode) {
        const code = normalizeWorkspaceSessionCode(wkpCode ?? get().currentTask?.wkpCode)
        if (!code) {
          change(() => ({ error: '请先选择数字伙伴后再打开会话', isOpening: false }))
          return null
        }
        get().ensureEventSubscription()
        const own = beginVisit()
        change(facts => {
          const known = facts.recentTasks.find(({ id }) => id === taskId)
          return { isOpening: true, ...(known && openTask(facts, known)) }
        })
        try {
          const task = await bridge.loadTaskById(taskId, code)
          if (own !== visit) return task
          // The transcript holds all that was sent before it. Nothing may be waited for between the two.
          deltas.clearTextDeltaBuffersForSession(taskId)
          change(facts => ({ ...(task ? showRead(facts, task) : openTask(facts, null)), isOpening: false }))
          if (task) await loadRequests(taskId)
          return findTask(get(), taskId) ?? null
        } catch (error) {
          if (own === visit) change(() => ({ error: textOf(error), isOpening: false }))
          return null
        }
      },

      clearCurrentTask() {
        beginVisit()
        change(facts => openTask(facts, null))
      },

      async startTask(config) {
        get().ensureEventSubscription()
        const own = beginVisit()
        return whileSending(true, async () => {
          try {
            const task = await bridge.startTask(config)
            change(facts => {
              const isLeft = own !== visit
              const recentTasks = [task, ...facts.recentTasks]
              return { tasks: listFirst(facts, task), ...(isLeft ? { recentTasks } : openTask(facts, task)) }
            })
            return task
          } catch (error) {
            if (own === visit) change(() => ({ error: textOf(error) }))
            else tell(textOf(error))
            return null
          }
        })
      },

      async sendFollowUp(taskId, prompt, thinkingLevel, model, attachments, options = {}) {
        const task = findTask(get(), taskId)
        if (!task) return null
        const isOpen = () => get().currentTask?.id === taskId
        const id = `optimistic-user-${Date.now()}`
        const message: AITaskMessage = { id, type: 'user', content: prompt, timestamp: new Date().toISOString() }
        const changeMessages = (edit: (messages: AITaskMessage[]) => AITaskMessage[]) =>
          change(facts => changeTask(facts, taskId, known => ({ ...known, messages: edit(known.messages) })))
        stoppedEarly.delete(taskId)
        if (isOpen()) change(() => ({ error: null }))
        if (!options.internal) changeMessages(messages => [...messages, message])

        return whileSending(isOpen(), async () => {
          try {
            const sendOptions = { ...options, optimisticMessageId: id }
            const sent = await bridge.sendFollowUp(task, prompt, thinkingLevel, model, attachments, sendOptions)
            change(facts => showSent(facts, sent, id, stoppedEarly.has(taskId)))
            return findTask(get(), taskId) ?? null
          } catch (error) {
            changeMessages(messages => messages.filter(known => known.id !== id))
            if (isOpen()) change(() => ({ error: textOf(error) }))
            else tell(textOf(error))
            return null
          }
        })
      },

      async interruptCurrentTask() {
        const { currentTask, isSending } = get()
        if (!currentTask) return []
        const { id, status, messages } = currentTask
        deltas.clearTextDeltaBuffersForSession(id)
        if (isSending) stoppedEarly.add(id)
        if (isSending || !isTerminalTaskStatus(status)) change(facts => changeTask(facts, id, interruptTaskLocally))
        sends = new Set()
        change(({ pendingPermissions, pendingQuestions }) => ({
          isSending: false,
          pendingPermissions: removePendingRequestsForSession(pendingPermissions, id),
          pendingQuestions: removePendingRequestsForSession(pendingQuestions, id),
        }))
        await bridge.interruptTask(currentTask).catch(error => {
          if (get().currentTask?.id === id) change(() => ({ error: textOf(error) }))
          else tell(textOf(error))
        })
        return getWaitingMessages(messages).map(({ content }) => content)
      },

      async deleteTask(taskId) {
        deletedIds.add(taskId)
        if (get().currentTask?.id === taskId) beginVisit()
        change(facts => removeTask(facts, taskId))
        try {
          await bridge.deleteTask(taskId)
        } catch (error) {
          deletedIds.delete(taskId)
          tell(textOf(error))
          refreshList()
        }
      },

      async setTaskPermissionMode(sessionId, permissionMode) {
        await bridge.setTaskPermissionMode(sessionId, permissionMode)
        change(facts => changeTask(facts, sessionId, task => ({ ...task, permissionMode })))
      },

      async respondToPermission(response) {
        const { taskId, requestId } = response
        await bridge.respondToPermission(response)
        change(({ pendingPermissions }) => ({
          pendingPermissions: removePendingRequestsForSession(pendingPermissions, taskId, requestId),
        }))
      },

      async respondToUserInput(sessionId, requestId, response) {
        await bridge.respondToUserInput(sessionId, requestId, response)
        change(({ pendingQuestions }) => ({
          pendingQuestions: removePendingRequestsForSession(pendingQuestions, sessionId, requestId),
        }))
        // The main process names one question at a time.
        await loadRequests(sessionId)
      },
    }
  }

const textOf = (error: unknown): string => (error instanceof Error && error.message) || String(error)

/** A conversation as it was just read. How it ended, only the page's own record knows. */
function showRead(facts: TaskFacts, read: AITask): Partial<TaskFacts> {
  const status = findTask(facts, read.id)?.status ?? read.status
  const messages = isTerminalTaskStatus(status) ? settleMessages(read.messages) : read.messages
  const task = { ...read, status, messages }
  const places = { ...facts, ...openTask(facts, task) }
  const isListed = facts.tasks.some(({ id }) => id === task.id)
  return isListed ? changeTask(places, task.id, () => task) : places
}

function showSent(facts: TaskFacts, sent: AITask, messageId: string, isStopped: boolean): Partial<TaskFacts> {
  const { thinkingLevel, model, updatedAt } = sent
  const stored = sent.messages.find(({ id }) => id === messageId)
  const places = changeTask(facts, sent.id, task => ({
    ...task,
    ...{ thinkingLevel, model, updatedAt },
    status: isStopped ? task.status : 'running',
    // Now it has its attachments.
    messages: task.messages.map(message => (stored && message.id === messageId ? stored : message)),
  }))
  const task = findTask(places, sent.id)
  return { ...places, tasks: task ? listFirst({ ...facts, ...places }, task) : places.tasks }
}
