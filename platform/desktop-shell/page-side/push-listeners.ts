type Listener = (...args: unknown[]) => void

export class PushListeners {
  private readonly channels = new Map<string, Listener[]>()

  listen(channel: string, listener: Listener): () => void {
    // A new function each time, so that one listener subscribed twice ends separately.
    const entry: Listener & { original?: Listener } = (...args) => listener(...args)
    entry.original = listener
    this.channels.set(channel, [...(this.channels.get(channel) ?? []), entry])
    return () => this.keep(channel, other => other !== entry)
  }

  forget(channel: string, listener: Listener): void {
    this.keep(channel, entry => !('original' in entry) || entry.original !== listener)
  }

  deliver(channel: string, args: unknown[]): void {
    for (const listener of this.channels.get(channel) ?? []) {
      try {
        listener(...args)
      } catch (error) {
        // One failing listener must not keep the push from the others; the page still sees its error.
        reportError(error)
      }
    }
  }

  private keep(channel: string, wanted: (entry: Listener) => boolean): void {
    const rest = (this.channels.get(channel) ?? []).filter(wanted)
    if (rest.length > 0) this.channels.set(channel, rest)
    else this.channels.delete(channel)
  }
}
