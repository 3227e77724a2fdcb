/** The processes that content has started and that are still at work, so that the quit can end them. */
export class RunningWork {
  private readonly running = new Map<AbortController, Promise<unknown>>()
  private hasEnded = false

  /** On the signal, `work` ends its process and tidies up before it settles. */
  async run<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    if (this.hasEnded) throw quitting()
    const stop = new AbortController()
    const result = work(stop.signal)
    this.running.set(stop, result)
    return result.finally(() => this.running.delete(stop))
  }

  async endAll(): Promise<void> {
    this.hasEnded = true
    for (const stop of this.running.keys()) stop.abort(quitting())
    await Promise.allSettled(this.running.values())
  }
}

const quitting = () => new Error('The program is quitting')
