/*
 * Turns page requests about workspace tasks into service calls and pushes the service's changes to
 * the windows. Reads pass only the workspace code and their arguments. Each command also carries a
 * context built in the main process, which names the current account's principal and marks the
 * command as given directly by the user.
 */
import { resolveLocalPrincipalId } from '../../../common/apps/account'
import { taskTracking } from '../../../common/ipc/channels/partners'
import { pushes } from '../../../common/ipc/channels/pushes'
import { getCurrentAuthProfile } from '../../account/current-profile'
import { handleFamily } from '../../desktop/handle-family'
import { pushToWindows } from '../../desktop/push'
import type {
  TaskCommandContext,
  WorkspaceTaskTrackingService,
} from '../../partners/tasks/workspace-task-tracking-service'

/** Who gives a command is never taken from the page. */
const byUser = (workspaceId: string, sessionId?: string): TaskCommandContext => ({
  principalId: resolveLocalPrincipalId(getCurrentAuthProfile()),
  workspaceId,
  sessionId,
  directUser: true,
})

export function registerWorkspaceTaskTrackingIpc(service: WorkspaceTaskTrackingService): void {
  handleFamily(taskTracking, {
    // A page may leave the query out; the service then gets an empty one.
    list: (_context, code, query) => service.listTasks(code, query ?? {}),
    get: (_context, code, taskId) => service.getTask(code, taskId),
    create: (_context, code, input, sessionId) => service.createTask(byUser(code, sessionId), input),
    attachWorkset: (_context, code, input) => service.attachWorkset(byUser(code), input),
    detachWorkset: (_context, code, input) => service.detachWorkset(byUser(code), input),
    setOutputRequirement: (_context, code, input) => service.setOutputRequirement(byUser(code), input),
    // Starting and continuing take the session from the input, while create gets it as an argument
    // of its own. The remaining commands name no session, so their context has sessionId
    // undefined.
    start: (_context, code, input) => service.startTask(byUser(code, input.sessionId), input),
    continue: (_context, code, input) => service.continueTask(byUser(code, input.sessionId), input),
    answerAttempt: (_context, code, input) => service.answerWaitingAttempt(byUser(code), input),
    stopAttempt: (_context, code, input) => service.stopAttempt(byUser(code), input),
    pause: (_context, code, taskId) => service.pauseTask(byUser(code), taskId),
    complete: (_context, code, input) => service.completeTask(byUser(code), input),
    reopen: (_context, code, taskId) => service.reopenTask(byUser(code), taskId),
    archive: (_context, code, taskId) => service.archiveTask(byUser(code), taskId),
  })
  // Windows hear of a change through this event, not through a handler's reply, so windows other
  // than the asking one can follow it too.
  service.on('changed', change => pushToWindows(pushes.workspaceTaskTrackingChanged, change))
}
