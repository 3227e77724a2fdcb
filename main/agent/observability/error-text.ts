/**
 * Digs a readable message out of a failure value of unknown shape. Objects and arrays are searched
 * member by member, and strings that hold JSON are parsed and searched again; the two functions
 * that do this call each other and pass on one depth count, which also ends the descent into
 * cyclic objects. Turning an error into text falls back from this search to JSON, then to plain
 * conversion.
 */
const MAX_DEPTH = 6
const MESSAGE_FIELDS = [
  'message',
  'error',
  'stderr',
  'structuredContent',
  'structured_content',
  'result',
  'content',
  'text',
]

/** The message inside whatever a tool or a provider gave as its failure. */
export function extractErrorMessage(value: unknown, depth = 0): string | undefined {
  if (depth > MAX_DEPTH || value === undefined || value === null) return undefined
  if (value instanceof Error) return value.message || value.name
  if (typeof value === 'string') return messageInText(value.trim(), depth)
  if (typeof value !== 'object') return String(value)
  // The order of the field names decides: { text: 'b', error: 'a' } gives 'a'.
  const candidates: unknown[] = Array.isArray(value) ? value : MESSAGE_FIELDS.map(field => Reflect.get(value, field))
  for (const candidate of candidates) {
    const message = extractErrorMessage(candidate, depth + 1)
    if (message) return message
  }
  return undefined
}

function messageInText(text: string, depth: number): string | undefined {
  const content = text.replace(/^\[ERROR\]\s*/i, '')
  if (/^[{[]/.test(content)) {
    try {
      // JSON without a message leaves the text whole, prefix included: '[ERROR] {}' comes back
      // unchanged.
      return extractErrorMessage(JSON.parse(content), depth + 1) ?? text
    } catch {
      // No JSON after all.
    }
  }
  return text || undefined
}

export function stringifyError(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}${error.stack ? `\n${error.stack}` : ''}`
  return extractErrorMessage(error) ?? jsonOf(error) ?? textOf(error)
}

/** About how long a value is for its reader. */
export function approxChars(value: unknown): number | undefined {
  if (value === undefined || value === null) return undefined
  return (typeof value === 'string' ? value : (jsonOf(value) ?? String(value))).length
}

export const truncateString = (text: string, limit: number): string =>
  text.length <= limit ? text : `${text.slice(0, limit)}\n\n[debug-tracer truncated ${text.length - limit} chars]`

function jsonOf(value: unknown): string | undefined {
  try {
    // Throws on cycles and on a BigInt; a function gives undefined without throwing.
    return JSON.stringify(value) || undefined
  } catch {
    return undefined
  }
}

const textOf = (value: unknown): string => String(value).replace('[object Object]', 'Unserializable error object')
