/** A short name for a text, the same on every machine: FNV-1a with 32 bits. */
export function stableHash(text: string): string {
  let hash = 2166136261
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  return (hash >>> 0).toString(36)
}
