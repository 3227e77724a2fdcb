/*
 * Works out which facts change with one event and returns just those. Streamed text takes a short
 * path that changes the open conversation alone. Other events go through `changeTask`, and the
 * pending requests and audit events are then worked out from the same old facts.
 */
import type { AITaskUpdateEvent } from '../../shell/bridge/task-records'
import { applyEventToTask, isStreamedPiece } from './apply-event'
import { removePendingRequestsForSession, setPendingRequestForSession } from './pending-requests'
import { changeTask, listFirst } from './task-places'
import type { TaskFacts } from './task-state'

/** What an event changes in all that the page knows. */
export function applyUpdate(facts: TaskFacts, event: AITaskUpdateEvent): Partial<TaskFacts> {
  const { currentTask } = facts
  if (isStreamedPiece(event)) {
    // Other conversations are read anew when they are opened.
    if (currentTask?.id !== event.sessionId) return {}
    return { currentTask: applyEventToTask(currentTask, event) }
  }
  const places = changeTask(facts, event.sessionId, task => applyEventToTask(task, event))
  const open = places.currentTask
  // An open conversation that the event has changed but the list lacks is put into the list. If it
  // is the same object as before, the event didn't change it and the list needs nothing.
  const isListed = !open || open === currentTask || places.tasks.some(({ id }) => id === open.id)
  return {
    ...places,
    ...(!isListed && { tasks: listFirst({ ...facts, ...places }, open) }),
    ...applyToPermissions(facts, event),
    ...applyToQuestions(facts, event),
    ...applyToAudit(facts, event),
  }
}

function applyToPermissions(
  { pendingPermissions }: TaskFacts,
  { sessionId, permissionRequest }: AITaskUpdateEvent,
): Partial<TaskFacts> {
  // `undefined` means that the event says nothing about permissions, while `null` takes away those
  // that wait in this conversation.
  if (permissionRequest === undefined) return {}
  return {
    pendingPermissions: permissionRequest
      ? setPendingRequestForSession(pendingPermissions, sessionId, permissionRequest)
      : removePendingRequestsForSession(pendingPermissions, sessionId),
  }
}

function applyToQuestions(
  { pendingQuestions }: TaskFacts,
  { sessionId, userInputRequest, userInputResolved }: AITaskUpdateEvent,
): Partial<TaskFacts> {
  // As with permissions, except that `userInputResolved` can name the one question that was
  // answered, so that a newer one stays.
  if (userInputRequest === undefined) return {}
  return {
    pendingQuestions: userInputRequest
      ? setPendingRequestForSession(pendingQuestions, sessionId, userInputRequest)
      : removePendingRequestsForSession(pendingQuestions, sessionId, userInputResolved?.requestId),
  }
}

function applyToAudit(
  { securityAuditEventsBySessionId: events }: TaskFacts,
  { sessionId, securityAuditEvent }: AITaskUpdateEvent,
): Partial<TaskFacts> {
  if (!securityAuditEvent) return {}
  // An audit event with a known id replaces the older one and moves to the end.
  const others = (events[sessionId] ?? []).filter(({ id }) => id !== securityAuditEvent.id)
  return { securityAuditEventsBySessionId: { ...events, [sessionId]: [...others, securityAuditEvent] } }
}
