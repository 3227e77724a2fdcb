/** Where Node's `fetch` keeps what sends its requests. */
const DISPATCHER = Symbol.for('undici.globalDispatcher.1')

/**
 * By itself, `fetch` gives up a server that says nothing for five minutes. A model may think for longer, but behind a dead
 * gateway nobody would ever end the wait.
 */
export const PATIENT_LIMITS = { headersTimeout: 2 * 3_600_000, bodyTimeout: 30 * 60_000 }

/** Whoever asks through a gateway gives up first, and tells why. The gateway's own end would look like a broken network. */
export const GATEWAY_LIMITS = {
  headersTimeout: 2 * PATIENT_LIMITS.headersTimeout,
  bodyTimeout: 2 * PATIENT_LIMITS.bodyTimeout,
}

/** From now on the `fetch` of this process waits as long as a model may need. */
export function waitForModels(limits = PATIENT_LIMITS): void {
  // Only the first use of its classes loads `fetch`.
  new Headers()
  const { constructor: Agent } = Reflect.get(globalThis, DISPATCHER)
  // The undici package could set it too, but takes a fifth of a second to load.
  Reflect.set(globalThis, DISPATCHER, new Agent(limits))
}
