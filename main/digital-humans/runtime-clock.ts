/** Gives the runtime's records their times and ids. */
export interface RuntimeClock {
  /** As ISO-8601 text. */
  now(): string
  createId(prefix: string): string
}

export const runtimeClock: RuntimeClock = {
  now: () => new Date().toISOString(),
  createId: prefix => `${prefix}-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`,
}
