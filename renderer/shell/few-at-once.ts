/**
 * Results in the order of the items. The first failure lets no further item begin, and is told once those under way have
 * ended, so that nothing goes on behind the caller's back.
 */
export async function mapFewAtOnce<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  atOnce = 4,
): Promise<Result[]> {
  const results: Result[] = []
  const waiting = items.entries()
  const failures: unknown[] = []
  const takeItems = async () => {
    for (const [place, item] of waiting) {
      if (failures.length > 0) return
      try {
        results[place] = await work(item)
      } catch (failure) {
        failures.push(failure)
      }
    }
  }
  await Promise.all(Array.from({ length: atOnce }, takeItems))
  if (failures.length > 0) throw failures[0]
  return results
}
