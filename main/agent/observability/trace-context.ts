import { randomBytes } from 'node:crypto'
import { join, resolve } from 'node:path'

/** One traced operation, as the journal's writers see it. */
export interface ProviderCallTraceContext {
  traceId: string
  eventDir: string
  source: string
  /** True when a trace run of the main process exports the trace's provider calls itself. */
  parentManaged: boolean
  sessionId?: string
  turnId?: string
  workspaceId?: string
  requestId?: string
  operation?: string
  agentVersion?: string
  appRelease?: string
}

export type Environment = Readonly<Record<string, string | undefined>>

/** Where all journals lie; without a home nothing is journaled. */
export function resolveAiObservabilityHome(environment: Environment = process.env): string | undefined {
  const home = environment.KORVANE_OBSERVABILITY_HOME?.trim()
  if (home) return resolve(home)
  const logs = environment.KORVANE_LOG_HOME?.trim()
  return logs ? resolve(join(logs, 'ai-observability')) : undefined
}

export const generateAiTraceId = (): string => randomBytes(16).toString('hex')

/** The given id when it has the right form, else a new one. */
export const acceptTraceId = (traceId: string | undefined): string =>
  traceId !== undefined && /^[0-9a-f]{32}$/.test(traceId) ? traceId : generateAiTraceId()

export const datePartition = (time: Date = new Date()): string => time.toISOString().slice(0, 10)

export function contextValue(text: string | undefined): string | undefined {
  const value = text?.trim()
  return value && value.length <= 512 && !/[\u0000-\u001f\u007f]/.test(value) ? value : undefined
}
