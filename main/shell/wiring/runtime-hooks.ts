import { appToolsetRevision } from '../../apps/workspaces/toolset-revision'
import type { SessionIdentity, SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import { AppStorageInitializer, getAppStorageLayout } from '../../store/storage-layout'
import { isProductDigitalHumanContext } from '../../tools/workspace-server/workspace-tool-server'
import type { AppBootstrapContext, PartnerServices } from './context'
import { resolveWorkspaceCode } from './workspace-code'

/** How sessions reach the services around them. What isn't here keeps the harmless default of the sessions. */
export function createSessionRuntimeHooks(
  { workspaceBridgeService }: AppBootstrapContext,
  { digitalHumanRuntimeService: runtime, workspaceSessionService: partners }: PartnerServices,
): Partial<SessionRuntimeHooks> {
  const { runtimeService } = runtime
  const storage = new AppStorageInitializer(getAppStorageLayout())
  return {
    writeRuntimeAudit: (event, payload) => runtimeService.writeAuditEvent(event, payload),

    ensureRuntimeSession(session) {
      const { workspaceRootPath } = session
      storage.ensureWorkspaceRoot(workspaceRootPath)
      if (!isProductDigitalHumanContext(session)) return undefined
      const hadRole = partners.findRuntimeTemplateInstall(workspaceRootPath) !== null
      const ensured = runtime.ensureSession(runtimeSession(session))
      const code = resolveWorkspaceCode(workspaceBridgeService, session)
      // The first conversation gives a partner its role, which begins with the agents that the partner has by then.
      if (code && !hadRole) {
        partners.syncRuntimeRoleAgentScopeForWorkspace(code, partners.get(code).enabledAgentSlugs)
      }
      return ensured
    },
    prepareTurnRuntimePolicy(turn) {
      const code = resolveWorkspaceCode(workspaceBridgeService, turn)
      if (!code && !isProductDigitalHumanContext(turn)) return undefined
      const extraPromptSections = code
        ? partners.getRuntimePromptExtraSections(code, turn.systemPromptAppendOverride)
        : []
      return runtime.prepareTurnPromptPolicy({
        ...runtimeSession(turn),
        userMessage: turn.message,
        extraPromptSections,
      })
    },
    writeRuntimeMemory(memory) {
      if (!isProductDigitalHumanContext(memory)) return undefined
      const { sessionId, kind, content, confidence } = memory
      return runtimeService.writeRuntimeMemory({ sessionId, kind, content, confidence })
    },
    getAppToolsetRevision({ businessWorkspaceCode: code }) {
      return code && appToolsetRevision(workspaceBridgeService.getWorkspaceDetail(code)?.apps ?? [])
    },
  }
}

const runtimeSession = ({ sessionId, workspaceId, workspaceRootPath: workspaceRoot }: SessionIdentity) => ({
  sessionId,
  workspaceId,
  workspaceRoot,
})
