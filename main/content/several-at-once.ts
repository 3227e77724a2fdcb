const AT_ONCE = 8

/**
 * For many files, whose work is mostly waiting for the disk. A failure begins no further one, and is told once those
 * under way have settled.
 */
export async function severalAtOnce<T>(
  items: readonly T[],
  work: (item: T, position: number) => Promise<void>,
): Promise<void> {
  const waiting = [...items.entries()].reverse()
  const failures: unknown[] = []
  async function takeTurns() {
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [position, item] = next
      await work(item, position).catch(error => {
        failures.push(error)
        waiting.length = 0
      })
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, takeTurns))
  if (failures.length > 0) throw failures[0]
}
