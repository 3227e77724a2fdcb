/** Where Node's `fetch` keeps what sends its requests. */
const DISPATCHER = Symbol.for('undici.globalDispatcher.1')

/** By themselves, these requests give up a server that says nothing for five minutes. A model may think for longer. */
export const WITHOUT_LIMITS = { headersTimeout: 0, bodyTimeout: 0 }

/** From now on the `fetch` of this process waits as long as its caller does. */
export function waitWithoutLimit(): void {
  // Only the first use of its classes loads `fetch`.
  new Headers()
  const { constructor: Agent } = Reflect.get(globalThis, DISPATCHER)
  // The undici package could set it too, but takes a fifth of a second to load.
  Reflect.set(globalThis, DISPATCHER, new Agent(WITHOUT_LIMITS))
}
