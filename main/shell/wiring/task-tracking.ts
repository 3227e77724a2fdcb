/*
 * Creates the service that tracks tasks and their attempts and connects it to sessions from two
 * sides. The hooks let the session layer report on turns, and the tool callbacks let agents list
 * and read tasks of their own workspace.
 */
import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import { WorkspaceTaskTrackingService } from '../../partners/tasks/workspace-task-tracking-service'
import type { SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import type { WorkspaceToolCallbacks } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { AppBootstrapContext } from './context'
import { requireWorkspaceCode } from './workspace-code'

export function startTaskTracking({ databaseRuntime }: AppBootstrapContext): WorkspaceTaskTrackingService {
  const tasks = new WorkspaceTaskTrackingService(databaseRuntime)
  // Attempts still open at this point were left by an earlier run of the program. This must happen
  // before sessions start to work, as a later call would also interrupt live attempts.
  tasks.interruptOpenAttempts()
  return tasks
}

/** What a turn makes while its session works on a task belongs to the attempt's run. */
export const taskHooks = (tasks: WorkspaceTaskTrackingService, content: WorkspaceContentSessionService) =>
  ({
    getActiveWorkspaceTaskExecution: turn => tasks.getActiveExecutionForSession(turn.workspaceId, turn.sessionId),
    // An active attempt wins, and the content service is then not asked to begin a turn. It is
    // asked only when the lookup gives null or undefined.
    beginPersistentContentTurn: turn =>
      tasks.getActiveExecutionForSession(turn.workspaceId, turn.sessionId) ?? content.beginPersistentContentTurn(turn),
    finishActiveWorkspaceTaskAttempt: turn =>
      tasks.finishActiveAttemptForSession(turn.workspaceId, turn.sessionId, turn.outcome),
    bindWorkspaceTaskProviderTurn: turn => tasks.bindProviderTurn(turn),
  }) satisfies Partial<SessionRuntimeHooks>

export const taskToolCallbacks = (
  { workspaceBridgeService: folders }: Pick<AppBootstrapContext, 'workspaceBridgeService'>,
  tasks: WorkspaceTaskTrackingService,
) =>
  ({
    // The session id comes after the spread, so the one from the context replaces whatever the
    // query contains.
    taskList: (context, query) =>
      tasks.listTasks(requireWorkspaceCode(folders, context), { ...query, sessionId: context.sessionId }),
    // The code is taken from the context and not from the input, so the agent chooses a task id
    // but not the workspace.
    taskGet: (context, { taskId }) => tasks.getTask(requireWorkspaceCode(folders, context), taskId),
  }) satisfies WorkspaceToolCallbacks
