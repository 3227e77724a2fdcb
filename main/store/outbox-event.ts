/**
 * Turns a stored outbox row into the event that the consumer receives, and throws at the first
 * field that doesn't hold up. The id is checked before the rest, because the later messages use it
 * to tell which row is broken. The dispatcher converts inside the `try` of each delivery, so a row
 * that throws here takes the same way as a consumer that fails.
 */
export interface OutboxEvent {
  id: string
  /** Grows with every recorded event, so it tells their order. */
  version: number
  eventType: string
  aggregateType: string
  aggregateId: string
  payload: unknown
  /** Deliveries tried before this one. */
  attempts: number
  availableAt: number
  createdAt: number
}

/** A row of `outbox_events` with its row id as `version`. */
export interface OutboxRow {
  version: number
  id: string
  event_type: string
  aggregate_type: string
  aggregate_id: string
  payload_json: string
  delivery_status: string
  attempts: number
  available_at: number
  created_at: number
}

export function rowToEvent(row: OutboxRow): OutboxEvent {
  const id = requireText(row.id, 'outbox.id')
  // Delivered rows are refused as well, so an event can't be built from one by mistake.
  if (row.delivery_status !== 'pending' && row.delivery_status !== 'failed') {
    throw new Error(`Invalid outbox delivery status: ${id}`)
  }
  return {
    id,
    version: requireTimestamp(row.version, `outbox.version:${id}`),
    eventType: requireText(row.event_type, `outbox.event_type:${id}`),
    aggregateType: requireText(row.aggregate_type, `outbox.aggregate_type:${id}`),
    aggregateId: requireText(row.aggregate_id, `outbox.aggregate_id:${id}`),
    payload: parsePayload(row.payload_json, id),
    attempts: requireWholeNumber(row.attempts, 'Outbox attempts must be a non-negative integer'),
    availableAt: requireTimestamp(row.available_at, `outbox.available_at:${id}`),
    createdAt: requireTimestamp(row.created_at, `outbox.created_at:${id}`),
  }
}

export function requireTimestamp(value: number, label: string): number {
  return requireWholeNumber(value, `${label} must be a non-negative integer timestamp`)
}

export function requireWholeNumber(value: number, message: string): number {
  // Above 2^53 - 1 neighbouring integers can no longer be told apart. 0 passes; -1, 1.5, NaN and
  // the string "5" do not.
  if (Number.isSafeInteger(value) && value >= 0) return value
  throw new Error(message)
}

function requireText(value: string, label: string): string {
  if (typeof value === 'string' && value !== '') return value
  throw new Error(`${label} is required`)
}

function parsePayload(json: string, id: string): unknown {
  try {
    // The text `null` is valid JSON and gives a null payload.
    return JSON.parse(json)
  } catch {
    throw new Error(`Invalid outbox payload JSON: ${id}`)
  }
}
