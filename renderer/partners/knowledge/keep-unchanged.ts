/** Each answer brings new objects. Those that say the same are replaced by the old ones, whose rows then stay drawn. */
export function keepUnchanged<T extends { id: string }>(old: readonly T[] | undefined, fresh: readonly T[]): T[] {
  const known = new Map(old?.map(entry => [entry.id, entry]))
  return fresh.map(entry => {
    const before = known.get(entry.id)
    return before && JSON.stringify(before) === JSON.stringify(entry) ? before : entry
  })
}
