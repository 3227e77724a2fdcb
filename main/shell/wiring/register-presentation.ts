import { resolveAuthPrincipalId, resolveLocalPrincipalId } from '../../../common/apps/account'
import { pushes } from '../../../common/ipc/channels/pushes'
import { getCurrentAuthProfile } from '../../account/current-profile'
import { RememberedPassword } from '../../account/remembered-password'
import { addSessionEventObserver } from '../../desktop/session-event-bridge'
import { registerAuthIpc } from '../../ipc/account/auth-ipc'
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
import { log } from '../../logging/product-log'
import type { AppBootstrapContext, LateServices } from './context'

interface Step {
  /** Without one of these services the step is left out, and its channels have no handler. */
  needs: readonly string[]
  register: (context: AppBootstrapContext) => void
}

const step = <Name extends keyof LateServices>(
  needs: readonly Name[],
  register: (context: AppBootstrapContext & Pick<LateServices, Name>) => void,
  // `registerPresentation` looks for the services before it calls.
): Step => ({ needs, register: register as Step['register'] })

// The order is fixed. The window is created in the middle, and its page asks only after everything is in place,
// since nothing here waits.
const STEPS: readonly Step[] = [
  step([], ({ windowRegistry, mainWindow, tabsBrowserWindow }) => {
    windowRegistry.setMainWindow(mainWindow)
    windowRegistry.setTabsBrowserWindow(tabsBrowserWindow)
  }),
  step([], ({ mainWindow }) => registerMainIpc(mainWindow)),
  step([], context =>
    registerAuthIpc({
      authService: context.authService,
      rememberedPassword: new RememberedPassword(context.fileAssetService),
      mainWindow: context.mainWindow,
      accountModel: context.aiSessionService,
      unattendedWork: {
        runQueues: context.queueAdapter,
        executor: context.actuatorServer,
        scheduler: context.schedulerAdapter,
        scheduledTasks: context.scheduledTaskService,
        gateway: context.gatewayService,
      },
    }),
  ),
  step([], ({ settingsService }) => registerSettingsIpc(settingsService)),
  step([], ({ mainWindow }) => registerDialogIpc(mainWindow)),
  step([], ({ workspaceService }) => registerWorkspaceIpc(workspaceService)),
  step([], ({ runLogService }) => registerRunLogIpc(runLogService)),
  step([], ({ schemaService }) => registerSchemaIpc(schemaService)),
  step([], registerManifestCheckIpc),
  step([], ({ appRunParamsService }) => registerAppRunParamsIpc(appRunParamsService)),
  step([], ({ assetUploadService }) => registerAssetIpc(assetUploadService)),
  step([], ({ executionService }) => registerQueueIpc(executionService)),
  step([], ({ scheduledTaskService }) => registerScheduledTaskIpc(scheduledTaskService)),
  step([], ({ utilityService }) => registerUtilityIpc(utilityService)),
  step([], ({ updater }) => registerUpdaterIpc(updater)),
  step([], ({ playwrightService, actuatorServer }) => registerBrowserIpc(playwrightService, actuatorServer)),
  step([], ({ socketService }) => registerSocketIpc(socketService)),
  step([], ({ workspaceBridgeService }) => registerWorkspaceBridgeIpc(workspaceBridgeService)),
  step([], ({ workflowService, workspaceBridgeService }) =>
    registerWorkflowIpc(workflowService, workspaceBridgeService),
  ),
  step([], ({ tabsBrowserWindow }) => registerTabsBrowserIpc(tabsBrowserWindow)),
  step([], ({ mainWindow }) => registerLegacyMainWindowIpc(mainWindow)),
  step([], registerAiDialogIpc),
  step(['aiSessionService'], ({ aiSessionService, workspaceBridgeService: partners }) =>
    registerAiSessionIpc(aiSessionService, wkpCode => partners.hasWorkspace(wkpCode)),
  ),
  step(['aiSessionService'], ({ aiSessionService }) => registerDesktopSettingsIpc(aiSessionService)),
  step(['cliConnectorService'], ({ cliConnectorService }) => registerCliConnectorIpc(cliConnectorService)),
  step(['workspaceContentSessionService'], ({ workspaceContentSessionService, eventBus }) =>
    registerWorkspaceContentIpc(workspaceContentSessionService, eventBus, () =>
      resolveAuthPrincipalId(getCurrentAuthProfile()),
    ),
  ),
  step(['sessionManager', 'workspaceContentSessionService'], context =>
    registerFileIpc({
      sessions: context.sessionManager,
      fileAssets: context.fileAssetService,
      workspaceContent: context.workspaceContentSessionService,
      getPrincipalId: () => resolveLocalPrincipalId(getCurrentAuthProfile()),
    }),
  ),
  step(['runnableAgentService'], ({ runnableAgentService }) => registerRunnableAgentIpc(runnableAgentService)),
  step(['workspaceSessionService'], ({ workspaceSessionService }) =>
    registerWorkspaceSessionIpc(workspaceSessionService),
  ),
  step(['gatewayService'], ({ gatewayService }) => registerChannelIpc(gatewayService)),
  step(['knowledgeLibrary'], ({ knowledgeLibrary }) => registerKnowledgeIpc(knowledgeLibrary)),
  step(['workspaceSessionService'], ({ workspaceSessionService }) => registerMaterialIpc(workspaceSessionService)),
  step(['workspaceTaskTrackingService'], ({ workspaceTaskTrackingService }) =>
    registerWorkspaceTaskTrackingIpc(workspaceTaskTrackingService),
  ),
  step(['digitalHumanTemplateService'], ({ digitalHumanTemplateService }) =>
    registerDigitalHumanTemplateIpc(digitalHumanTemplateService),
  ),
  step(['digitalHumanRuntimeService'], ({ digitalHumanRuntimeService }) =>
    registerDigitalHumanRuntimeIpc(digitalHumanRuntimeService),
  ),
  step(['runnableAgentService'], ({ runnableAgentService }) => {
    addSessionEventObserver((channel, _target, ...events) => {
      if (channel !== pushes.sessionEvent.channel) return
      for (const event of events) runnableAgentService.handleSessionEvent(event)
    })
  }),
  step(['sessionManager'], ({ sessionManager }) => registerAiPlatformIpc(sessionManager)),
  step([], ({ trayController, mainWindow }) => trayController.attachMainWindow(mainWindow)),
]

/** Opens the door to the pages. */
export function registerPresentation(context: AppBootstrapContext): void {
  const missing = new Set<string>()
  for (const { needs, register } of STEPS) {
    const absent = needs.filter(name => !Reflect.get(context, name))
    if (absent.length === 0) register(context)
    for (const name of absent) missing.add(name)
  }
  if (missing.size > 0) log.warn('[presentation] channels without a handler, missing:', [...missing].join(', '))
}
