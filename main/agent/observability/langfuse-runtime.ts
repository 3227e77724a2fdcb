import type { LangfuseGeneration, LangfuseGenerationAttributes } from '@langfuse/tracing'
import { errorText } from '../../../common/error-text'
import { redactKnownCredentials } from '../../../platform/journal/redaction'
import type { Environment } from '../../../platform/journal/trace-context'

export interface TraceLogger {
  info(...data: unknown[]): void
  warn(...data: unknown[]): void
}

const isSet = (value: string | undefined): boolean => Boolean(value?.trim())
const wordOf = (value: string | undefined): string | undefined => value?.trim().toLowerCase()

export const hasLangfuseCredentials = (environment: Environment = process.env): boolean =>
  isSet(environment.LANGFUSE_PUBLIC_KEY) && isSet(environment.LANGFUSE_SECRET_KEY)

/** Whether traces leave this machine. The shipped program switches this off before anything else. */
export function isLangfuseTracingEnabled(environment: Environment = process.env): boolean {
  const isSwitchedOff = ['false', '0'].includes(wordOf(environment.KORVANE_TRACE_ENABLED) ?? '')
  // The older name means the same service.
  const isForLangfuse = ['langfuse', 'langsmith'].includes(wordOf(environment.KORVANE_TRACE_PROVIDER) || 'langfuse')
  return !isSwitchedOff && isForLangfuse && hasLangfuseCredentials(environment)
}

const SECRET_JSON_MEMBER =
  /("(?:authorization|api[_-]?key|(?:access|refresh)[_-]?token|token|secret|password|cookie)"\s*:\s*)"[^"]*"/gi

/** The last look at what is sent out. Payloads have been sanitised before. */
export const maskSensitiveTraceData = ({ data }: { data: unknown }): unknown =>
  typeof data !== 'string' ? data : redactKnownCredentials(data.replace(SECRET_JSON_MEMBER, '$1"[REDACTED]"'))

let currentUserId: () => string | undefined = () => undefined

export function configureDebugTraceUserIdProvider(provider: () => string | undefined): void {
  currentUserId = provider
}

export function resolveDebugTraceUserId(explicitId?: unknown): string | undefined {
  if (typeof explicitId === 'string' && explicitId.trim()) return explicitId.trim()
  try {
    return currentUserId()?.trim() || undefined
  } catch {
    return undefined
  }
}

export interface ObservationStart {
  name: string
  type: 'chain' | 'tool' | 'span' | 'generation'
  attributes: LangfuseGenerationAttributes
  /** Now, when left out. */
  startTime?: Date
}

/** What all observations of a trace have in common. */
export interface TraceScope {
  traceName: string
  sessionId?: string
  userId?: string
  tags: string[]
}

type Tracing = typeof import('@langfuse/tracing')

/** One node in the tree of a Langfuse trace. */
export class TraceObservation {
  private constructor(
    private readonly tracing: Tracing,
    private readonly scope: TraceScope,
    private readonly observation: LangfuseGeneration,
  ) {}

  static start(
    tracing: Tracing,
    scope: TraceScope,
    { name, type, attributes, startTime }: ObservationStart,
    parent?: TraceObservation,
  ): TraceObservation {
    const observation = tracing.propagateAttributes(scope, () =>
      tracing.startObservation(name, attributes, {
        // The library has one signature a type; a generation takes the attributes of all of them.
        asType: type as 'generation',
        startTime,
        parentSpanContext: parent?.observation.otelSpan.spanContext(),
      }),
    )
    return new TraceObservation(tracing, scope, observation)
  }

  get id(): string {
    return this.observation.id
  }

  get traceId(): string {
    return this.observation.traceId
  }

  child(start: ObservationStart): TraceObservation {
    return TraceObservation.start(this.tracing, this.scope, start, this)
  }

  update(attributes: LangfuseGenerationAttributes): void {
    this.observation.update(attributes)
  }

  end(time?: Date): void {
    this.observation.end(time)
  }
}

export interface LangfuseRuntime {
  startTrace(scope: TraceScope, root: ObservationStart): TraceObservation
  flush(): Promise<void>
  shutdown(): Promise<void>
}

let runtime: Promise<LangfuseRuntime | undefined> | undefined

/** The exporter of this process. Nothing while tracing is off, and after a failed start. */
export async function ensureLangfuseRuntime(logger: TraceLogger = console): Promise<LangfuseRuntime | undefined> {
  if (!runtime && !isLangfuseTracingEnabled()) return undefined
  runtime ??= startRuntime().then(
    started => {
      logger.info('[debug-tracer] Langfuse tracing enabled')
      return started
    },
    error => {
      logger.warn('[debug-tracer] Langfuse initialization failed; tracing disabled for this process:', errorText(error))
      return undefined
    },
  )
  return runtime
}

/** Sends what is left and ends the exporter. */
export async function endLangfuseRuntime(): Promise<void> {
  const ending = runtime
  runtime = undefined
  await (await ending)?.shutdown()
}

async function startRuntime(): Promise<LangfuseRuntime> {
  const [{ LangfuseSpanProcessor }, { NodeTracerProvider }, tracing] = await Promise.all([
    import('@langfuse/otel'),
    import('@opentelemetry/sdk-trace-node'),
    import('@langfuse/tracing'),
  ])
  const { LANGFUSE_TRACING_ENVIRONMENT, LANGFUSE_RELEASE, NODE_ENV } = process.env
  const processor = new LangfuseSpanProcessor({
    environment: LANGFUSE_TRACING_ENVIRONMENT?.trim() || NODE_ENV?.trim() || 'development',
    release: LANGFUSE_RELEASE?.trim() || undefined,
    exportMode: 'batched',
    mediaUploadEnabled: false,
    mask: maskSensitiveTraceData,
  })
  const provider = new NodeTracerProvider({ spanProcessors: [processor] })
  provider.register()
  // The first registered provider of a process stays the general one, even after its end.
  tracing.setLangfuseTracerProvider(provider)
  return {
    startTrace: (scope, root) => TraceObservation.start(tracing, scope, root),
    flush: () => processor.forceFlush(),
    shutdown: () => provider.shutdown(),
  }
}
