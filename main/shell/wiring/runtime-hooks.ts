import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET } from '../../config/sessions/session-fields'
import { ContentRuns } from '../../content/session/content-runs'
import type { SessionIdentity, SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import { AppStorageInitializer, getAppStorageLayout } from '../../store/storage-layout'
import type { AppBootstrapContext, PartnerServices } from './context'
import { findPartnerCode } from './partners'

/** How sessions reach the services around them. What isn't here keeps the harmless default of the sessions. */
export function createSessionRuntimeHooks(
  { databaseRuntime, workspaceBridgeService }: AppBootstrapContext,
  { digitalHumanRuntimeService: runtime, workspaceSessionService: partners }: PartnerServices,
): Partial<SessionRuntimeHooks> {
  const { runtimeService } = runtime
  const contentRuns = new ContentRuns(databaseRuntime)
  const storage = new AppStorageInitializer(getAppStorageLayout())
  return {
    writeRuntimeAudit: (event, payload) => runtimeService.writeAuditEvent(event, payload),

    ensureRuntimeSession(session) {
      storage.ensureWorkspaceRoot(session.workspaceRootPath)
      return isDigitalHuman(session) ? runtime.ensureSession(runtimeSession(session)) : undefined
    },
    prepareTurnRuntimePolicy(turn) {
      const { businessWorkspaceCode, agentId, workspaceRootPath, message: userMessage } = turn
      const code = businessWorkspaceCode || agentId || findPartnerCode(workspaceBridgeService, workspaceRootPath)
      if (!code && !isDigitalHuman(turn)) return undefined
      const extraPromptSections = code ? partners.getRuntimePromptExtraSections(code) : []
      return runtime.prepareTurnPromptPolicy({ ...runtimeSession(turn), userMessage, extraPromptSections })
    },
    writeRuntimeMemory(memory) {
      if (!isDigitalHuman(memory)) return undefined
      const { sessionId, kind, content, confidence } = memory
      return runtimeService.writeRuntimeMemory({ sessionId, kind, content, confidence })
    },

    beginPersistentContentTurn: turn => contentRuns.beginPersistentContentTurn(turn),
    finishPersistentContentTurn: turn => contentRuns.finishPersistentContentTurn(turn),
  }
}

/** Other sessions, such as the small helpers of the settings, have no role, no prompt of one and no memories. */
const isDigitalHuman = ({
  systemPromptPreset,
  businessWorkspaceCode,
  agentId,
}: SessionIdentity & { systemPromptPreset?: string }): boolean =>
  systemPromptPreset === DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET ||
  Boolean(businessWorkspaceCode?.trim() || agentId?.trim())

const runtimeSession = ({ sessionId, workspaceId, workspaceRootPath: workspaceRoot }: SessionIdentity) => ({
  ...{ sessionId, workspaceId, workspaceRoot },
})
