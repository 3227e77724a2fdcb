/*
 * Supplies the callbacks through which the session layer reaches the partner services without
 * importing them. Preparing a session or a turn follows one path: find the partner's code, make
 * sure that its role is in place, then ask the digital human runtime. Sessions that belong to no
 * digital human are mostly turned away early with undefined. The remaining hooks pass questions on
 * to the service that knows the answer.
 */
import type { WorkspaceTaskTrackingService } from '../../partners/tasks/workspace-task-tracking-service'
import type { SessionIdentity, SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import { AppStorageInitializer, getAppStorageLayout } from '../../store/storage-layout'
import { isProductDigitalHumanContext } from '../../tools/workspace-server/workspace-tool-server'
import type { AppBootstrapContext, PartnerServices } from './context'
import { resolveWorkspaceCode } from './workspace-code'

/** How sessions reach their partner's role, memory and apps. */
export function createSessionRuntimeHooks(
  { workspaceBridgeService, appCatalogService }: AppBootstrapContext,
  {
    digitalHumanRuntimeService: runtime,
    workspaceSessionService: partners,
    digitalHumanTemplateService: roles,
    aiSessionService,
  }: PartnerServices,
  tasks: Pick<WorkspaceTaskTrackingService, 'buildTaskContextSummary'>,
) {
  const { runtimeService } = runtime
  const storage = new AppStorageInitializer(getAppStorageLayout())
  // Runs for sessions and again for turns, so both calls must tolerate being repeated. Without a
  // code there is no partner and nothing to prepare.
  const ensureRole = (code: string | undefined) => {
    if (!code) return
    roles.ensureWorkspaceSkillAssets(code)
    roles.ensurePartnerRuntime(code)
  }
  return {
    isPartnerOfAccount: wkpCode => workspaceBridgeService.hasWorkspace(wkpCode),
    renewAccountModel: aiSessionService.renewAccountModel,
    writeRuntimeAudit: (event, payload) => runtimeService.writeAuditEvent(event, payload),

    // The folder is ensured for plain sessions too; only the role and the runtime session are kept
    // for digital humans.
    ensureRuntimeSession(session) {
      const { workspaceRootPath } = session
      storage.ensureWorkspaceRoot(workspaceRootPath)
      if (!isProductDigitalHumanContext(session)) return undefined
      ensureRole(resolveWorkspaceCode(workspaceBridgeService, session))
      return runtime.ensureSession(runtimeSession(session))
    },
    // Wider than the session hook: a turn with a partner code gets a policy even outside a digital
    // human context. Without a code, a digital human turn still gets one, with no extra sections,
    // and any other turn gets undefined.
    prepareTurnRuntimePolicy(turn) {
      const code = resolveWorkspaceCode(workspaceBridgeService, turn)
      if (!code && !isProductDigitalHumanContext(turn)) return undefined
      ensureRole(code)
      const extraPromptSections = code
        ? partners.getRuntimePromptExtraSections(code, turn.systemPromptAppendOverride)
        : []
      // Without a code this is falsy, and so is an empty summary; in both cases no section is
      // added. Otherwise the summary comes last, after the partner's own sections.
      const snapshot = code && tasks.buildTaskContextSummary(code, turn.sessionId)
      return runtime.prepareTurnPromptPolicy({
        ...runtimeSession(turn),
        userMessage: turn.message,
        extraPromptSections: snapshot ? [...extraPromptSections, snapshot] : extraPromptSections,
      })
    },
    writeRuntimeMemory(memory) {
      if (!isProductDigitalHumanContext(memory)) return undefined
      // Picks the four fields by name, so anything else on the memory object stays out of the
      // runtime.
      const { sessionId, kind, content, confidence } = memory
      return runtimeService.writeRuntimeMemory({ sessionId, kind, content, confidence })
    },
    // A missing code is returned as it is, without asking the catalog.
    getAppToolsetRevision({ businessWorkspaceCode: code }) {
      return code && appCatalogService.getWorkspaceRevision(code)
    },
  } satisfies Partial<SessionRuntimeHooks>
}

/**
 * Narrows a session to what the runtime takes and renames workspaceRootPath to workspaceRoot.
 */
const runtimeSession = ({ sessionId, workspaceId, workspaceRootPath: workspaceRoot }: SessionIdentity) => ({
  sessionId,
  workspaceId,
  workspaceRoot,
})
