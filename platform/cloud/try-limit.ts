/** Allows each name a number of tries within a span of time, counted from its first. */
export class TryLimit {
  /** Oldest first. Only time ends an entry: tries under other names can't push it out. */
  private readonly spans = new Map<string, { endsAt: number; tries: number }>()

  constructor(
    private readonly mostTries: number,
    private readonly spanMs: number,
  ) {}

  /** Counts a try; false when it is one too many. */
  take(name = ''): boolean {
    const now = Date.now()
    for (const [other, { endsAt }] of this.spans) {
      if (endsAt > now) break
      this.spans.delete(other)
    }
    const span = this.spans.get(name) ?? { endsAt: now + this.spanMs, tries: 0 }
    this.spans.set(name, span)
    return ++span.tries <= this.mostTries
  }

  forget(name: string): void {
    this.spans.delete(name)
  }
}
