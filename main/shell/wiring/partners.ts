/*
 * Builds the services around the partners as one graph whose members need each other, then keeps
 * sessions current with the account. Some links run backwards: either a setter adds them once both
 * sides exist, or an arrow function reads a constant that is declared further down and so may only
 * be called after the graph is finished. The two functions that follow work on the finished graph:
 * one passes changes in the app catalog on to sessions, the other asks for the account's model.
 * Both log a failure instead of handing it to their caller.
 */
import { getCurrentAuthProfile } from '../../account/current-profile'
import { HttpRequestClient } from '../../cloud/cloud-http-client'
import { log } from '../../logging/product-log'
import { createRunnableAgentService } from '../../partners/agents/create-runnable-agent-service'
import { createAiSessionService } from '../../partners/facade/ai-session-service'
import { createSourceScopeGateway } from '../../partners/facade/source-scope'
import type { WorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import { createWorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import { DigitalHumanTemplateService } from '../../role-templates/template-service'
import type { SessionManager } from '../../sessions/session-manager'
import { runtimeResourcesRoot } from '../../store/resources'
import { timeSlices } from '../../store/time-slices'
import type { AppBootstrapContext, PartnerServices } from './context'
import { createDigitalHumanRuntime, pythonDefaults } from './digital-human-runtime'
import { createKnowledgeLibrary } from './knowledge'
import { resolveWorkspaceCodeByRoot } from './workspace-code'

/** The partners, and what they need of each other: sessions, roles, profiles and small agents. */
export function createPartnerServices(context: AppBootstrapContext, sessions: SessionManager): PartnerServices {
  const { databaseRuntime: database, fileAssetService: files, workspaceBridgeService: workspaces } = context
  // The lookup runs again at each call, so a folder resolves against the workspaces known at that
  // moment. Agents and the source scope gateway share it and therefore agree on the partner of a
  // folder.
  const findPartnerCode = (folder: string) => resolveWorkspaceCodeByRoot(workspaces, folder)

  const cloud = new HttpRequestClient()
  const aiSessionService = createAiSessionService({
    sessions,
    files,
    cloud,
    appRuns: context.sessionBridge,
    resourcesRoot: runtimeResourcesRoot(),
  })
  aiSessionService.ensureOfficialConnectorSources()
  const runnableAgentService = createRunnableAgentService({
    database,
    files,
    sessions: aiSessionService,
    profile: getCurrentAuthProfile,
    findPartnerCode,
    // Must not be called while the services are still being built: workspaceSessionService is
    // declared below, and reading it earlier throws a ReferenceError. The return type is written
    // out because that constant's own initializer uses this agent service, and inferring the type
    // would go round in a circle.
    partners: (): WorkspaceSessionService => workspaceSessionService,
  })
  const digitalHumanRuntimeService = createDigitalHumanRuntime(context, {
    get: slug => runnableAgentService.getAgent(slug),
  })
  const { runtimeService } = digitalHumanRuntimeService
  // The runtime needs the agent service for its lookup by slug, so the runner can only be handed
  // back after both exist.
  runnableAgentService.setRuntimeRunner(runtimeService)
  const workspaceSessionService = createWorkspaceSessionService({
    database,
    files,
    workspaces,
    agents: runnableAgentService,
    sessions: aiSessionService,
    // This also reads a constant from further down. It works as long as
    // createWorkspaceSessionService merely keeps the function and does not call it during
    // construction.
    ensurePartnerRuntime: wkpCode => digitalHumanTemplateService.ensurePartnerRuntime(wkpCode),
    runtimeHome: runtimeService.runtimeHome,
    pythonDefaults: pythonDefaults(),
  })
  // The session service was an argument to workspaceSessionService, so it receives this gateway
  // and the next one afterwards. Until these two calls it has neither.
  aiSessionService.setProductTaskWorkspaceGateway(workspaceSessionService)
  aiSessionService.setSourceScopeGateway(createSourceScopeGateway(findPartnerCode, workspaceSessionService))
  const knowledgeLibrary = createKnowledgeLibrary(context, { workspaceSessionService, digitalHumanRuntimeService })
  // The written type breaks the same kind of circle: the callback above mentions this constant,
  // and its constructor takes the service that holds the callback.
  const digitalHumanTemplateService: DigitalHumanTemplateService = new DigitalHumanTemplateService({
    partners: workspaceSessionService,
    agents: runnableAgentService,
    scheduledTasks: context.scheduledTaskService,
    knowledge: knowledgeLibrary,
    files,
    auditLog: runtimeService.auditLog,
    pythonRef: runtimeService.pythonEnvironment.defaultRef(),
  })
  return {
    aiSessionService,
    runnableAgentService,
    digitalHumanRuntimeService,
    workspaceSessionService,
    knowledgeLibrary,
    digitalHumanTemplateService,
  }
}

/** Open conversations go on with the apps that they know, and say that there are newer ones. */
export function followAppChanges(context: AppBootstrapContext, sessions: SessionManager): void {
  context.workspaceService.on('workspaceAppsChanged', async ({ wkpCodes, revisions, reason }) => {
    // The caches of the changed workspaces go before the first await, so whatever runs during the
    // pauses below no longer finds the old entries.
    for (const wkpCode of wkpCodes) context.appCatalogService.clearCache(wkpCode)
    log.info('[native-app-router] workspace APP catalog changed; router caches invalidated', { wkpCodes, revisions })
    try {
      const pause = timeSlices()
      for (const [wkpCode, change] of Object.entries(revisions)) {
        await pause()
        // The change is spread after the reason, so a reason of its own would win over the general
        // one.
        const staleCount = await sessions.markWorkspaceAppToolsetsStale(wkpCode, { reason, ...change })
        const message = '[workspace-app-runtime] marked sessions stale after APP catalog change'
        if (staleCount > 0) log.info(message, { wkpCode, staleCount, ...change })
      }
    } catch (error) {
      // The listener is async, so a throw would end as a rejected promise that the emitter does
      // not wait for. Catching it here keeps it from going unhandled.
      log.warn('[workspace-app-runtime] failed to mark sessions stale', error instanceof Error ? error.message : error)
    }
  })
}

/** The account's language model may have changed since the last start. Without a connection the stored one stays. */
export async function refreshAccountModel({ aiSessionService }: PartnerServices): Promise<void> {
  try {
    await aiSessionService.ensureServerManagedLlmConnection('app-bootstrap')
  } catch (error) {
    // The promise resolves after a failure too, so a caller may await this during the start
    // without a catch.
    const reason = error instanceof Error ? error.message : error
    log.error('[cloud-llm-main] app-bootstrap managed LLM bootstrap failed:', reason)
  }
}
