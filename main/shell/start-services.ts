import { registerPresentation } from '../ipc/register-presentation'
import { setSessionRuntimeHooks } from '../sessions/session-runtime-hooks'
import type { AppBootstrapContext } from './wiring/context'
import { createDigitalHumanRuntime, preparePython } from './wiring/digital-human-runtime'
import { createSessionRuntimeHooks } from './wiring/runtime-hooks'
import { startSessionManager } from './wiring/session-manager'

/**
 * One line a step, each finished before the next begins. Nobody can ask the program before its services exist. Each
 * service joins the context at once, so that the ordered quit also finds it when a later step fails.
 */
export async function startServices(context: AppBootstrapContext): Promise<void> {
  context.eventBus.initEventPipe()
  const withSessions = Object.assign(context, { sessionManager: await startSessionManager() })
  const services = Object.assign(withSessions, { digitalHumanRuntimeService: createDigitalHumanRuntime(context) })
  setSessionRuntimeHooks(createSessionRuntimeHooks(services))
  registerPresentation(services)
  // Last, since by now everybody who listens to its events is there.
  context.outboxDispatcher.start()
  void preparePython(services.digitalHumanRuntimeService)
}
