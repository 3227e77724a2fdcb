const MINUTE = 60_000

/** Spares a server too many requests, whichever automations they come from. */
export class EndpointRateLimiter {
  readonly #maxPerMinute: number
  /** The times of the last minute's requests, by origin. */
  readonly #requests = new Map<string, number[]>()

  constructor(maxPerMinute = 30) {
    this.#maxPerMinute = maxPerMinute
  }

  /** Whether the request may be sent; it counts if so. */
  allow(url: string): boolean {
    const now = Date.now()
    for (const [key, times] of this.#requests) {
      const recent = times.filter(time => now - time < MINUTE)
      if (recent.length > 0) this.#requests.set(key, recent)
      else this.#requests.delete(key)
    }
    const origin = URL.canParse(url) ? new URL(url).origin : url
    const times = this.#requests.get(origin) ?? []
    if (times.length >= this.#maxPerMinute) return false
    this.#requests.set(origin, [...times, now])
    return true
  }
}
