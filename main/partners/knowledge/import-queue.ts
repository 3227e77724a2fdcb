import { setTimeout as pause } from 'node:timers/promises'

/** Runs the background imports of all partners one after the other. */
export class ImportQueue<Task extends { run(signal: AbortSignal): Promise<void> }> {
  private last: Promise<void> = Promise.resolve()
  /** Those that wait and the one that runs, by id. */
  private readonly active = new Map<string, { task: Task; stop: AbortController }>()
  private readonly quitting = new AbortController()

  /** Aborted when the program quits. */
  get signal(): AbortSignal {
    return this.quitting.signal
  }

  /** `run` must not fail. */
  schedule(id: string, task: Task): void {
    if (this.active.has(id) || this.signal.aborted) return
    const entry = { task, stop: new AbortController() }
    this.active.set(id, entry)
    this.last = this.last.then(async () => {
      // The call that scheduled it answers first.
      await pause(0)
      if (!entry.stop.signal.aborted) await task.run(entry.stop.signal)
      if (this.active.get(id) === entry) this.active.delete(id)
    })
  }

  /** Gives the task if it was waiting or running. Its id is free at once. */
  cancel(id: string): Task | undefined {
    const entry = this.active.get(id)
    this.active.delete(id)
    entry?.stop.abort()
    return entry?.task
  }

  stop(): void {
    this.quitting.abort()
    for (const id of [...this.active.keys()]) this.cancel(id)
  }
}
