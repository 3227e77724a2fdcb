/*
 * Records calls to the model's provider as journal events and keeps the purposes of tool calls in
 * the session's metadata. `startCall` makes a `RecordedCall`, whose constructor writes the start
 * event; its owner then reports headers, tokens and finally success or failure, which writes the
 * end event with the timings gathered so far. Trace context and known secrets are read from the
 * environment once, when the recorder is built. Without a trace id and an event folder the calls
 * can still be reported, but no journal event is written.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ApiResponse, ResponseBlock } from '../agent-sdk/messages-api'
import { debugLog } from '../agent-sdk/side-files/interceptor-log'
import { mergeAndWriteMetadata } from '../agent-sdk/side-files/session-side-files'
import { writeAiObservabilityEvent } from '../journal/journal'
import { redactCredentialText, sanitizeObservabilityValue } from '../journal/redaction'
import type { ProviderCallTraceContext } from '../journal/trace-context'
import { sha256 } from '../sha256'
import type { ApiFailure } from './api-failure'
import { secretsOf, setting } from './environment'

/** One attempt to get a response. */
export interface ProviderCall {
  url: string
  body: { model: string; [field: string]: unknown }
  /** The body as it is sent. */
  json: string
  /** Counts from 1. */
  attempt: number
  /** The first attempt, when this one repeats it. */
  first?: RecordedCall
  retryReason?: string
}

/**
 * A key from `Symbol.for` is the same in each module copy of a process, so separately loaded
 * bundles find one recorder.
 */
const INSTALLED = Symbol.for('korvane.provider-recorder')

/**
 * Answers the one recorder of this process. The application has it installed before the program starts;
 * a program that was started without that installs it itself.
 */
export function installProviderRecorder(): ProviderRecorder {
  const process_ = globalThis as { [INSTALLED]?: ProviderRecorder }
  // `??=` keeps the recorder that is already there, with the environment it read when it was
  // built.
  process_[INSTALLED] ??= new ProviderRecorder(process.env)
  return process_[INSTALLED]
}

/** Writes down what passes between this program and the model's provider, for the application. No secret gets out. */
export class ProviderRecorder {
  private readonly context: ProviderCallTraceContext | undefined
  private readonly secrets: string[]

  constructor(env: NodeJS.ProcessEnv) {
    this.context = traceContextOf(env)
    this.secrets = secretsOf(env)
  }

  startCall(call: ProviderCall): RecordedCall {
    debugLog(`Request to ${addressOnly(call.url)}, model ${call.body.model}, attempt ${call.attempt}`)
    // The call gets the cleaner as an arrow function, which keeps `this` bound to the recorder and
    // its secrets.
    return new RecordedCall(call, this.context, value => this.withoutSecrets(value))
  }

  /** Keeps what the model says its tool calls are for. */
  recordToolNames(content: readonly ResponseBlock[]): void {
    const named = content.flatMap(block => {
      // An empty array drops the block: `flatMap` leaves out blocks that aren't tool calls and
      // those without a usable purpose.
      if (block.type !== 'tool_use') return []
      const { _intent, _displayName } = block.input
      const intent = typeof _intent === 'string' ? this.cleanText(_intent) : undefined
      const displayName = typeof _displayName === 'string' ? this.cleanText(_displayName) : undefined
      return intent || displayName ? [[block.id, { intent, displayName }] as const] : []
    })
    // Keyed by the id of the tool call, so an entry that is already there for the same id is
    // replaced. With nothing named, the metadata isn't touched.
    if (named.length > 0) mergeAndWriteMetadata(metadata => Object.assign(metadata, Object.fromEntries(named)))
  }

  /**
   * An arrow property rather than a method, because callers take it off the recorder and pass it
   * on by itself. The known secrets go first, then whatever the general redaction recognises.
   */
  readonly cleanText = (text: string): string =>
    redactCredentialText(this.secrets.reduce((clean, secret) => clean.replaceAll(secret, '[REDACTED]'), text))

  /** The journal masks what looks like a key. Ours are known, whatever they look like. */
  private withoutSecrets<Value>(value: Value): Value {
    // The search runs over the JSON text, which reaches strings at any depth without walking the
    // value.
    const json = JSON.stringify(value)
    // A secret has to be escaped as it would be inside JSON: `a"b` appears there as `a\"b`.
    // `slice(1, -1)` takes off the quotes that `stringify` puts around it.
    const found = this.secrets
      .map(secret => JSON.stringify(secret).slice(1, -1))
      .filter(secret => json.includes(secret))
    // Spares the parsing when nothing was found; the caller then gets the same object, not a copy.
    if (found.length === 0) return value
    return JSON.parse(found.reduce((clean, secret) => clean.replaceAll(secret, '[REDACTED]'), json))
  }
}

/** One attempt, with a line in the journal for its start and one for its end. */
export class RecordedCall {
  readonly id = `call_${randomUUID()}`
  private readonly startedAt = performance.now()
  private reply: { status: number; statusText: string; latencyMs: number } | undefined
  /**
   * Stays undefined when the attempt ends before a token came, and the end event then has no time
   * for it.
   */
  private firstToken: { time: string; latencyMs: number } | undefined

  constructor(
    private readonly call: ProviderCall,
    private readonly context: ProviderCallTraceContext | undefined,
    private readonly clean: <Value>(value: Value) => Value,
  ) {
    if (!context) return
    // What is left after taking out the named fields counts as model parameters, `max_tokens` for
    // example.
    const { model, messages, system, tools, stream, ...modelParameters } = call.body
    // This hash changes with any change to a definition, while `toolsetRevision` below covers just
    // the names and their order. The event lists the tools by name; the hash leads to the file
    // with their definitions.
    const toolSchemaHash = tools ? sha256(JSON.stringify(tools)) : undefined
    if (toolSchemaHash) this.keepTools(toolSchemaHash, tools, context)
    this.write('model.call.start', {
      provider: 'anthropic',
      transport: 'messages_api',
      model,
      modelParameters,
      request: { ...call.body, tools: Array.isArray(tools) ? tools.map(tool => tool.name) : tools },
      requestHash: sha256(call.json),
      promptVersion: system && sha256(JSON.stringify(system)).slice(0, 16),
      toolsetRevision: Array.isArray(tools) ? sha256(tools.map(tool => tool.name).join('\n')).slice(0, 16) : undefined,
      toolSchemaHash,
      operation: context.operation,
      agentVersion: context.agentVersion,
      appRelease: context.appRelease,
      url: addressOnly(call.url),
      retryReason: call.retryReason,
      parentManaged: context.parentManaged,
    })
  }

  /** The definitions of the tools are most of a request, and mostly the same: one file a day holds each set of them. */
  private keepTools(hash: string, tools: unknown, { eventDir }: ProviderCallTraceContext): void {
    // The file stands beside the event folder, under the first 16 characters of the hash that the
    // start event carries in full. The hash is taken before secrets are removed from the
    // definitions.
    const file = join(dirname(eventDir), `tools-${hash.slice(0, 16)}.json`)
    if (existsSync(file)) return
    try {
      // `wx` fails if the file has appeared since the check above, so two processes can't
      // overwrite each other's. A failure here must not stop the request.
      writeFileSync(file, JSON.stringify(sanitizeObservabilityValue(this.clean(tools))), { flag: 'wx', mode: 0o600 })
    } catch {
      // Another call has just written it, or the disk is full.
    }
  }

  replied({ status, statusText }: Response): void {
    // Measured when this is called, so it has to be called as soon as the headers are there,
    // before the body is read.
    this.reply = { status, statusText, latencyMs: this.elapsed() }
  }

  sawToken(): void {
    // May be called for each token: `??=` keeps the first time.
    this.firstToken ??= { time: new Date().toISOString(), latencyMs: this.elapsed() }
  }

  succeeded(response: ApiResponse): void {
    const { input_tokens, output_tokens, cache_read_input_tokens, cache_creation_input_tokens } = response.usage
    this.end('model.call.complete', {
      status: 'success',
      model: response.model || this.call.body.model,
      output: response.content,
      providerResponse: { id: response.id, model: response.model, usage: response.usage },
      providerResponseId: response.id,
      finishReason: response.stop_reason,
      usageDetails: {
        input: input_tokens,
        output: output_tokens,
        cache_read_input_tokens: cache_read_input_tokens ?? undefined,
        cache_creation_input_tokens: cache_creation_input_tokens ?? undefined,
      },
    })
  }

  failed(failure: ApiFailure): void {
    const { errorType: type, requestId } = failure.details
    this.end('model.call.error', {
      status: 'error',
      model: this.call.body.model,
      error: { type, message: failure.message, requestId },
    })
  }

  private end(kind: string, data: Record<string, unknown>): void {
    // The fields about the reply are undefined when the attempt failed before headers arrived.
    this.write(kind, {
      ...data,
      httpStatus: this.reply?.status,
      httpStatusText: this.reply?.statusText || undefined,
      completionStartTime: this.firstToken?.time,
      responseHeadersLatencyMs: this.reply?.latencyMs,
      timeToFirstTokenMs: this.firstToken?.latencyMs,
      latencyMs: this.elapsed(),
    })
  }

  private write(kind: string, data: Record<string, unknown>): void {
    if (!this.context) return
    // `first` is set only on a repeat. A first attempt is therefore written without a parent or an
    // attempt number; a second one carries 2 and the id of the first.
    const { attempt, first } = this.call
    writeAiObservabilityEvent(this.context, kind, this.clean(data), {
      level: kind === 'model.call.error' ? 'ERROR' : 'DEFAULT',
      providerCallId: this.id,
      parentCallId: first?.id,
      attempt: first && attempt,
    })
  }

  private elapsed(): number {
    return Math.round(performance.now() - this.startedAt)
  }
}

function traceContextOf(env: NodeJS.ProcessEnv): ProviderCallTraceContext | undefined {
  const value = (name: string) => setting(env, `DRELLIS_OBSERVABILITY_${name}`)
  const traceId = value('TRACE_ID')
  const eventDir = value('EVENT_DIR')
  // Both are needed to write an event at all; the other settings may be missing.
  if (!traceId || !eventDir) return undefined
  return {
    traceId,
    eventDir,
    source: value('SOURCE') ?? 'unknown',
    parentManaged: value('PARENT_MANAGED') === '1',
    sessionId: value('SESSION_ID'),
    turnId: value('TURN_ID'),
    workspaceId: value('WORKSPACE_ID'),
    requestId: value('REQUEST_ID'),
    operation: value('OPERATION'),
    agentVersion: value('AGENT_VERSION'),
    appRelease: value('APP_RELEASE'),
  }
}

/** An address may carry a password or a key. */
function addressOnly(url: string): string {
  try {
    const { origin, pathname } = new URL(url)
    return origin + pathname
  } catch {
    return 'an invalid address'
  }
}
