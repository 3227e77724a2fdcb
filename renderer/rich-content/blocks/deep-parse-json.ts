/** Reads JSON and keeps long numbers exact: an id of 19 digits would come out as another one. */
export const parseJson = (text: string): unknown => JSON.parse(text, keepLongNumber)

const keepLongNumber = (_key: string, value: unknown, context?: { source?: string }) =>
  typeof value === 'number' && !Number.isSafeInteger(value) && context?.source && /^-?\d+$/.test(context.source)
    ? BigInt(context.source)
    : value

/** Unfolds the objects and lists that lie in a value as text, at any depth. */
export function deepParseJson(value: unknown): unknown {
  if (typeof value === 'string') {
    const text = value.trim()
    if (!/^(?:\{.*\}|\[.*\])$/s.test(text)) return value
    try {
      return deepParseJson(parseJson(text))
    } catch {
      return value
    }
  }
  if (Array.isArray(value)) return value.map(deepParseJson)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, child]) => [key, deepParseJson(child)]))
}

/** The text of a value that `parseJson` has read. */
export const writeJson = (value: unknown, indent = 2): string =>
  JSON.stringify(value, (_key, part) => (typeof part === 'bigint' ? exactly(part) : part), indent)

// The type library of the pages is older than their browser.
const exactly = (number: bigint) => (JSON as JSON & { rawJSON(text: string): unknown }).rawJSON(String(number))
