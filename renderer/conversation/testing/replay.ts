/*
 * Plays recorded session events into a conversation and writes the result as plain lines that a
 * test can compare. The usual path runs from replay, which feeds mapped events through the store's
 * own update handler, to turnsOf, which groups the task's messages into turns, and on to outline.
 * The store stands on stub operations that the caller can replace one by one, so a test names just
 * the answers it cares about. Each replay opens a store of its own and shares no state with
 * another.
 */
import { createStore } from 'zustand/vanilla'
import type { SessionEvent } from '../../../common/sessions/session-events'
import { mapDrellisEvent } from '../../shell/bridge/map-session-event'
import type { AITask } from '../../shell/bridge/task-records'
import { makeOptimisticMessage } from '../../shell/bridge/turn-message'
import { isInterruptedTaskStatus, isTerminalTaskStatus } from '../model/task-status'
import { buildConversationTimelineViews } from '../model/timeline'
import type { ConversationTimelineView, ConversationTurnView, TurnActivityView } from '../model/timeline-types'
import { buildConversationTurns } from '../model/turns'
import { type TaskBridge, taskStoreOver } from '../store/create-task-store'
import type { AITaskStore } from '../store/task-state'

/** A conversation before its first message. */
export const emptyTask = (id = 's1', fields: Partial<AITask> = {}): AITask => ({
  id,
  sessionId: id,
  workspaceId: 'w1',
  wkpCode: 'w1',
  agentId: 'w1',
  prompt: '',
  summary: '',
  status: 'completed',
  createdAt: '2026-03-05T08:00:00.000Z',
  updatedAt: '2026-03-05T08:00:00.000Z',
  messages: [],
  browserSessionEnabled: false,
  labels: [],
  source: 'local',
  ...fields,
})

/** A store whose operations answer what the test gives. */
export const openTaskStore = (bridge: Partial<TaskBridge> = {}, tell: (failure: string) => void = () => {}) =>
  createStore<AITaskStore>()(
    taskStoreOver(
      {
        // Subscribing does nothing and hands back an empty unsubscribe function. No update arrives
        // by itself, so a test passes updates to handleTaskUpdate, as replay does.
        onTaskUpdate: () => () => {},
        loadTasks: async () => [],
        loadTaskById: async () => null,
        startTask: async () => emptyTask(),
        // The answer holds the new prompt as its single message: earlier messages of the task are
        // replaced, not added to. A test that needs the history must pass its own sendFollowUp.
        sendFollowUp: async (task, prompt, _level, _model, _files, options) => ({
          ...task,
          messages: [makeOptimisticMessage(options?.departure?.messageId ?? '', prompt)],
        }),
        interruptTask: async () => {},
        deleteTask: async () => {},
        setTaskPermissionMode: async () => {},
        respondToPermission: async () => true,
        respondToUserInput: async () => true,
        getPendingPermissionRequests: async () => [],
        getPendingUserInputRequest: async () => null,
        ...bridge,
      },
      tell,
    ),
  )

/** The conversation that a list of session events makes, by the way that they take in the page. */
export function replay(events: readonly SessionEvent[]): AITask {
  // The first event names the conversation. An empty list gives undefined here, so the default id
  // 's1' applies.
  const task = emptyTask(events[0]?.sessionId)
  const store = openTaskStore()
  // The task has to be current before the first event is handled, because the result is read from
  // currentTask at the end.
  store.setState({ currentTask: task })
  const { handleTaskUpdate } = store.getState()
  for (const event of events) {
    // The mapper may give nothing for an event, and such an event is skipped.
    const update = mapDrellisEvent(event)
    if (update) handleTaskUpdate(update)
  }
  // An event that says nothing: text that is still held back comes before it.
  handleTaskUpdate({ taskId: task.id, sessionId: task.id, type: 'session_status_changed' })
  // Asks the store again, since a state object taken before the loop would not show the later
  // updates. Without a current task the blank one is returned.
  return store.getState().currentTask ?? task
}

/**
 * Needs just messages and status, so a test can pass a bare pair instead of a whole task. The
 * status decides whether the turns are built as ended or interrupted.
 */
export const turnsOf = ({ messages, status }: Pick<AITask, 'messages' | 'status'>): ConversationTurnView[] =>
  buildConversationTurns(buildConversationTimelineViews(messages), {
    isTerminal: isTerminalTaskStatus(status),
    isInterrupted: isInterruptedTaskStatus(status),
  })

/** What a reader sees of the turns, a line each. */
export const outline = (turns: readonly ConversationTurnView[]): string[] =>
  turns.flatMap(turn => [
    `user: ${turn.user?.content ?? '(nobody)'}${turn.user?.isPending ? ' (waits)' : ''}`,
    ...turn.activities.map(activity => `  - ${describeActivity(activity)}`),
    ...turn.responses.map(({ kind, content }) => `  ${kind === 'plan' ? 'plan' : 'answer'}: ${content}`),
    ...(turn.liveAnswer ? [`  answer: ${turn.liveAnswer.content}…`] : []),
    ...turn.todos.map(({ status, content }) => `  ${status}: ${content}`),
    ...turn.errors.map(({ content }) => `  error: ${content}`),
    ...(turn.isInterrupted ? ['  interrupted'] : []),
  ])

/**
 * A tool group becomes one line with its items joined by commas, each with its own mark: items A
 * and B, of which B failed, give "A, B (error)". Other kinds show their content, or the title when
 * content is null or undefined.
 */
function describeActivity(activity: TurnActivityView): string {
  if (activity.kind !== 'tool_group') return `${activity.kind}: ${activity.content ?? activity.title}${mark(activity)}`
  return activity.items.map(item => `${item.title}${mark(item)}`).join(', ')
}

/**
 * Joins what is out of the ordinary, in a fixed order: parent call, pending, status. Parent 't1',
 * pending and status 'error' give " (in t1)… (error)", while a plain success gives an empty text.
 */
const mark = ({ parentToolUseId, status, isPending }: ConversationTimelineView): string =>
  [parentToolUseId && ` (in ${parentToolUseId})`, isPending && '…', status && status !== 'success' && ` (${status})`]
    .filter(Boolean)
    .join('')
