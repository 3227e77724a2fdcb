/*
 * Connects two channel families to their services: templates and running sessions. Template calls
 * are handed straight on, with the page's context dropped. The three calls that start or ensure a
 * session are first traced, then run, and then announced to the windows, so that pages other than
 * the caller can follow the change. Results go back to the caller as the service returned them.
 */
import {
  digitalHumanRuntime,
  digitalHumanTemplate,
  type RuntimeSessionInput,
} from '../../common/ipc/channels/digital-human'
import { pushes, type RuntimeSessionChange } from '../../common/ipc/channels/pushes'
import { handleFamily } from '../desktop/handle-family'
import { pushToWindows } from '../desktop/push'
import type { DigitalHumanRuntimeService } from '../digital-humans/runtime/digital-human-runtime-service'
import { createLogger } from '../logging/debug-logger'
import { shortLogHash } from '../logging/log-hash'
import type { DigitalHumanTemplateService } from '../role-templates/template-service'

const trace = createLogger('digital-human:runtime-ipc')

export function registerDigitalHumanTemplateIpc(service: DigitalHumanTemplateService): void {
  handleFamily(digitalHumanTemplate, {
    inspectLocal: (_context, templatePath) => service.inspectLocalTemplate(templatePath),
    getWorkspaceAssets: (_context, wkpCode) => service.getWorkspaceAssets(wkpCode),
    getBuilderSnapshot: (_context, wkpCode) => service.getBuilderSnapshot(wkpCode),
    saveRolePrompt: (_context, input) => service.saveRolePrompt(input),
    saveSystemPrompt: (_context, input) => service.saveSystemPrompt(input),
    saveAppScope: (_context, input) => service.saveAppScope(input),
    importSkill: (_context, input) => service.importSkill(input),
    installMarketSkill: (_context, input) => service.installMarketSkill(input),
    deleteSkill: (_context, input) => service.deleteSkill(input),
    initializeBuilder: (_context, input) => service.initializeBuilder(input),
    instantiateLocal: (_context, input) => service.instantiateLocalTemplate(input),
    downloadStore: (_context, input) => service.downloadStoreTemplate(input),
    exportLocal: (_context, input) => service.exportLocalTemplate(input),
    exportTemp: (_context, input) => service.exportTempTemplate(input),
    cleanupTemp: (_context, input) => service.cleanupTempTemplate(input),
  })
}

export function registerDigitalHumanRuntimeIpc(service: DigitalHumanRuntimeService): void {
  handleFamily(digitalHumanRuntime, {
    start(_context, input) {
      // Building the trace entry also checks the message: lengthOf throws on anything but a
      // string, so the service isn't called with it.
      trace.info('[digital-human:capability] ipc-start', { ...describe(input), messageLength: lengthOf(input) })
      // The service call is an argument and so runs before announced does; if it throws, nothing
      // is pushed.
      return announced('start', input, service.startOrResume(input))
    },
    ensureSession(_context, input) {
      trace.info('[digital-human:runtime-home] ipc-ensure-session', describe(input))
      return announced('ensure-session', input, service.ensureSession(input))
    },
    startIfMatched(_context, input) {
      const messageLength = lengthOf(input)
      trace.info('[digital-human:capability] ipc-start-if-matched', { ...describe(input), messageLength })
      return announced('start-if-matched', input, service.startIfMatched(input))
    },
    // Reading memory changes no session, so it is neither traced here nor announced.
    listRoleMemory: (_context, sessionId, query) => service.listRoleMemory(sessionId, query),
  })
}

/**
 * Picks the fields that may be logged. The workspace folder appears only as a hash, and the user's
 * message is left out.
 */
const describe = ({ sessionId, workspaceId, workspaceRoot }: RuntimeSessionInput) => ({
  sessionId,
  workspaceId,
  workspaceRootHash: shortLogHash(workspaceRoot),
})

/**
 * The declared type doesn't bind what a page sends at run time, hence the check. The length counts
 * UTF-16 units: "Hi" gives 2, a single emoji often 2 as well.
 */
function lengthOf({ userMessage }: { userMessage: string }): number {
  if (typeof userMessage !== 'string') throw new TypeError('userMessage must be a text')
  return userMessage.length
}

/**
 * Hands the result through untouched, so a handler can return it directly. The push carries only
 * the session id and the action, not the result.
 */
function announced<T>(action: RuntimeSessionChange['action'], { sessionId }: RuntimeSessionInput, result: T): T {
  pushToWindows(pushes.digitalHumanRuntimeChanged, { sessionId, action })
  return result
}
