import { shallow } from 'zustand/shallow'
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { SecurityAuditEvent } from '../../../common/config/permissions'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import type { AITaskStartConfig, FollowUpOptions, TaskPermissionResponse } from '../../shell/bridge/ai-bridge'
import type { AITask, AITaskUpdateEvent, TaskPermissionRequest } from '../../shell/bridge/task-records'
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
  isOpening: boolean
  /** A start or a further message is on its way to the main process. */
  isSending: boolean
  pendingPermissions: PendingRequests<TaskPermissionRequest>
  pendingQuestions: PendingRequests<UserInputRequest>
  /** In the order of their arrival. */
  securityAuditEventsBySessionId: Readonly<Record<string, readonly SecurityAuditEvent[]>>
}

/** What follows from the facts. */
export interface ShownState {
  isLoading: boolean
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
  /** Null after a failure, which `error` tells. */
  startTask(config: AITaskStartConfig): Promise<AITask | null>
  /** Sends into this conversation, whatever is open by then. Null after a failure, which `error` tells. */
  sendFollowUp(
    taskId: string,
    prompt: string,
    thinkingLevel?: ThinkingLevel,
    model?: string,
    attachments?: UploadDescriptor[],
    options?: FollowUpOptions,
  ): Promise<AITask | null>
  /** Stops the open conversation. Answers the texts that still waited for their turn; nobody has read them. */
  interruptCurrentTask(): Promise<string[]>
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
  isOpening: false,
  isSending: false,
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
  return {
    isLoading: facts.isListing || facts.isOpening || facts.isSending,
    permissionRequestBySessionId: permissions,
    userInputRequestsBySessionId: questions,
    permissionRequest: permissions[sessionId] ?? null,
    userInputRequest: questions[sessionId] ?? null,
    securityAuditEvents: securityAuditEventsBySessionId[sessionId] ?? NO_EVENTS,
  }
}

const keep = <Value>(before: Value | undefined, now: Value): Value => (before && shallow(before, now) ? before : now)

export const EMPTY_STATE: TaskFacts & ShownState = { ...NO_FACTS, ...showState(NO_FACTS) }
