const REMEMBER_MS = 30 * 60_000

/** DingTalk sends a message again when its confirmation got lost. */
export class DingTalkDedupStore {
  /** The oldest first. */
  private readonly seenAt = new Map<string, number>()

  /** False for a repeat. An empty key is always new. */
  consume(key: string): boolean {
    if (!key) return true
    const now = Date.now()
    for (const [seen, time] of this.seenAt) {
      if (now - time < REMEMBER_MS) break
      this.seenAt.delete(seen)
    }
    if (this.seenAt.has(key)) return false
    this.seenAt.set(key, now)
    return true
  }

  clear(): void {
    this.seenAt.clear()
  }
}
