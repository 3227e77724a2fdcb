import { shallow } from 'zustand/shallow'
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { SecurityAuditEvent } from '../../../common/config/permissions'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import type { AITaskStartConfig, TaskPermissionResponse } from '../../shell/bridge/ai-bridge'
import type { AITask, AITaskMessage, AITaskUpdateEvent, TaskPermissionRequest } from '../../shell/bridge/task-records'
import type { TurnOptions } from '../../shell/bridge/turn-message'
import type { MessageToPrepare, OutgoingMessage } from './outbox'
import { oldestRequests, type PendingRequests } from './pending-requests'

/** What the page knows of the conversations. */
export interface TaskFacts {
  /** The conversations of the loaded partner, the one used last first. Their `messages` are empty. */
  tasks: AITask[]
  /** The open conversation with its messages. Only the column that shows them may subscribe to it as a whole. */
  currentTask: AITask | null
  /** Conversations that were open before, so that they are there at once when the user comes back. */
  recentTasks: AITask[]
  loadedWorkspaceCode: string | null
  /** What the user has to know of the open conversation or the list, and doesn't see in the conversation. */
  error: string | null
  isListing: boolean
  /** The conversation that is being read, to be opened. */
  openingId: string | null
  /** Each opening and closing of a conversation begins another one. Only the newest decides what is open. */
  visit: number
  /** What the user has sent and the model may not have yet. Only the `Outbox` changes it. */
  outgoing: readonly OutgoingMessage[]
  pendingPermissions: PendingRequests<TaskPermissionRequest>
  pendingQuestions: PendingRequests<UserInputRequest>
  /** In the order of their arrival. */
  securityAuditEventsBySessionId: Readonly<Record<string, readonly SecurityAuditEvent[]>>
}

/** What follows from the facts. */
export interface ShownState {
  isLoading: boolean
  /** The message on screen that is still being prepared. Until it is sent, no conversation holds it. */
  preparing: OutgoingMessage | null
  /** What each conversation asks the user first. */
  permissionRequestBySessionId: Readonly<Record<string, TaskPermissionRequest>>
  userInputRequestsBySessionId: Readonly<Record<string, UserInputRequest>>
  /** The same of the open conversation. */
  permissionRequest: TaskPermissionRequest | null
  userInputRequest: UserInputRequest | null
  securityAuditEvents: readonly SecurityAuditEvent[]
}

export interface TaskActions {
  /** Begins to follow all conversations, for as long as the page lives. */
  ensureEventSubscription(): void
  handleTaskUpdate(event: AITaskUpdateEvent): void
  /** Loads the partner's list of conversations. */
  loadTasks(wkpCode: string): Promise<void>
  /** Opens a conversation; null when there is none, or its partner isn't known. */
  loadTaskById(taskId: string, wkpCode?: string): Promise<AITask | null>
  /** Closes the open conversation. The page is then ready for a new one. */
  clearCurrentTask(): void
  /** Shows a message before anything is asked of the main process. It is sent by one of the next two, or given back. */
  prepareMessage(message: MessageToPrepare): OutgoingMessage
  /** Gives back a message that is still being prepared and will not be sent. */
  giveBack(message: OutgoingMessage): void
  /** Null when the message was called back, and after a failure, which `error` tells. */
  startTask(config: AITaskStartConfig, message?: OutgoingMessage): Promise<AITask | null>
  /** The same, into this conversation, whatever is open by then. */
  sendFollowUp(
    taskId: string,
    prompt: string,
    thinkingLevel?: ThinkingLevel,
    model?: string,
    attachments?: UploadDescriptor[],
    options?: TurnOptions,
    message?: OutgoingMessage,
  ): Promise<AITask | null>
  /**
   * Stops what is shown as going on: a message that is being prepared, or the turn of the open conversation. Answers the
   * messages that nobody has read and that this page knows only from the transcript.
   */
  interruptCurrentTask(): Promise<AITaskMessage[]>
  /** A conversation that could not be deleted comes back, with a notice. */
  deleteTask(taskId: string): Promise<void>
  // These three reject when the main process refuses, and then change nothing.
  setTaskPermissionMode(sessionId: string, mode: PermissionMode): Promise<void>
  respondToPermission(response: TaskPermissionResponse): Promise<void>
  respondToUserInput(
    sessionId: string,
    requestId: string,
    response: Omit<UserInputResponse, 'requestId'>,
  ): Promise<void>
}

export type AITaskStore = TaskFacts & ShownState & TaskActions

const NO_FACTS: TaskFacts = {
  tasks: [],
  currentTask: null,
  recentTasks: [],
  loadedWorkspaceCode: null,
  error: null,
  isListing: false,
  openingId: null,
  visit: 0,
  outgoing: [],
  pendingPermissions: {},
  pendingQuestions: {},
  securityAuditEventsBySessionId: {},
}

const NO_EVENTS: readonly SecurityAuditEvent[] = []

/** Maps that have the same entries as before stay the same objects. */
export function showState(facts: TaskFacts, before?: ShownState): ShownState {
  const { currentTask, pendingPermissions, pendingQuestions, securityAuditEventsBySessionId } = facts
  const sessionId = currentTask?.sessionId ?? ''
  const permissions = keep(before?.permissionRequestBySessionId, oldestRequests(pendingPermissions))
  const questions = keep(before?.userInputRequestsBySessionId, oldestRequests(pendingQuestions))
  const preparing = facts.outgoing.find(message => isPreparedOnScreen(message, facts)) ?? null
  return {
    isLoading: facts.isListing || facts.openingId !== null || preparing !== null,
    preparing,
    permissionRequestBySessionId: permissions,
    userInputRequestsBySessionId: questions,
    permissionRequest: permissions[sessionId] ?? null,
    userInputRequest: questions[sessionId] ?? null,
    securityAuditEvents: securityAuditEventsBySessionId[sessionId] ?? NO_EVENTS,
  }
}

/** One that was written below a greeting belongs to that greeting, and not to the next one. */
const isPreparedOnScreen = (
  { stage, taskId, visit }: OutgoingMessage,
  { currentTask, visit: now }: TaskFacts,
): boolean => stage === 'preparing' && (currentTask ? taskId === currentTask.id : visit === now)

const keep = <Value>(before: Value | undefined, now: Value): Value => (before && shallow(before, now) ? before : now)

export const EMPTY_STATE: TaskFacts & ShownState = { ...NO_FACTS, ...showState(NO_FACTS) }
