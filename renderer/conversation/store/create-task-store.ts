/*
 * Builds the zustand state and actions for conversations, between the bridge to the main process
 * and the helpers that compute new state. Facts come in as events through `handleTaskUpdate` and
 * as answers to bridge calls, and both are written through `change`, which also recomputes the
 * derived fields. An answer can come after the user has moved on, so actions compare a visit
 * number, the open conversation or the loaded workspace before they write. Messages on their way
 * are held by the outbox, which gives them back when a send fails or a stop withdraws them.
 */
import type { StateCreator } from 'zustand'
import type { aiBridge } from '../../shell/bridge/ai-bridge'
import type { AITask, AITaskMessage } from '../../shell/bridge/task-records'
import { normalizeWorkspaceSessionCode } from '../../shell/paths'
import { isTerminalTaskStatus } from '../model/task-status'
import { isStreamedPiece } from './apply-event'
import { applyUpdate } from './apply-update'
import { ListRefresh } from './list-refresh'
import { markSent, Outbox } from './outbox'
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

/**
 * Names just the bridge calls that the store makes, so whoever passes another object in has to
 * supply these and no more.
 */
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
    // Every write goes through here. `showState` gets the merged new state and the previous one,
    // and its fields are spread last, so they win over the update. A plain `set` would leave them
    // as they were before the change.
    const change = (update: (facts: TaskFacts) => Partial<TaskFacts>) =>
      set(state => {
        const changed = update(state)
        return { ...changed, ...showState({ ...state, ...changed }, state) }
      })
    const isOpen = (taskId: string) => get().currentTask?.id === taskId
    // `isOnScreen` says whether the failed conversation is the one being looked at. Its error then
    // goes into the state; otherwise it goes to `tell`, as it would appear under the wrong
    // conversation.
    const fail = (error: unknown, isOnScreen: boolean) => {
      if (isOnScreen) change(() => ({ error: textOf(error) }))
      else tell(textOf(error))
    }

    // Belongs to this store and is never reset: the listener stays for as long as the store does,
    // and a second one would apply each event twice.
    let isSubscribed = false
    const outbox = new Outbox(
      () => get().outgoing,
      outgoing => change(() => ({ outgoing })),
    )
    /** The stops under way, with what each takes back. The main process tells it before it answers the stop. */
    const stops = new Set<{ taskId: string; withdrawnIds: string[] }>()
    // Conversations deleted here, kept so that a listing which was requested before the deletion
    // can't bring them back. An id leaves the set again when its deletion fails.
    const deletedIds = new Set<string>()
    const deltas = new TextDeltaBuffers(event => change(facts => applyUpdate(facts, event)))

    const list = new ListRefresh(async wkpCode => {
      // The filter runs after the answer has come, so it also catches what was deleted during the
      // loading.
      const listed = (await bridge.loadTasks(wkpCode)).filter(({ id }) => !deletedIds.has(id))
      // By now another workspace may have been chosen, and this list would land among its
      // conversations.
      if (get().loadedWorkspaceCode === wkpCode) change(facts => ({ tasks: mergeListing(facts, listed) }))
    })

    // For refreshes that nobody asked for on the page: a failure is logged and the list stays as
    // it was. Without a loaded workspace there is nothing to refresh.
    function refreshList() {
      const { loadedWorkspaceCode } = get()
      if (!loadedWorkspaceCode) return
      list.run(loadedWorkspaceCode).catch(error => console.warn('Failed to refresh the conversations:', error))
    }

    // Starts a new visit and returns its number, by which a slow answer can tell that it is late.
    // Opening A gives, say, 5 and opening B then gives 6; when A's transcript arrives, 5 is no
    // longer the current visit and it isn't shown.
    function beginVisit(update: (facts: TaskFacts) => Partial<TaskFacts>): number {
      // `update` is spread last, so a caller can set an `openingId` of its own over the null.
      change(facts => ({ visit: facts.visit + 1, openingId: null, error: null, ...update(facts) }))
      return get().visit
    }

    /** Of a conversation whose turn is over. In one that isn't open, it waits until that is looked at. */
    function settleTurn() {
      const { currentTask } = get()
      if (!currentTask || !isTerminalTaskStatus(currentTask.status)) return
      // The second argument is false only for a failed turn that got no answer. With user,
      // thought, error, the last message that counts is the user's, so there was none; with user,
      // tool, error there was one, as the tool call counts.
      outbox.settle(currentTask.id, currentTask.status !== 'failed' || hasAnswer(currentTask))
    }

    async function loadRequests(sessionId: string): Promise<void> {
      // Kept to compare by reference below: an entry that an event has replaced is no longer the
      // same object.
      const before = get()
      // Settled separately, so that one failed request doesn't cost the answer of the other. A
      // failed one leaves its part of the state alone.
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
        // Takes the handler from the state at each event, not once at subscription.
        bridge.onTaskUpdate(event => get().handleTaskUpdate(event))
        isSubscribed = true
      },

      handleTaskUpdate(event) {
        const { sessionId, type, message, withdrawnIds } = event
        // Other conversations are read anew when they are opened.
        if (isStreamedPiece(event) && !isOpen(sessionId)) return
        if (type === 'text_delta') return deltas.bufferTextDeltaEvent(event)
        // Any other event must find the text that came before it already in the transcript. If
        // "Hel" and "lo" are still buffered when a tool call arrives, they are written first and
        // the call goes below them.
        deltas.flushTextDeltaBuffersForSession(sessionId)
        // Adds to the array that `interruptCurrentTask` holds and reads once its own call has been
        // answered.
        for (const stop of stops) if (stop.taskId === sessionId) stop.withdrawnIds.push(...(withdrawnIds ?? []))
        if (type === 'session_created') return refreshList()
        change(facts => applyUpdate(facts, event))
        if (withdrawnIds) outbox.giveBack(withdrawnIds)
        // The stop has taken back its first message. Sent again, that begins a conversation with a title of its own.
        const known = [get().currentTask, ...get().recentTasks].find(task => task?.id === sessionId)
        // The lookup above comes after the update, so an empty transcript here means that nothing
        // is left once the withdrawn messages are gone.
        if (type === 'interrupted' && withdrawnIds && known?.messages.length === 0) void get().deleteTask(sessionId)
        if (type === 'complete') settleTurn()
        // Answered elsewhere, or too late. A page that was loaded meanwhile knows only one of several questions.
        const hasQuestion = get().userInputRequestsBySessionId[sessionId] !== undefined
        // A question still present after the update needs no reloading. With none left, the main
        // process is asked whether another one is waiting.
        if (type === 'user_input_resolved' && !hasQuestion) void loadRequests(sessionId)
        // The stop came before the message, so it has stopped nothing yet.
        if (type === 'user_message' && message && outbox.noteArrival(message.id)) {
          bridge.interruptTask({ sessionId }).catch(error => fail(error, isOpen(sessionId)))
        }
      },

      async loadTasks(wkpCode) {
        get().ensureEventSubscription()
        // The old list stays visible while the same workspace is reloaded, but is emptied for
        // another one, whose page would otherwise show foreign conversations.
        change(({ loadedWorkspaceCode, tasks }) => ({
          isListing: true,
          error: null,
          loadedWorkspaceCode: wkpCode,
          tasks: loadedWorkspaceCode === wkpCode ? tasks : [],
        }))
        // Turns a rejection into its text, so that the steps below run in either case and
        // `isListing` is reset.
        const failure = await list.run(wkpCode).then(() => null, textOf)
        // Another call has taken over the list and will reset `isListing` itself.
        if (get().loadedWorkspaceCode !== wkpCode) return
        // Without a failure of its own it keeps an error that something else has set during the
        // loading.
        change(({ error }) => ({ isListing: false, error: failure ?? error }))
        // What they asked before this page was loaded comes by no event.
        for (const { sessionId, status } of get().tasks) if (status === 'running') void loadRequests(sessionId)
      },

      async loadTaskById(taskId, wkpCode) {
        const code = normalizeWorkspaceSessionCode(wkpCode ?? get().currentTask?.wkpCode)
        if (!code) {
          change(() => ({ error: '请先选择数字伙伴后再打开会话', openingId: null }))
          return null
        }
        get().ensureEventSubscription()
        // A recently opened conversation is shown at once from memory, while `openingId` marks
        // that its transcript is still being read.
        const own = beginVisit(facts => {
          const known = facts.recentTasks.find(({ id }) => id === taskId)
          return { openingId: taskId, ...(known && openTask(facts, known)) }
        })
        try {
          const read = await bridge.loadTaskById(taskId, code)
          // The caller still gets what was read, but the state belongs to a later visit and isn't
          // touched.
          if (own !== get().visit) return read
          // The transcript holds all that was sent before it. Nothing may be waited for between the two.
          deltas.clearTextDeltaBuffersForSession(taskId)
          change(facts => ({ ...(read ? openReadTask(facts, read) : openTask(facts, null)), openingId: null }))
          if (!read) return null
          settleTurn()
          await loadRequests(taskId)
          // Looked up anew, since events may have changed the conversation while the requests were
          // loading.
          return findTask(get(), taskId) ?? null
        } catch (error) {
          if (own === get().visit) change(() => ({ error: textOf(error), openingId: null }))
          return null
        }
      },

      clearCurrentTask() {
        beginVisit(facts => openTask(facts, null))
      },

      prepareMessage: message => outbox.prepare(message, get().visit),
      giveBack({ id }) {
        // Once a message has left the preparing stage, this does nothing: from then on the sending
        // action decides whether it comes back.
        if (outbox.find(id)?.stage === 'preparing') outbox.giveBack([id])
      },

      async startTask(config, message) {
        get().ensureEventSubscription()
        // The visit in which the message was prepared counts, not the one at this call. A user who
        // went elsewhere during the preparation isn't pulled into the new conversation; it is then
        // merely listed and remembered.
        const own = message?.visit ?? get().visit
        const isAwaited = (id?: string) => own === get().visit || (id !== undefined && isOpen(id))
        change(() => ({ error: null }))
        try {
          const task = await bridge.startTask({ ...config, departure: message && outbox.departureOf(message) })
          // Opening it also raises the visit, so a transcript still being loaded from before can't
          // replace the new conversation.
          change(facts => ({
            outgoing: markSent(facts.outgoing, message?.id, task.id),
            tasks: listFirst(facts, task),
            ...(isAwaited(task.id)
              ? { ...openTask(facts, task), visit: facts.visit + 1, openingId: null }
              : { recentTasks: rememberTask(facts.recentTasks, task) }),
          }))
          return task
        } catch (error) {
          if (message) outbox.giveBack([message.id])
          // A message that the user has called back ends in this branch too, and that is no
          // failure to report.
          if (!message?.recall.signal.aborted) fail(error, isAwaited())
          // Its conversation may have been listed before it was taken back.
          refreshList()
          return null
        }
      },

      async sendFollowUp(taskId, prompt, thinkingLevel, model, attachments, options, given) {
        const task = findTask(get(), taskId)
        if (!task) return null
        const isInternal = options?.internal === true
        // A caller that has prepared the message already passes it as `given`; preparing it again
        // would put a second one into the outbox.
        const message = given ?? get().prepareMessage({ content: prompt, taskId, isInternal })
        if (isOpen(taskId)) change(() => ({ error: null }))
        try {
          const sendOptions = { ...options, departure: outbox.departureOf(message) }
          const sent = await bridge.sendFollowUp(task, prompt, thinkingLevel, model, attachments, sendOptions)
          // Works on the facts of this moment, as events may have come during the sending. If the
          // conversation is gone by then, `moved` is undefined and the list keeps its order.
          change(facts => {
            const places = changeTask(facts, taskId, known => mergeSent(known, sent, message.id))
            const moved = findTask(places, taskId)
            const outgoing = markSent(facts.outgoing, message.id, taskId)
            return { ...places, outgoing, tasks: moved ? listFirst({ ...facts, ...places }, moved) : places.tasks }
          })
          return findTask(get(), taskId) ?? null
        } catch (error) {
          outbox.giveBack([message.id])
          if (!message.recall.signal.aborted) fail(error, isOpen(taskId))
          return null
        }
      },

      async interruptCurrentTask() {
        const { currentTask, preparing, outgoing } = get()
        if (preparing) {
          // The message is still being prepared, so it is called back here and the main process
          // isn't asked to stop anything.
          outbox.callBack(preparing)
          return []
        }
        if (!currentTask) return []
        const { id, status, messages } = currentTask
        deltas.flushTextDeltaBuffersForSession(id)
        // Shows the stop before the main process confirms it. A conversation that is already over
        // keeps its status, but its open requests are removed all the same.
        change(facts => ({
          ...(!isTerminalTaskStatus(status) && changeTask(facts, id, interruptTaskLocally)),
          pendingPermissions: removePendingRequestsForSession(facts.pendingPermissions, id),
          pendingQuestions: removePendingRequestsForSession(facts.pendingQuestions, id),
        }))
        // Noted before the call, because the message may arrive while the stop is awaited;
        // `handleTaskUpdate` then asks the outbox and stops once more.
        outbox.noteStop(id)
        const stop = { taskId: id, withdrawnIds: [] as string[] }
        // Has to be registered before the call, or ids withdrawn during it would be missed. The
        // `catch` below ensures that it is removed again.
        stops.add(stop)
        await bridge.interruptTask(currentTask).catch(error => fail(error, isOpen(id)))
        stops.delete(stop)
        // Messages of the outbox are given back by `handleTaskUpdate`, so the result leaves them
        // out. It uses `outgoing` as it was before the stop, since they may have left it by now.
        const isOwn = (message: AITaskMessage) => outgoing.some(known => known.id === message.id)
        return getWaitingMessages(messages, stop.withdrawnIds).filter(message => !isOwn(message))
      },

      async deleteTask(taskId) {
        deletedIds.add(taskId)
        outbox.forget(taskId)
        // Closes the conversation and begins a new visit, so a reading of it that is under way
        // can't open it again.
        if (isOpen(taskId)) beginVisit(() => ({}))
        change(facts => removeTask(facts, taskId))
        try {
          await bridge.deleteTask(taskId)
        } catch (error) {
          // Must come before the refresh, whose filter would otherwise keep hiding the
          // conversation that still exists.
          deletedIds.delete(taskId)
          tell(textOf(error))
          refreshList()
        }
      },

      async setTaskPermissionMode(sessionId, permissionMode) {
        await bridge.setTaskPermissionMode(sessionId, permissionMode)
        // Changed after the main process has accepted it. A rejection goes to the caller and the
        // shown mode stays.
        change(facts => changeTask(facts, sessionId, task => ({ ...task, permissionMode })))
      },

      async respondToPermission(response) {
        const { taskId, requestId } = response
        // The request stays on the page until the answer has gone through, so after a rejection it
        // can be answered again.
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

/**
 * An error without a message falls back to its string form: a bare `TypeError` gives "TypeError",
 * and a thrown string gives itself.
 */
const textOf = (error: unknown): string => (error instanceof Error && error.message) || String(error)

/** Of the answer only the message, and what the main process has decided: the conversation has gone on meanwhile. */
function mergeSent(task: AITask, sent: AITask, messageId: string): AITask {
  const { thinkingLevel, model, updatedAt } = sent
  // Picks the one message by id. If `sent` holds ten messages, nine are ignored, as `task` has its
  // own and perhaps newer state of them.
  const messages = sent.messages.filter(({ id }) => id === messageId)
  return { ...task, thinkingLevel, model, updatedAt, status: 'running', messages: [...task.messages, ...messages] }
}

/** Whether anything of the model has followed the user's last words. */
const hasAnswer = ({ messages }: AITask): boolean =>
  messages.findLast(({ type }) => type !== 'error' && type !== 'system' && type !== 'thought')?.type !== 'user'
