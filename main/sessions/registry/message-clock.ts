/** Orders messages by their times, also when two come in the same millisecond or the system's clock goes back. */
export class MessageClock {
  private lastTimestamp = 0

  /** The time, but never the same value twice. */
  monotonic(): number {
    this.lastTimestamp = Math.max(Date.now(), this.lastTimestamp + 1)
    return this.lastTimestamp
  }
}
