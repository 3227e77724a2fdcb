import type { Service } from '../session-services'

/** Orders messages by their times, also when two come in the same millisecond or the system's clock goes back. */
export class MessageClock implements Service<'clock'> {
  private lastTimestamp = 0

  monotonic(): number {
    this.lastTimestamp = Math.max(Date.now(), this.lastTimestamp + 1)
    return this.lastTimestamp
  }
}
