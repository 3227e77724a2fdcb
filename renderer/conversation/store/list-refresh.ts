/** Loads one list at a time. Whoever asks while it is loading gets it once more, as the one under way may be too old. */
export class ListRefresh {
  private readonly runs = new Map<string, { isOutdated: boolean; end: Promise<void> }>()

  constructor(private readonly load: (wkpCode: string) => Promise<void>) {}

  run(wkpCode: string): Promise<void> {
    const running = this.runs.get(wkpCode)
    if (running) {
      running.isOutdated = true
      return running.end
    }
    const run = { isOutdated: false, end: Promise.resolve() }
    run.end = this.loadWhileOutdated(wkpCode, run).finally(() => this.runs.delete(wkpCode))
    this.runs.set(wkpCode, run)
    return run.end
  }

  private async loadWhileOutdated(wkpCode: string, run: { isOutdated: boolean }): Promise<void> {
    do {
      run.isOutdated = false
      await this.load(wkpCode)
    } while (run.isOutdated)
  }
}
