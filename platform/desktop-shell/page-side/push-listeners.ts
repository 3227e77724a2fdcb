type Listener = (...args: unknown[]) => void

export class PushListeners {
  private readonly channels = new Map<string, Listener[]>()

  listen(channel: string, listener: Listener): () => void {
    // A new function each time, so that one listener subscribed twice ends separately.
    const entry: Listener = (...args) => listener(...args)
    this.channels.set(channel, [...(this.channels.get(channel) ?? []), entry])
    return () => this.end(channel, entry)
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

  private end(channel: string, entry: Listener): void {
    const rest = (this.channels.get(channel) ?? []).filter(other => other !== entry)
    if (rest.length > 0) this.channels.set(channel, rest)
    else this.channels.delete(channel)
  }
}
