/** Looks a path's extension up in a table. Each use has its own, since they know different types on purpose. */
export function mediaTypeBy(table: Readonly<Record<string, string>>, fallback: string): (path: string) => string {
  const types = new Map(Object.entries(table))
  return path => types.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase()) ?? fallback
}
