/*
 * Brings the services up in one fixed order and writes them into the shared context as they come
 * to exist. The services come first, then the hooks and tool callbacks that let conversations
 * reach them, then the handlers for the pages, and at the end the work that nobody waits for.
 * Later steps read what earlier ones have put into the context, so moving a line can hand a step
 * an empty field. A step that throws ends the start there, and the caller gets the error.
 */
import { pushes } from '../../common/ipc/channels/pushes'
import { removeSessionLeftovers } from '../config/sessions/session-leftovers'
import { announceProxy } from '../desktop/announce-proxy'
import { pushToWindows } from '../desktop/push'
import { clearTemporaryFolders } from '../environments/temporary-folders'
import { limitLogs } from '../logging/log-limit'
import { removeAbandonedTemporaryFolders } from '../role-templates/folders'
import { type ServiceHooks, setSessionRuntimeHooks } from '../sessions/session-runtime-hooks'
import { DAMAGED, needsNewStart, onDamage } from '../store/damage'
import { onWaitingForRoom } from '../store/full-disk'
import { keepDatabaseCopy } from '../store/rescue/keep-database-copy'
import { getAppStorageLayout } from '../store/storage-layout'
import {
  registerGlobalWorkspaceToolCallbacks,
  type WorkspaceToolCallbacks,
} from '../tools/workspace-server/workspace-tool-callbacks'
import { connectAppRunsToSessions, startAppRuns } from './wiring/app-runs'
import { connectorHooks, startConnectors } from './wiring/connectors'
import type { AppBootstrapContext } from './wiring/context'
import { preparePython } from './wiring/digital-human-runtime'
import { createFileResourceHooks } from './wiring/file-resources'
import { createGateway } from './wiring/gateway'
import { failInterruptedImports, rereadDocuments } from './wiring/knowledge'
import { connectMaterialsToContent } from './wiring/materials'
import { ensurePartnerFolders } from './wiring/partner-folders'
import { createPartnerServices, followAppChanges, refreshAccountModel } from './wiring/partners'
import { registerPresentation } from './wiring/register-presentation'
import { createSessionRuntimeHooks } from './wiring/runtime-hooks'
import { startSessionManager } from './wiring/session-manager'
import { startTaskTracking, taskHooks, taskToolCallbacks } from './wiring/task-tracking'
import { workflowToolCallbacks } from './wiring/workflows'
import { contentHooks, contentToolCallbacks, startWorkspaceContent } from './wiring/workspace-content'
import { createWorkspaceToolCallbacks } from './wiring/workspace-tool-callbacks'

/** Making a Python and copying large files keep the machine busy for seconds, which the first window needs more. */
const HEAVY_WORK_AFTER_MS = 5_000

/** One line a step, each finished before the next begins. Nobody can ask the program before its services exist. */
export async function startServices(context: AppBootstrapContext): Promise<void> {
  ensurePartnerFolders(context.workspaceBridgeService)
  context.eventBus.initEventPipe()
  // Both listeners are set before the larger services start, so that trouble with the disk or the
  // database during the start is reported too.
  onWaitingForRoom(() => pushToWindows(pushes.diskFull))
  onDamage(() => pushToWindows(pushes.databaseDamaged))
  await context.flowchartWsServer.start()
  await startAppRuns(context)
  const content = await startWorkspaceContent(context)
  context.workspaceContentSessionService = content
  // Until this assignment the quit skips the sessions, since it reaches the manager through an
  // optional field.
  context.sessionManager = await startSessionManager()
  const partners = createPartnerServices(context, context.sessionManager)
  // The partner services also go into the context, for the steps below that get only the context
  // and not `partners`.
  Object.assign(context, partners)
  const tasks = startTaskTracking(context)
  context.workspaceTaskTrackingService = tasks
  context.cliConnectorService = startConnectors(partners)
  context.gatewayService = createGateway(context, partners, context.sessionManager)
  connectAppRunsToSessions(context, context.sessionManager, content)
  followAppChanges(context, context.sessionManager)
  // Where two groups define the same hook, the later one wins. The `satisfies` lets the compiler
  // report a hook that the type requires and no group provides.
  setSessionRuntimeHooks({
    ...createSessionRuntimeHooks(context, partners, tasks),
    ...contentHooks(content),
    ...taskHooks(tasks, content),
    ...connectorHooks(context, context.cliConnectorService),
    ...createFileResourceHooks(content, partners, context.sessionManager),
  } satisfies ServiceHooks)
  connectMaterialsToContent(partners.workspaceSessionService, content)
  // `Required` turns the optional callbacks into required ones for the compiler, so a tool without
  // a service is found at build time.
  registerGlobalWorkspaceToolCallbacks({
    ...createWorkspaceToolCallbacks(context, partners, context.sessionManager),
    ...taskToolCallbacks(context, tasks),
    ...contentToolCallbacks(content, context.sessionManager),
    ...workflowToolCallbacks(context, partners.digitalHumanRuntimeService, context.sessionManager),
  } satisfies Required<WorkspaceToolCallbacks>)
  context.scheduledTaskService.setAiRuntime(partners)
  // Comes after the line above, so the scheduler finds the AI services in place when it begins.
  context.schedulerAdapter.init()
  // Some services do without what they can't read. As long as nobody works yet, the rescue comes first.
  if (needsNewStart(getAppStorageLayout().databaseFile)) throw new Error(DAMAGED)
  // Reached only when the check above found no damage. The services are named once more because
  // their fields in the context may be empty by type, while the values here are known to be set.
  registerPresentation({
    ...context,
    ...partners,
    workspaceContentSessionService: content,
    workspaceTaskTrackingService: tasks,
    sessionManager: context.sessionManager,
    cliConnectorService: context.cliConnectorService,
    gatewayService: context.gatewayService,
  })
  // Not awaited, so the start doesn't depend on how long the owed results take.
  void context.sessionBridge.reportOwedResults()
  context.workflowService.resumeStoredRuns()
  // Last, since by now everybody who listens to its events is there.
  context.outboxDispatcher.start()
  keepDatabaseCopy(getAppStorageLayout())
  limitLogs()
  announceProxy()
  // This and the three calls below run beside each other and hold up nothing; the start is over
  // before they need to be.
  void refreshAccountModel(partners)
  void failInterruptedImports(partners)
  void removeAbandonedTemporaryFolders()
  void clearTemporaryFolders()
  // `unref` keeps a waiting timer from holding the process open, so a program that ends within
  // these five seconds simply skips the work.
  setTimeout(content.finishInterruptedDeliveries, HEAVY_WORK_AFTER_MS).unref()
  setTimeout(removeSessionLeftovers, HEAVY_WORK_AFTER_MS).unref()
  // The extra argument of `setTimeout` is passed on, so this calls `rereadDocuments(partners)`
  // when the time is up.
  setTimeout(rereadDocuments, HEAVY_WORK_AFTER_MS, partners).unref()
  setTimeout(preparePython, HEAVY_WORK_AFTER_MS, partners.digitalHumanRuntimeService).unref()
}
