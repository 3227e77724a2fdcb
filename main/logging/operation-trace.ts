import { isRecord } from '../../common/is-record'
import { logTime } from '../../common/log-time'
import { writeRuntimeObservabilityEvent } from '../../platform/journal/journal'
import { isDebugEnabled } from './debug-logger'

const MAX_TEXT_LENGTH = 500
const MAX_LIST_ITEMS = 20
const MAX_RECORD_ENTRIES = 30
const MAX_DEPTH = 3

let lastSequence = 0

/**
 * Leaves one event in the journal for a step worth following, such as a tool call. The console, where it would cover
 * what the user should read, gets a line only when somebody asks for it.
 */
export function traceOperation(kind: string, action: string, details?: Record<string, unknown>): void {
  const { KORVANE_TRACE_OPERATIONS: wanted } = process.env
  if (wanted === '0') return
  lastSequence += 1
  const sequence = String(lastSequence).padStart(4, '0')
  const timestamp = new Date().toISOString()
  if (wanted || isDebugEnabled()) {
    const text = details ? ` ${JSON.stringify(normalizeTraceValue(details))}` : ''
    console.info(`[DEBUG-op-trace] #${sequence} ${logTime()} ${kind}:${action}${text}`)
  }
  const idOf = (key: string) => (typeof details?.[key] === 'string' ? details[key] : undefined)
  writeRuntimeObservabilityEvent(
    'product.operation',
    { kind, action, sequence, timestamp, details },
    {
      level: 'DEBUG',
      source: 'operation-trace',
      traceId: idOf('traceId'),
      sessionId: idOf('sessionId'),
      turnId: idOf('turnId'),
      workspaceId: idOf('workspaceId'),
    },
  )
}

/** A copy that stays small whatever the value holds; cycles end with the depth. */
export function normalizeTraceValue(value: unknown, depth = 0): unknown {
  if (value === null || value === undefined || typeof value === 'number' || typeof value === 'boolean') return value
  if (typeof value === 'string') {
    if (value.length <= MAX_TEXT_LENGTH) return value
    return `${value.slice(0, MAX_TEXT_LENGTH)}...[truncated ${value.length} chars]`
  }
  if (Array.isArray(value)) {
    const items = value.slice(0, MAX_LIST_ITEMS).map(item => normalizeTraceValue(item, depth + 1))
    const omitted = value.length - items.length
    return omitted > 0 ? [...items, `...[truncated ${omitted} items]`] : items
  }
  if (!isRecord(value)) return String(value)
  if (depth >= MAX_DEPTH) return '[object]'
  const entries = Object.entries(value).slice(0, MAX_RECORD_ENTRIES)
  return Object.fromEntries(entries.map(([key, entry]) => [key, normalizeTraceValue(entry, depth + 1)]))
}
