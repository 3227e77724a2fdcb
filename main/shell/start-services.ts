import { registerPresentation } from '../ipc/register-presentation'
import type { AppBootstrapContext } from './wiring/context'

/** One line a step, each finished before the next begins. Nobody can ask the program before its services exist. */
export async function startServices(context: AppBootstrapContext): Promise<void> {
  context.eventBus.initEventPipe()
  registerPresentation(context)
  // Last, since by now everybody who listens to its events is there.
  context.outboxDispatcher.start()
}
