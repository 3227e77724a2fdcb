/*
 * Connects the started services to the IPC channels that pages call. Windows and the session check
 * come first, then the channel families one after another, and at the end the observer for session
 * events and the tray. Most registrations simply receive their service from the context. Two
 * things are shared more widely: one AccountSessions instance answers both the guard and the AI
 * session channels, and the current profile is looked up through functions, so a change of account
 * needs no new registration.
 */
import { resolveAuthPrincipalId, resolveLocalPrincipalId } from '../../../common/apps/account'
import { pushes } from '../../../common/ipc/channels/pushes'
import { getCurrentAuthProfile } from '../../account/current-profile'
import { RememberedPassword } from '../../account/remembered-password'
import { sessionGuard } from '../../desktop/handle-family'
import { addSessionEventObserver } from '../../desktop/session-event-bridge'
import { registerAuthIpc } from '../../ipc/account/auth-ipc'
import { AccountSessions } from '../../ipc/account-sessions'
import { registerAiDialogIpc, registerAiSessionIpc } from '../../ipc/ai-session-ipc'
import { registerAssetIpc } from '../../ipc/apps/asset-ipc'
import { registerBrowserIpc } from '../../ipc/apps/browser-ipc'
import { registerDialogIpc } from '../../ipc/apps/dialog-ipc'
import { registerManifestCheckIpc } from '../../ipc/apps/manifest-check'
import { registerQueueIpc } from '../../ipc/apps/queue-ipc'
import { registerRunLogIpc } from '../../ipc/apps/run-log-ipc'
import { registerScheduledTaskIpc } from '../../ipc/apps/scheduled-task-ipc'
import { registerAppRunParamsIpc, registerSchemaIpc } from '../../ipc/apps/schema-ipc'
import { registerCliConnectorIpc } from '../../ipc/cli-connector-ipc'
import { registerWorkspaceContentIpc } from '../../ipc/content/content-ipc'
import { registerDigitalHumanRuntimeIpc, registerDigitalHumanTemplateIpc } from '../../ipc/digital-human-ipc'
import { registerFileIpc } from '../../ipc/files/file-ipc'
import { registerAiPlatformIpc } from '../../ipc/files/platform-ipc'
import { registerLegacyMainWindowIpc, registerMainIpc } from '../../ipc/main-window-ipc'
import { registerChannelIpc } from '../../ipc/partners/channel-ipc'
import { registerKnowledgeIpc } from '../../ipc/partners/knowledge-ipc'
import { registerMaterialIpc } from '../../ipc/partners/material-ipc'
import { registerRunnableAgentIpc } from '../../ipc/partners/runnable-agent-ipc'
import { registerWorkspaceTaskTrackingIpc } from '../../ipc/partners/task-tracking-ipc'
import { registerWorkspaceSessionIpc } from '../../ipc/partners/workspace-session-ipc'
import { registerDesktopSettingsIpc } from '../../ipc/system/desktop-settings-ipc'
import { registerSettingsIpc } from '../../ipc/system/settings-ipc'
import { registerSocketIpc } from '../../ipc/system/socket-ipc'
import { registerTabsBrowserIpc } from '../../ipc/system/tabs-browser-ipc'
import { registerUpdaterIpc } from '../../ipc/system/updater-ipc'
import { registerUtilityIpc } from '../../ipc/system/utility-ipc'
import { registerWorkspaceIpc } from '../../ipc/system/workspace-ipc'
import { registerWorkflowIpc } from '../../ipc/workflow-ipc'
import { registerWorkspaceBridgeIpc } from '../../ipc/workspace-bridge-ipc'
import type { StartedContext } from './context'

/**
 * Opens the door to the pages, in a fixed order. The window is created in the middle, and its page asks only after
 * everything is in place, since nothing here waits.
 */
export function registerPresentation(context: StartedContext): void {
  const { mainWindow, tabsBrowserWindow, workspaceBridgeService, aiSessionService, runnableAgentService } = context
  // Both windows are in the registry before the first channel opens, so a handler that looks one
  // up there finds it.
  context.windowRegistry.setMainWindow(mainWindow)
  context.windowRegistry.setTabsBrowserWindow(tabsBrowserWindow)
  // Asks the bridge at the time of the check, so the answer follows the workspaces it has then and
  // not those from the start.
  const accountSessions = new AccountSessions(wkpCode => workspaceBridgeService.hasWorkspace(wkpCode))
  // The guard is given its check before the session channels are registered, so none of them opens
  // without it. The arrow function also keeps check bound to its instance.
  sessionGuard.install(sessionId => accountSessions.check(sessionId))
  registerMainIpc(mainWindow)
  // The executor, the scheduled tasks and the gateway are the same instances that the browser,
  // schedule and partner channels below receive. What the auth channels do to them is therefore
  // visible there at once.
  registerAuthIpc({
    authService: context.authService,
    rememberedPassword: new RememberedPassword(context.fileAssetService),
    mainWindow,
    accountModel: aiSessionService,
    unattendedWork: {
      runQueues: context.queueAdapter,
      executor: context.actuatorServer,
      scheduler: context.schedulerAdapter,
      scheduledTasks: context.scheduledTaskService,
      gateway: context.gatewayService,
    },
  })
  registerSettingsIpc(context.settingsService)
  registerDialogIpc(mainWindow)
  registerWorkspaceIpc(context.workspaceService)
  registerRunLogIpc(context.runLogService)
  registerSchemaIpc(context.schemaService)
  registerManifestCheckIpc()
  registerAppRunParamsIpc(context.appRunParamsService)
  registerAssetIpc(context.assetUploadService)
  registerQueueIpc(context.executionService)
  registerScheduledTaskIpc(context.scheduledTaskService)
  registerUtilityIpc(context.utilityService)
  registerUpdaterIpc(context.updater)
  registerBrowserIpc(context.playwrightService, context.actuatorServer)
  registerSocketIpc(context.socketService)
  registerWorkspaceBridgeIpc(workspaceBridgeService)
  registerWorkflowIpc(context.workflowService, workspaceBridgeService)
  registerTabsBrowserIpc(tabsBrowserWindow)
  registerLegacyMainWindowIpc(mainWindow)
  registerAiDialogIpc()
  // This has to be the instance that the guard uses. A second one would keep the two from sharing
  // whatever it remembers about sessions.
  registerAiSessionIpc(aiSessionService, accountSessions)
  registerDesktopSettingsIpc(aiSessionService)
  registerCliConnectorIpc(context.cliConnectorService)
  // The principal is passed as a function because the account can change while the channels stay
  // open. An id taken here would go on naming whoever was signed in at registration.
  registerWorkspaceContentIpc(context.workspaceContentSessionService, context.eventBus, () =>
    resolveAuthPrincipalId(getCurrentAuthProfile()),
  )
  registerFileIpc({
    sessions: context.sessionManager,
    fileAssets: context.fileAssetService,
    workspaceContent: context.workspaceContentSessionService,
    // Uses the local principal, the same resolver with which createRepositories scopes the
    // workspace cache, the run logs and the scheduled tasks. Changing it on one side only would
    // let files and records disagree about their owner.
    getPrincipalId: () => resolveLocalPrincipalId(getCurrentAuthProfile()),
  })
  registerRunnableAgentIpc(runnableAgentService)
  registerWorkspaceSessionIpc(context.workspaceSessionService)
  registerChannelIpc(context.gatewayService)
  registerKnowledgeIpc(context.knowledgeLibrary)
  // Materials have no service of their own here: they go through the one that also serves the
  // partner sessions.
  registerMaterialIpc(context.workspaceSessionService)
  registerWorkspaceTaskTrackingIpc(context.workspaceTaskTrackingService)
  registerDigitalHumanTemplateIpc(context.digitalHumanTemplateService)
  registerDigitalHumanRuntimeIpc(context.digitalHumanRuntimeService)
  // One push may carry several events, and they are handled in their order. With a message event
  // followed by session_deleted, the agent service sees both, and only the second goes on to
  // interrupt task attempts.
  addSessionEventObserver((channel, _target, ...events) => {
    // Observers are called for other channels as well, whose arguments are not session events and
    // would be misread below.
    if (channel !== pushes.sessionEvent.channel) return
    for (const event of events) {
      runnableAgentService.handleSessionEvent(event)
      // A deleted session can no longer finish its work, so an attempt it had open would otherwise
      // stay open. The agent service hears of the deletion first.
      if (event.type === 'session_deleted') {
        context.workspaceTaskTrackingService.interruptAttemptsOfSession(event.sessionId)
      }
    }
  })
  registerAiPlatformIpc(context.sessionManager)
  // The tray gets the window last, when the channels its page relies on are registered.
  context.trayController.attachMainWindow(mainWindow)
}
