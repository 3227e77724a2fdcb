// biome-ignore lint/suspicious/noExplicitAny: listeners of one emitter have different arguments; the buses above it type them.
export type Listener = (...args: any[]) => void

export class EventEmitter {
  private readonly listeners = new Map<string, Listener[]>()

  on(name: string, listener: Listener): void {
    const list = this.listeners.get(name)
    if (list) list.push(listener)
    else this.listeners.set(name, [listener])
  }

  once(name: string, listener: Listener): void {
    const wrapper: Listener = (...args) => {
      this.off(name, wrapper)
      listener(...args)
    }
    this.on(name, wrapper)
  }

  emit(name: string, ...args: unknown[]): void {
    // A copy, since `once` listeners remove themselves while the list is walked.
    for (const listener of [...(this.listeners.get(name) ?? [])]) listener(...args)
  }

  off(name: string, listener: Listener): void {
    const rest = (this.listeners.get(name) ?? []).filter(registered => registered !== listener)
    if (rest.length > 0) this.listeners.set(name, rest)
    else this.listeners.delete(name)
  }

  removeAllListeners(name?: string): void {
    if (name === undefined) this.listeners.clear()
    else this.listeners.delete(name)
  }

  has(name: string): boolean {
    return this.listeners.has(name)
  }
}
