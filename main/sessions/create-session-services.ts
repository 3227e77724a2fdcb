import type { SessionServices } from './session-services'

/** The class behind each service. */
export type SessionServiceClasses = {
  [Name in keyof SessionServices]: new (
    services: SessionServices,
  ) => SessionServices[Name]
}

/** Every service gets the whole record, in which it finds the others once all are there. */
export function createSessionServices(classes: SessionServiceClasses): SessionServices {
  const services: Record<string, unknown> = {}
  // Complete when the loop has ended, and no service looks into it before.
  const complete = services as unknown as SessionServices
  for (const [name, ServiceClass] of Object.entries(classes)) services[name] = new ServiceClass(complete)
  return complete
}
