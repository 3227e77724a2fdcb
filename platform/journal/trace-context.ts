import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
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

export const isTraceId = (text: string): boolean => /^[0-9a-f]{32}$/.test(text)

/** The given id when it has the right form, else a new one. */
export const acceptTraceId = (traceId: string | undefined): string =>
  traceId !== undefined && isTraceId(traceId) ? traceId : generateAiTraceId()

export const datePartition = (time: Date = new Date()): string => time.toISOString().slice(0, 10)

export function contextValue(text: string | undefined): string | undefined {
  const value = text?.trim()
  return value && value.length <= 512 && !/[\u0000-\u001f\u007f]/.test(value) ? value : undefined
}

export type TraceContextInput = Partial<Omit<ProviderCallTraceContext, 'eventDir'>>

/** Opens a trace with its folder. Nothing without an observability home, or when the folder can't be made. */
export function createProviderCallTraceContext(
  input: TraceContextInput = {},
  environment: Environment = process.env,
  now = new Date(),
): ProviderCallTraceContext | undefined {
  const home = resolveAiObservabilityHome(environment)
  if (!home) return undefined
  const traceId = acceptTraceId(input.traceId)
  // The trace keeps this folder past midnight: the agent program was given it.
  const eventDir = join(home, 'traces', datePartition(now), traceId)
  try {
    mkdirSync(eventDir, { recursive: true, mode: 0o700 })
  } catch {
    return undefined
  }
  return {
    traceId,
    eventDir,
    source: contextValue(input.source) ?? 'unknown',
    parentManaged: input.parentManaged ?? false,
    sessionId: contextValue(input.sessionId),
    turnId: contextValue(input.turnId),
    workspaceId: contextValue(input.workspaceId),
    requestId: contextValue(input.requestId),
    operation: contextValue(input.operation),
    agentVersion: contextValue(input.agentVersion),
    appRelease: contextValue(input.appRelease ?? environment.LANGFUSE_RELEASE),
  }
}

/** The variables through which the agent program learns its trace. */
const VARIABLES = {
  traceId: 'DRELLIS_OBSERVABILITY_TRACE_ID',
  eventDir: 'DRELLIS_OBSERVABILITY_EVENT_DIR',
  source: 'DRELLIS_OBSERVABILITY_SOURCE',
  parentManaged: 'DRELLIS_OBSERVABILITY_PARENT_MANAGED',
  sessionId: 'DRELLIS_OBSERVABILITY_SESSION_ID',
  turnId: 'DRELLIS_OBSERVABILITY_TURN_ID',
  workspaceId: 'DRELLIS_OBSERVABILITY_WORKSPACE_ID',
  requestId: 'DRELLIS_OBSERVABILITY_REQUEST_ID',
  operation: 'DRELLIS_OBSERVABILITY_OPERATION',
  agentVersion: 'DRELLIS_OBSERVABILITY_AGENT_VERSION',
  appRelease: 'DRELLIS_OBSERVABILITY_APP_RELEASE',
} as const satisfies Record<keyof ProviderCallTraceContext, string>

export const TRACE_CONTEXT_ENV_KEYS: readonly string[] = Object.values(VARIABLES)

/** Hands the trace to an agent program that is about to start. Without one, a trace left in the map is removed. */
export function applyProviderCallTraceContextEnvironment(
  environment: Record<string, string | undefined>,
  context: ProviderCallTraceContext | undefined,
): void {
  for (const name of TRACE_CONTEXT_ENV_KEYS) delete environment[name]
  if (!context) return
  const { parentManaged, ...texts } = context
  environment[VARIABLES.parentManaged] = parentManaged ? '1' : '0'
  for (const [field, value] of Object.entries(texts)) {
    if (value) environment[VARIABLES[field as keyof typeof texts]] = value
  }
}
