/** Lets callers wait for something that happens once. */
export class InitGate {
  private settle: { ready(): void; failed(error: unknown): void } = { ready: () => {}, failed: () => {} }
  private readonly settled = new Promise<void>((resolve, reject) => {
    this.settle = { ready: resolve, failed: reject }
  })

  constructor() {
    // Nobody has to wait; whoever does hears of the failure.
    this.settled.catch(() => {})
  }

  wait(): Promise<void> {
    return this.settled
  }

  markReady(): void {
    this.settle.ready()
  }

  markFailed(error: unknown): void {
    this.settle.failed(error)
  }
}
