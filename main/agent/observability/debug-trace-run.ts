import { errorText } from '../../../common/error-text'
import { type AiObservabilityEventOptions, writeAiObservabilityEvent } from '../../../platform/journal/journal'
import { sanitizeObservabilityValue as clean } from '../../../platform/journal/redaction'
import { createProviderCallTraceContext, type ProviderCallTraceContext } from '../../../platform/journal/trace-context'
import type { ProviderPromptTrace } from '../backend/backend-types'
import type { AgentEvent, AgentEventOf } from '../events/agent-event'
import { approxChars, extractErrorMessage, stringifyError, truncateString } from './error-text'
import {
  ensureLangfuseRuntime,
  hasLangfuseCredentials,
  isLangfuseTracingEnabled,
  type ObservationStart,
  resolveDebugTraceUserId,
  type TraceLogger,
  type TraceObservation,
} from './langfuse-runtime'
import { exportProviderCallRecords, linkTrace } from './provider-call-export'

export { configureDebugTraceUserIdProvider } from './langfuse-runtime'

const MAX_ERROR_CHARS = 20_000
const MAX_STATUS_CHARS = 2000

export interface DebugTraceRunInput {
  name: string
  inputs: unknown
  /** Its session, turn, workspace, request, version and user name the run in journal and trace. */
  metadata?: Record<string, unknown>
}

/** The record of one operation, from its start to its end. No operation of it ever fails. */
export interface DebugTraceRun {
  readonly traceId?: string
  /** For the agent programs of the run, whose calls of the model belong to it. */
  readonly providerCallContext?: ProviderCallTraceContext
  providerPrompt(prompt: ProviderPromptTrace): void
  event(event: AgentEvent): void
  /** Only the first `end` or `error` counts. */
  end(outputs: unknown): void
  error(error: unknown): void
}

const NOOP_RUN: DebugTraceRun = { providerPrompt() {}, event() {}, end() {}, error() {} }

let isMissingKeyReported = false

/** Begins to journal an operation, and to trace it with Langfuse where that is on. */
export function startDebugTraceRun(
  input: DebugTraceRunInput,
  { logger = console }: { logger?: TraceLogger } = {},
): DebugTraceRun {
  const { name, inputs, metadata = {} } = input
  const text = (field: string) => (typeof metadata[field] === 'string' ? metadata[field] : undefined)
  const context = createProviderCallTraceContext({
    source: 'app-main',
    parentManaged: true,
    operation: name,
    sessionId: text('sessionId'),
    turnId: text('turnId'),
    workspaceId: text('workspaceId'),
    requestId: text('requestId'),
    agentVersion: text('agentVersion'),
  })
  const traced = { correlationTraceId: context?.traceId, appRelease: process.env.LANGFUSE_RELEASE, ...metadata }
  const isTraced = isLangfuseTracingEnabled()
  if (!isTraced) reportMissingKeys(logger)
  if (!context && !isTraced) return NOOP_RUN

  const run = new JournaledRun(context, inputs, logger, isTraced ? startRoot() : undefined)
  run.journal('trace.start', { name, runType: 'chain', input: inputs, metadata: traced })
  return run

  async function startRoot(): Promise<TraceObservation | undefined> {
    const runtime = await ensureLangfuseRuntime(logger)
    const userId = resolveDebugTraceUserId(metadata.userId)
    const root = runtime?.startTrace(
      { traceName: name, sessionId: text('sessionId'), userId, tags: ['korvane'] },
      { name, type: 'chain', attributes: { input: clean(inputs), metadata: cleanRecord(traced) } },
    )
    if (root && context) linkTrace(context, root)
    return root
  }
}

function reportMissingKeys(logger: TraceLogger): void {
  const isWanted = process.env.KORVANE_TRACE_PROVIDER?.trim().toLowerCase() === 'langfuse'
  if (isMissingKeyReported || !isWanted || hasLangfuseCredentials()) return
  isMissingKeyReported = true
  logger.warn('[debug-tracer] Langfuse tracing requested but LANGFUSE_PUBLIC_KEY or LANGFUSE_SECRET_KEY is missing.')
}

type Observation = Promise<TraceObservation | undefined>

interface OpenTool {
  toolName: string
  attempt: number
  /** The failed call that this one repeats. */
  parentCallId?: string
  startedAt: number
  observation: Observation
}

class JournaledRun implements DebugTraceRun {
  private isEnded = false
  private readonly events: AgentEvent[] = []
  private readonly prompts: Record<string, unknown>[] = []
  private readonly openTools = new Map<string, OpenTool>()
  /** By tool, until the tool succeeds. */
  private readonly failures = new Map<string, { attempt: number; toolUseId: string; reason?: string }>()
  /** Each step on an observation waits for its start, so steps keep their order. */
  private readonly observation: Observation

  constructor(
    readonly providerCallContext: ProviderCallTraceContext | undefined,
    private readonly inputs: unknown,
    private readonly logger: TraceLogger,
    root: Observation = Promise.resolve(undefined),
  ) {
    this.observation = root.catch(error => {
      logger.warn('[debug-tracer] Langfuse observation creation failed:', errorText(error))
      return undefined
    })
  }

  get traceId(): string | undefined {
    return this.providerCallContext?.traceId
  }

  journal(kind: string, data: unknown, options: AiObservabilityEventOptions = {}): void {
    const context = this.providerCallContext
    if (context) writeAiObservabilityEvent(context, kind, data, { source: 'agent-runtime', ...options })
  }

  providerPrompt({ systemPrompt, userPrompt, options, metadata, ...prompt }: ProviderPromptTrace): void {
    if (this.isEnded) return
    const sizes = { systemPromptChars: approxChars(systemPrompt), userPromptChars: approxChars(userPrompt) }
    const record = cleanRecord({ ...prompt, systemPrompt, userPrompt, ...sizes, options, metadata })
    this.prompts.push(record)
    this.journal('provider.prompt.prepared', record)

    const providerPrompts = [...this.prompts]
    this.observe(this.observation, root => {
      root.update({ input: { ...cleanRecord(this.inputs), providerPrompts } })
      const child = root.child({
        name: `provider.prompt.${prompt.provider}`,
        type: 'span',
        attributes: { input: record, metadata: cleanRecord({ ...prompt, ...sizes, ...metadata }) },
      })
      child.update({ output: { status: 'captured' } })
      child.end()
    })
  }

  event(event: AgentEvent): void {
    if (this.isEnded) return
    switch (event.type) {
      case 'tool_start':
        this.startTool(event)
        break
      case 'tool_result':
        this.endTool(event)
        break
      // One a token: the completed text says the same.
      case 'text_delta':
      case 'thinking_delta':
        break
      default: {
        this.events.push(event)
        const isError = event.type === 'error' || event.type === 'typed_error'
        this.journal(`agent.event.${event.type}`, event, { level: isError ? 'ERROR' : 'DEFAULT' })
      }
    }
  }

  private startTool(event: AgentEventOf<'tool_start'>): void {
    const { toolName, toolUseId, input, intent, displayName, turnId, parentToolUseId } = event
    const open = this.openTools.get(toolUseId)
    if (open) {
      // The first start comes while the input is still being written.
      if (Object.keys(input).length === 0) return
      const { parentCallId, attempt } = open
      const ids = { toolCallId: toolUseId, parentCallId, attempt }
      this.journal('tool.call.input_updated', { toolName, input, inputPhase: 'complete' }, ids)
      this.observe(open.observation, tool => tool.update({ input: clean({ toolName, toolUseId, input }) }))
      return
    }
    const failure = this.failures.get(toolName)
    const attempt = (failure?.attempt ?? 0) + 1
    const parentCallId = failure?.toolUseId
    const retryReason = failure?.reason
    const observation = this.startChild({
      name: `tool.${toolName}`,
      type: 'tool',
      attributes: {
        input: clean({ toolName, toolUseId, input }),
        metadata: cleanRecord({
          toolName,
          toolUseId,
          turnId,
          parentToolUseId,
          intent,
          displayName,
          attempt,
          parentCallId,
          retryReason,
        }),
      },
    })
    this.openTools.set(toolUseId, { toolName, attempt, parentCallId, startedAt: Date.now(), observation })
    this.journal(
      'tool.call.start',
      { toolName, input, intent, displayName, parentToolUseId, retryReason },
      { toolCallId: toolUseId, parentCallId, attempt },
    )
  }

  private endTool(event: AgentEventOf<'tool_result'>): void {
    const { toolUseId, result, structuredContent, isError, turnId, parentToolUseId } = event
    const open = this.openTools.get(toolUseId)
    this.openTools.delete(toolUseId)
    const toolName = open?.toolName ?? event.toolName ?? 'unknown'
    const { attempt = 1, parentCallId, startedAt = Date.now() } = open ?? {}
    const errorReason = isError ? extractErrorMessage(result) : undefined
    if (isError) this.failures.set(toolName, { attempt, toolUseId, reason: errorReason })
    else this.failures.delete(toolName)

    const latencyMs = Math.max(0, Date.now() - startedAt)
    this.journal(
      isError ? 'tool.call.error' : 'tool.call.complete',
      { toolName, result, structuredContent, isError, errorReason, parentToolUseId, latencyMs },
      { level: isError ? 'ERROR' : 'DEFAULT', toolCallId: toolUseId, parentCallId, attempt },
    )
    const observation =
      open?.observation ??
      this.startChild({
        name: `tool.${toolName}`,
        type: 'tool',
        attributes: {
          input: { toolName, toolUseId },
          metadata: { toolUseId, turnId, parentToolUseId, missingStartEvent: true, attempt },
        },
      })
    this.observe(observation, tool => {
      const output = { toolName, toolUseId, result, ...(isError && { resultChars: result.length, structuredContent }) }
      if (isError) markFailed(tool, output, errorReason ?? stringifyError(output))
      else tool.update({ output: clean(output) })
      tool.end()
    })
  }

  end(outputs: unknown): void {
    if (!this.finish('parent run ended before tool_result')) return
    const output = { ...cleanRecord(outputs), events: this.events }
    this.journal('trace.complete', output)
    this.endRoot('end observation', root => root.update({ output: clean(output) }))
  }

  error(error: unknown): void {
    if (!this.finish('parent run errored before tool_result')) return
    this.journal('trace.error', { error, events: this.events }, { level: 'ERROR' })
    const message = stringifyError(error)
    const output = error instanceof Error ? truncateString(message, MAX_ERROR_CHARS) : error
    this.endRoot('end errored observation', root => markFailed(root, output, message))
  }

  /** False when the run has ended before. */
  private finish(reason: string): boolean {
    if (this.isEnded) return false
    this.isEnded = true
    for (const { observation } of this.openTools.values()) {
      this.observe(observation, tool => {
        tool.update({ output: { status: 'orphaned', reason } })
        tool.end()
      })
    }
    this.openTools.clear()
    return true
  }

  private endRoot(step: string, update: (root: TraceObservation) => void): void {
    const context = this.providerCallContext
    const end = async (root: TraceObservation) => {
      if (context) await exportProviderCallRecords(root, context, { logger: this.logger })
      update(root)
      root.end()
    }
    this.observe(this.observation, end, step)
  }

  private startChild(start: ObservationStart): Observation {
    return this.observation.then(root => root?.child(start)).catch(() => undefined)
  }

  /** Nobody waits for Langfuse. */
  private observe(
    observation: Observation,
    step: (observation: TraceObservation) => void | Promise<void>,
    name = 'update observation',
  ): void {
    observation
      .then(async started => started && (await step(started)))
      .catch(error => console.error(`[debug-tracer] Langfuse ${name} failed:`, errorText(error)))
  }
}

const markFailed = (observation: TraceObservation, error: unknown, message: string): void =>
  observation.update({
    level: 'ERROR',
    statusMessage: truncateString(message, MAX_STATUS_CHARS),
    output: { error: clean(error) },
  })

/** A value that is no record stands under "value". */
function cleanRecord(value: unknown): Record<string, unknown> {
  const copy = clean(value)
  return typeof copy === 'object' && copy !== null && !Array.isArray(copy) ? { ...copy } : { value: copy }
}
