/** Work under one key runs in the order of its arrival, one at a time. A failure holds nobody up. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<unknown>>()

  run<T>(key: string, work: () => Promise<T>): Promise<T> {
    const result = (this.tails.get(key) ?? Promise.resolve()).then(work)
    const forget = () => this.tails.get(key) === tail && this.tails.delete(key)
    const tail: Promise<unknown> = result.then(forget, forget)
    this.tails.set(key, tail)
    return result
  }
}
