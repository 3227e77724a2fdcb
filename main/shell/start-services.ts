import { registerPresentation } from '../ipc/register-presentation'
import { setSessionRuntimeHooks } from '../sessions/session-runtime-hooks'
import type { AppBootstrapContext } from './wiring/context'
import { createDigitalHumanRuntime, preparePython } from './wiring/digital-human-runtime'
import { ensurePartnerFolders } from './wiring/partner-folders'
import { createSessionRuntimeHooks } from './wiring/runtime-hooks'
import { startSessionManager } from './wiring/session-manager'

/** One line a step, each finished before the next begins. Nobody can ask the program before its services exist. */
export async function startServices(context: AppBootstrapContext): Promise<void> {
  ensurePartnerFolders(context.workspaceBridgeService)
  context.eventBus.initEventPipe()
  context.sessionManager = await startSessionManager()
  const digitalHumanRuntime = createDigitalHumanRuntime(context)
  context.digitalHumanRuntimeService = digitalHumanRuntime
  setSessionRuntimeHooks(createSessionRuntimeHooks(context.databaseRuntime, digitalHumanRuntime))
  registerPresentation(context)
  // Last, since by now everybody who listens to its events is there.
  context.outboxDispatcher.start()
  void preparePython(digitalHumanRuntime)
}
