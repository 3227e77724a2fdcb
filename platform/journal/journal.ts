/*
 * Writes observability events as lines of JSON, one file per process and folder. An event for a
 * trace goes into the folder that its context names; an event without one gets a makeshift context
 * for the day's runtime folder and then takes the same path. On that path the payload is
 * sanitized, the record is numbered from a counter shared by both writers, and the line is
 * appended. Failures of sanitizing or writing stay inside.
 */
import { randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { sanitizeObservabilityValue } from './redaction'
import {
  acceptTraceId,
  contextValue,
  datePartition,
  type Environment,
  type ProviderCallTraceContext,
  resolveAiObservabilityHome,
} from './trace-context'

export const AI_OBSERVABILITY_SCHEMA_VERSION = 1

export type AiObservabilityLevel = 'DEFAULT' | 'DEBUG' | 'WARNING' | 'ERROR'

/** One line of a journal. */
export interface AiObservabilityEvent {
  schemaVersion: number
  eventId: string
  /** Counts the records of one process, over all its journals. */
  sequence: number
  timestamp: string
  /**
   * Milliseconds since this process began, unmoved by changes of the system clock. Values from
   * different processes can't be compared.
   */
  monotonicMs: number
  kind: string
  level: AiObservabilityLevel
  source: string
  processId: number
  traceId: string
  langfuseTraceId?: string
  sessionId?: string
  turnId?: string
  workspaceId?: string
  requestId?: string
  providerCallId?: string
  parentCallId?: string
  toolCallId?: string
  attempt?: number
  data: unknown
}

/**
 * Session, turn, workspace and request are missing here because they come from the context and
 * can't be changed for a single event.
 */
export interface AiObservabilityEventOptions
  extends Partial<
    Pick<
      AiObservabilityEvent,
      | 'timestamp'
      | 'level'
      | 'source'
      | 'langfuseTraceId'
      | 'providerCallId'
      | 'parentCallId'
      | 'toolCallId'
      | 'attempt'
    >
  > {}

export interface RuntimeEventOptions
  extends Partial<
    Pick<AiObservabilityEvent, 'traceId' | 'source' | 'level' | 'timestamp' | 'sessionId' | 'turnId' | 'workspaceId'>
  > {}

/**
 * Lives as long as the process, so a new process starts again at 1.
 */
let lastSequence = 0

/**
 * With the process id in the name, processes that share a trace folder don't write into the same
 * file.
 */
export const journalFile = (eventDir: string): string => join(eventDir, `events-${process.pid}.ndjson`)

/** Appends one line to the trace's journal. Never fails its caller. */
export function writeAiObservabilityEvent(
  context: ProviderCallTraceContext,
  kind: string,
  payload: unknown,
  options: AiObservabilityEventOptions = {},
): AiObservabilityEvent {
  // Counted before the write, so a line that could not be written leaves a gap in the numbers.
  lastSequence += 1
  // Fields that are undefined here vanish from the line, since `JSON.stringify` leaves them out.
  const event: AiObservabilityEvent = {
    schemaVersion: AI_OBSERVABILITY_SCHEMA_VERSION,
    eventId: randomUUID(),
    sequence: lastSequence,
    timestamp: options.timestamp ?? new Date().toISOString(),
    monotonicMs: performance.now(),
    kind,
    level: options.level ?? 'DEFAULT',
    source: options.source ?? context.source,
    processId: process.pid,
    traceId: context.traceId,
    langfuseTraceId: options.langfuseTraceId,
    sessionId: context.sessionId,
    turnId: context.turnId,
    workspaceId: context.workspaceId,
    requestId: context.requestId,
    providerCallId: options.providerCallId,
    parentCallId: options.parentCallId,
    toolCallId: options.toolCallId,
    attempt: options.attempt,
    data: sanitizedPayload(payload),
  }
  try {
    appendLine(context.eventDir, `${JSON.stringify(event)}\n`)
  } catch {
    // Journals are a by-product; a full disk must not end the work they describe.
  }
  return event
}

/** Journals what belongs to no trace. Without an observability home nothing is written. */
export function writeRuntimeObservabilityEvent(
  kind: string,
  payload: unknown,
  options: RuntimeEventOptions = {},
  environment: Environment = process.env,
): AiObservabilityEvent | undefined {
  const home = resolveAiObservabilityHome(environment)
  if (!home) return undefined
  // No folder is made here; the first append of the day does that. Without a valid `traceId` the
  // event gets a fresh one, so two such events have no id in common.
  const context: ProviderCallTraceContext = {
    traceId: acceptTraceId(options.traceId),
    eventDir: join(home, 'runtime', datePartition()),
    source: options.source ?? 'application-runtime',
    parentManaged: false,
    sessionId: contextValue(options.sessionId),
    turnId: contextValue(options.turnId),
    workspaceId: contextValue(options.workspaceId),
  }
  return writeAiObservabilityEvent(context, kind, payload, { level: options.level, timestamp: options.timestamp })
}

/**
 * Copying a payload can run code of its owner, such as a getter that throws. The record then tells
 * of the failure instead of being lost.
 */
function sanitizedPayload(payload: unknown): unknown {
  try {
    return sanitizeObservabilityValue(payload)
  } catch (error) {
    // False for a thrown value that is no error, and empty for an error without text. Both lead to
    // the fixed sentence below.
    const message = error instanceof Error && error.message
    return { observabilitySanitizationError: message || 'Unable to sanitize observability payload' }
  }
}

/**
 * The folder is there for nearly all lines, so it is made only after an append has failed. A
 * second failure goes to the caller, which drops it. The file mode counts only when the append
 * creates the file.
 */
function appendLine(folder: string, line: string): void {
  const append = () => appendFileSync(journalFile(folder), line, { mode: 0o600 })
  try {
    append()
  } catch {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    append()
  }
}
