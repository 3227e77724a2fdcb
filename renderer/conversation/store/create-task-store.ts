import type { StateCreator } from 'zustand'
import type { aiBridge } from '../../shell/bridge/ai-bridge'
import type { AITask, AITaskMessage } from '../../shell/bridge/task-records'
import { normalizeWorkspaceSessionCode } from '../../shell/paths'
import { isTerminalTaskStatus } from '../model/task-status'
import { isStreamedPiece } from './apply-event'
import { applyUpdate } from './apply-update'
import { ListRefresh } from './list-refresh'
import { removePendingRequestsForSession, setPendingRequestForSession } from './pending-requests'
import { getWaitingMessages, interruptTaskLocally } from './settle-messages'
import {
  changeTask,
  findTask,
  listFirst,
  mergeListing,
  openReadTask,
  openTask,
  rememberTask,
  removeTask,
} from './task-places'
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
    const isOpen = (taskId: string) => get().currentTask?.id === taskId
    const fail = (error: unknown, isOnScreen: boolean) => {
      if (isOnScreen) change(() => ({ error: textOf(error) }))
      else tell(textOf(error))
    }

    let isSubscribed = false
    /** Opening, starting and closing take a number. Only the newest decides what is open. */
    let visit = 0
    /** What is being sent from the conversation on screen: the ids of its messages. */
    let sends = new Set<string>()
    /** Messages that were still being sent when the user stopped them. */
    const stoppedMessageIds = new Set<string>()
    /** What the last stop has taken back. The main process tells it before it answers the stop. */
    let withdrawnIds: string[] = []
    const deletedIds = new Set<string>()
    const deltas = new TextDeltaBuffers(event => change(facts => applyUpdate(facts, event)))

    const list = new ListRefresh(async wkpCode => {
      const listed = (await bridge.loadTasks(wkpCode)).filter(({ id }) => !deletedIds.has(id))
      if (get().loadedWorkspaceCode === wkpCode) change(facts => ({ tasks: mergeListing(facts, listed) }))
    })

    function refreshList() {
      const { loadedWorkspaceCode } = get()
      if (!loadedWorkspaceCode) return
      list.run(loadedWorkspaceCode).catch(error => console.warn('Failed to refresh the conversations:', error))
    }

    function beginVisit(update: (facts: TaskFacts) => Partial<TaskFacts>): number {
      visit += 1
      sends = new Set()
      change(facts => ({ isOpening: false, isSending: false, error: null, ...update(facts) }))
      return visit
    }

    /** Whoever leaves the conversation meanwhile doesn't see `isSending` any more. */
    async function whileSending<Result>(id: string, isOnScreen: boolean, work: () => Promise<Result>): Promise<Result> {
      const own = isOnScreen ? sends : new Set<string>()
      const show = () => own === sends && change(() => ({ isSending: own.size > 0 }))
      own.add(id)
      show()
      try {
        return await work()
      } finally {
        own.delete(id)
        show()
      }
    }

    async function loadRequests(sessionId: string): Promise<void> {
      const before = get()
      const [permissions, question] = await Promise.allSettled([
        bridge.getPendingPermissionRequests(sessionId),
        bridge.getPendingUserInputRequest(sessionId),
      ])
      change(({ pendingPermissions, pendingQuestions }) => {
        // What an event has changed meanwhile is newer than the answer.
        const arePermissionsTrue = pendingPermissions[sessionId] === before.pendingPermissions[sessionId]
        const isQuestionTrue = pendingQuestions[sessionId] === before.pendingQuestions[sessionId]
        return {
          ...(permissions.status === 'fulfilled' &&
            arePermissionsTrue && { pendingPermissions: { ...pendingPermissions, [sessionId]: permissions.value } }),
          ...(question.status === 'fulfilled' &&
            isQuestionTrue && {
              pendingQuestions: question.value
                ? setPendingRequestForSession(pendingQuestions, sessionId, question.value)
                : removePendingRequestsForSession(pendingQuestions, sessionId),
            }),
        }
      })
    }

    return {
      ...EMPTY_STATE,

      ensureEventSubscription() {
        if (isSubscribed) return
        bridge.onTaskUpdate(event => get().handleTaskUpdate(event))
        isSubscribed = true
      },

      handleTaskUpdate(event) {
        const { sessionId, type, message } = event
        // Other conversations are read anew when they are opened.
        if (isStreamedPiece(event) && !isOpen(sessionId)) return
        if (type === 'text_delta') return deltas.bufferTextDeltaEvent(event)
        deltas.flushTextDeltaBuffersForSession(sessionId)
        if (event.withdrawnIds && isOpen(sessionId)) withdrawnIds = event.withdrawnIds
        if (type === 'session_created') return refreshList()
        change(facts => applyUpdate(facts, event))
        // The stop has taken back its first message. Sent again, that begins a conversation with a title of its own.
        const isEmpty = isOpen(sessionId) && get().currentTask?.messages.length === 0
        if (type === 'interrupted' && event.withdrawnIds && isEmpty) void get().deleteTask(sessionId)
        // Answered elsewhere, or too late. A page that was loaded meanwhile knows only one of several questions.
        const hasQuestion = get().userInputRequestsBySessionId[sessionId] !== undefined
        if (type === 'user_input_resolved' && !hasQuestion) void loadRequests(sessionId)
        // The stop came before the message, so it has stopped nothing yet.
        if (type === 'user_message' && message && stoppedMessageIds.delete(message.id)) {
          bridge.interruptTask({ sessionId }).catch(error => fail(error, isOpen(sessionId)))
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
        const failure = await list.run(wkpCode).then(() => null, textOf)
        if (get().loadedWorkspaceCode !== wkpCode) return
        change(({ error }) => ({ isListing: false, error: failure ?? error }))
        // What they asked before this page was loaded comes by no event.
        for (const { sessionId, status } of get().tasks) if (status === 'running') void loadRequests(sessionId)
      },

      async loadTaskById(taskId, wkpCode) {
        const code = normalizeWorkspaceSessionCode(wkpCode ?? get().currentTask?.wkpCode)
        if (!code) {
          change(() => ({ error: '请先选择数字伙伴后再打开会话', isOpening: false }))
          return null
        }
        get().ensureEventSubscription()
        const own = beginVisit(facts => {
          const known = facts.recentTasks.find(({ id }) => id === taskId)
          return { isOpening: true, ...(known && openTask(facts, known)) }
        })
        try {
          const read = await bridge.loadTaskById(taskId, code)
          if (own !== visit) return read
          // The transcript holds all that was sent before it. Nothing may be waited for between the two.
          deltas.clearTextDeltaBuffersForSession(taskId)
          change(facts => ({ ...(read ? openReadTask(facts, read) : openTask(facts, null)), isOpening: false }))
          if (!read) return null
          await loadRequests(taskId)
          return findTask(get(), taskId) ?? null
        } catch (error) {
          if (own === visit) change(() => ({ error: textOf(error), isOpening: false }))
          return null
        }
      },

      clearCurrentTask() {
        beginVisit(facts => openTask(facts, null))
      },

      async startTask(config) {
        get().ensureEventSubscription()
        const own = beginVisit(() => ({}))
        return whileSending(NEW_CONVERSATION, true, async () => {
          try {
            const task = await bridge.startTask(config)
            change(facts => ({
              tasks: listFirst(facts, task),
              ...(own === visit ? openTask(facts, task) : { recentTasks: rememberTask(facts.recentTasks, task) }),
            }))
            return task
          } catch (error) {
            fail(error, own === visit)
            // Its conversation may have been listed before it was taken back.
            refreshList()
            return null
          }
        })
      },

      async sendFollowUp(taskId, prompt, thinkingLevel, model, attachments, options = {}) {
        const task = findTask(get(), taskId)
        if (!task) return null
        const id = `optimistic-user-${Date.now()}`
        const message: AITaskMessage = { id, type: 'user', content: prompt, timestamp: new Date().toISOString() }
        const changeMessages = (edit: (messages: AITaskMessage[]) => AITaskMessage[]) =>
          change(facts => changeTask(facts, taskId, known => ({ ...known, messages: edit(known.messages) })))
        if (isOpen(taskId)) change(() => ({ error: null }))
        if (!options.internal) changeMessages(messages => [...messages, message])

        return whileSending(id, isOpen(taskId), async () => {
          try {
            const sendOptions = { ...options, optimisticMessageId: id }
            const sent = await bridge.sendFollowUp(task, prompt, thinkingLevel, model, attachments, sendOptions)
            // Nobody hears of the arrival of an internal message, so it can't be stopped before.
            const isStopped = stoppedMessageIds.has(id) && !options.internal
            change(facts => {
              const places = changeTask(facts, taskId, known => mergeSent(known, sent, id, isStopped))
              const moved = findTask(places, taskId)
              return { ...places, tasks: moved ? listFirst({ ...facts, ...places }, moved) : places.tasks }
            })
            return findTask(get(), taskId) ?? null
          } catch (error) {
            changeMessages(messages => messages.filter(known => known.id !== id))
            fail(error, isOpen(taskId))
            return null
          }
        })
      },

      async interruptCurrentTask() {
        const { currentTask } = get()
        if (!currentTask) return []
        const { id, status, messages } = currentTask
        const messageIds = [...sends].filter(sent => sent !== NEW_CONVERSATION)
        for (const messageId of messageIds) stoppedMessageIds.add(messageId)
        const isRunning = messageIds.length > 0 || !isTerminalTaskStatus(status)
        sends = new Set()
        deltas.clearTextDeltaBuffersForSession(id)
        change(facts => ({
          ...(isRunning && changeTask(facts, id, interruptTaskLocally)),
          isSending: false,
          pendingPermissions: removePendingRequestsForSession(facts.pendingPermissions, id),
          pendingQuestions: removePendingRequestsForSession(facts.pendingQuestions, id),
        }))
        await bridge.interruptTask(currentTask).catch(error => fail(error, isOpen(id)))
        // Those that are still being sent are stopped as soon as they arrive.
        const stillSent = messageIds.filter(messageId => stoppedMessageIds.has(messageId))
        return getWaitingMessages(messages, [...withdrawnIds, ...stillSent]).map(({ content }) => content)
      },

      async deleteTask(taskId) {
        deletedIds.add(taskId)
        if (isOpen(taskId)) beginVisit(() => ({}))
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

const NEW_CONVERSATION = 'new conversation'

const textOf = (error: unknown): string => (error instanceof Error && error.message) || String(error)

/** Of the answer only what the main process has decided: the conversation has gone on meanwhile. */
function mergeSent(task: AITask, sent: AITask, messageId: string, isStopped: boolean): AITask {
  const { thinkingLevel, model, updatedAt } = sent
  const withAttachments = sent.messages.find(({ id }) => id === messageId)
  return {
    ...task,
    thinkingLevel,
    model,
    updatedAt,
    status: isStopped ? task.status : 'running',
    messages: task.messages.map(message => (message.id === messageId && withAttachments) || message),
  }
}
