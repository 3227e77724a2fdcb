import { resolveLocalPrincipalId } from '../../../common/apps/account'
import { EXECUTOR_ENVIRONMENT } from '../../../common/apps/executor-contract'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { getCurrentAuthProfile } from '../../account/current-profile'
import { createContentOutputApplier } from '../../apps/bridge/content-output-applier'
import { type ExecutorProgram, findExecutor } from '../../apps/executor/executor-process'
import { pageSettings } from '../../config/endpoints'
import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import type { SessionManager } from '../../sessions/session-manager'
import { runtimeResourcesRoot } from '../../store/resources'
import type { AppBootstrapContext } from './context'

/** From here on, the runs that the queue starts really run. */
export const startAppRuns = (context: AppBootstrapContext): Promise<void> =>
  context.actuatorServer.start(() => executorProgram(context))

/** Asked for each run: the managed Python may have been made since the last one. */
function executorProgram({ digitalHumanRuntimeService }: AppBootstrapContext): ExecutorProgram {
  const { accountKey, accountIv } = pageSettings()
  const python = digitalHumanRuntimeService?.runtimeService.pythonEnvironment.readManifest('default')
  return {
    ...findExecutor(runtimeResourcesRoot(), desktopShell().app.appPath),
    environment: {
      [EXECUTOR_ENVIRONMENT.key]: accountKey,
      [EXECUTOR_ENVIRONMENT.iv]: accountIv,
      ...(python?.status === 'ready' && { [EXECUTOR_ENVIRONMENT.python]: python.pythonPath }),
    },
  }
}

/** Results go to the conversations that started their runs, and the end of a conversation ends its runs. */
export function connectAppRunsToSessions(
  context: AppBootstrapContext,
  sessions: SessionManager,
  content: WorkspaceContentSessionService,
): void {
  const { sessionBridge, workspaceBridgeService } = context
  const principalId = () => resolveLocalPrincipalId(getCurrentAuthProfile())
  workspaceBridgeService.setContentOutputApplier(createContentOutputApplier(sessions, content, principalId))
  sessionBridge.setSessionManager(sessions)
  sessionBridge.setCancelHandler(taskId => workspaceBridgeService.cancelApp(taskId))
}
