import { setSessionRuntimeHooks } from '../sessions/session-runtime-hooks'
import { keepDatabaseCopy } from '../store/rescue/keep-database-copy'
import { getAppStorageLayout } from '../store/storage-layout'
import { registerGlobalWorkspaceToolCallbacks } from '../tools/workspace-server/workspace-tool-callbacks'
import { connectAppRunsToSessions, startAppRuns } from './wiring/app-runs'
import type { AppBootstrapContext } from './wiring/context'
import { preparePython } from './wiring/digital-human-runtime'
import { createFileResourceHooks } from './wiring/file-resources'
import { connectMaterialsToContent } from './wiring/materials'
import { ensurePartnerFolders } from './wiring/partner-folders'
import { createPartnerServices, followAppChanges, refreshAccountModel } from './wiring/partners'
import { registerPresentation } from './wiring/register-presentation'
import { createSessionRuntimeHooks } from './wiring/runtime-hooks'
import { startSessionManager } from './wiring/session-manager'
import { contentHooks, contentToolCallbacks, startWorkspaceContent } from './wiring/workspace-content'
import { createWorkspaceToolCallbacks } from './wiring/workspace-tool-callbacks'

/** Making a Python keeps the machine busy for seconds, which the first window needs more. */
const PYTHON_AFTER_MS = 5_000

/** One line a step, each finished before the next begins. Nobody can ask the program before its services exist. */
export async function startServices(context: AppBootstrapContext): Promise<void> {
  ensurePartnerFolders(context.workspaceBridgeService)
  context.eventBus.initEventPipe()
  await context.flowchartWsServer.start()
  await startAppRuns(context)
  const content = await startWorkspaceContent(context)
  context.workspaceContentSessionService = content
  context.sessionManager = await startSessionManager()
  const partners = createPartnerServices(context, context.sessionManager)
  Object.assign(context, partners)
  connectAppRunsToSessions(context, context.sessionManager, content)
  followAppChanges(context, context.sessionManager)
  setSessionRuntimeHooks(createSessionRuntimeHooks(context, partners))
  setSessionRuntimeHooks(contentHooks(content))
  setSessionRuntimeHooks(createFileResourceHooks(content, partners, context.sessionManager))
  connectMaterialsToContent(partners.workspaceSessionService, content)
  registerGlobalWorkspaceToolCallbacks({
    ...createWorkspaceToolCallbacks(context, partners, context.sessionManager),
    ...contentToolCallbacks(content, context.sessionManager),
  })
  context.scheduledTaskService.setAiRuntime(partners)
  context.schedulerAdapter.init()
  registerPresentation(context)
  // Last, since by now everybody who listens to its events is there.
  context.outboxDispatcher.start()
  keepDatabaseCopy(getAppStorageLayout())
  void refreshAccountModel(partners)
  setTimeout(preparePython, PYTHON_AFTER_MS, partners.digitalHumanRuntimeService).unref()
}
