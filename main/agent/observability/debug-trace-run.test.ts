import { appendFileSync, mkdtempSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ReadableSpan, SpanExporter } from '@opentelemetry/sdk-trace-node'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { parseError } from '../../../common/sessions/parse-error'
import { writeAiObservabilityEvent } from '../../../platform/journal/journal'
import { type JournalRecord, readAiObservabilityEvents } from '../../../platform/journal/journal-reader'
import { createProviderCallTraceContext } from '../../../platform/journal/trace-context'
import type { AgentEvent } from '../events/agent-event'
import { startDebugTraceRun } from './debug-trace-run'
import { isLangfuseTracingEnabled, maskSensitiveTraceData } from './langfuse-runtime'
import { exportStandaloneProviderCallJournals, shutdownDebugTracing } from './provider-call-export'

const sent = vi.hoisted((): { spans: ReadableSpan[]; fails: boolean } => ({ spans: [], fails: false }))

// The real tracer, with spans kept in memory in place of the upload.
vi.mock('@langfuse/otel', async importActual => {
  const actual = await importActual<typeof import('@langfuse/otel')>()
  const exporter: SpanExporter = {
    export(spans, report) {
      sent.spans.push(...spans)
      report({ code: 0 })
    },
    shutdown: async () => {},
  }
  class LangfuseSpanProcessor extends actual.LangfuseSpanProcessor {
    constructor(options: ConstructorParameters<typeof actual.LangfuseSpanProcessor>[0]) {
      super({ ...options, exporter })
    }
    override async forceFlush(): Promise<void> {
      if (sent.fails) throw new Error('offline')
      await super.forceFlush()
    }
  }
  return { ...actual, LangfuseSpanProcessor }
})

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'korvane-trace-'))
  vi.stubEnv('KORVANE_OBSERVABILITY_HOME', home)
  vi.stubEnv('KORVANE_TRACE_ENABLED', 'false')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

const logger = { info: vi.fn(), warn: vi.fn() }
const toolStart = (toolUseId: string, toolName = 'Bash', input = {}): AgentEvent => ({
  type: 'tool_start',
  toolUseId,
  toolName,
  input,
})
const toolResult = (toolUseId: string, result: string, isError = false): AgentEvent => ({
  type: 'tool_result',
  toolUseId,
  result,
  isError,
})

describe('the journal of a run', () => {
  async function journalOf(...events: AgentEvent[]): Promise<JournalRecord[]> {
    const run = startDebugTraceRun({ name: 'agent.sendMessage', inputs: {}, metadata: { sessionId: 's1' } })
    for (const event of events) run.event(event)
    run.end({ status: 'complete' })
    run.error(new Error('too late'))
    run.event({ type: 'text_delta', text: 'too late' })
    return readAiObservabilityEvents(run.providerCallContext?.eventDir ?? '')
  }

  it('has its start, its events without deltas, and one end', async () => {
    const records = await journalOf(
      { type: 'text_delta', text: 'a' },
      { type: 'thinking_delta', text: 'a' },
      { type: 'typed_error', error: parseError('Bearer secret') },
      { type: 'complete' },
    )
    expect(records.map(({ kind }) => kind)).toEqual([
      'trace.start',
      'agent.event.typed_error',
      'agent.event.complete',
      'trace.complete',
    ])
    expect(records[0]).toMatchObject({ sessionId: 's1', source: 'agent-runtime', data: { name: 'agent.sendMessage' } })
    expect(records[1]).toMatchObject({ level: 'ERROR', data: { error: { originalError: 'Bearer [REDACTED]' } } })
    expect(records[3]?.data).toMatchObject({
      status: 'complete',
      events: [{ type: 'typed_error' }, { type: 'complete' }],
    })
  })

  it('counts the attempts of each tool until it succeeds', async () => {
    const records = await journalOf(
      toolStart('1'),
      toolStart('1', 'Bash', { command: 'ls' }),
      toolStart('1'),
      toolResult('1', '[ERROR] {"error":{"message":"no such file"}}', true),
      toolStart('2'),
      toolResult('2', 'done'),
      toolStart('3'),
      toolResult('4', 'without a start'),
    )
    const calls = records.filter(({ kind }) => kind.startsWith('tool.'))
    expect(
      calls.map(({ kind, toolCallId, attempt, parentCallId }) => [kind, toolCallId, attempt, parentCallId]),
    ).toEqual([
      ['tool.call.start', '1', 1, undefined],
      ['tool.call.input_updated', '1', 1, undefined],
      ['tool.call.error', '1', 1, undefined],
      ['tool.call.start', '2', 2, '1'],
      ['tool.call.complete', '2', 2, '1'],
      ['tool.call.start', '3', 1, undefined],
      ['tool.call.complete', '4', 1, undefined],
    ])
    expect(calls[3]?.data.retryReason).toBe('no such file')
  })

  it('is left out without a place for it', () => {
    vi.stubEnv('KORVANE_OBSERVABILITY_HOME', '')
    vi.stubEnv('KORVANE_LOG_HOME', '')
    const run = startDebugTraceRun({ name: 'n', inputs: {} })
    run.end({})
    expect(run.providerCallContext).toBeUndefined()
  })
})

it.each([
  [{}, true],
  [{ KORVANE_TRACE_ENABLED: ' FALSE ' }, false],
  [{ KORVANE_TRACE_ENABLED: 'no' }, true],
  [{ KORVANE_TRACE_PROVIDER: 'langsmith' }, true],
  [{ KORVANE_TRACE_PROVIDER: 'other' }, false],
  [{ LANGFUSE_SECRET_KEY: ' ' }, false],
])('with %j tracing is on: %s', (settings, isOn) => {
  const keys = { LANGFUSE_PUBLIC_KEY: 'p', LANGFUSE_SECRET_KEY: 's' }
  expect(isLangfuseTracingEnabled({ ...keys, ...settings })).toBe(isOn)
})

it('masks what is sent out', () => {
  expect(maskSensitiveTraceData({ data: '{"api-key" : "x", "note": "bearer y"}' })).toBe(
    '{"api-key" : "[REDACTED]", "note": "Bearer [REDACTED]"}',
  )
})

describe('with Langfuse', () => {
  beforeEach(() => {
    sent.fails = false
    sent.spans = []
    vi.stubEnv('KORVANE_TRACE_ENABLED', '')
    vi.stubEnv('LANGFUSE_PUBLIC_KEY', 'pk-lf-test')
    vi.stubEnv('LANGFUSE_SECRET_KEY', 'sk-lf-test')
  })
  afterEach(shutdownDebugTracing)

  function openTrace(parentManaged: boolean) {
    const context = createProviderCallTraceContext({ parentManaged, operation: 'mini-completion' })
    if (!context) throw new Error('There is no trace')
    return context
  }

  function writeCall(context: ReturnType<typeof openTrace>, providerCallId: string, status?: string): void {
    const { parentManaged, operation } = context
    const start = { provider: 'anthropic', model: 'claude', request: { messages: [] }, parentManaged, operation }
    writeAiObservabilityEvent(context, 'model.call.start', start, { providerCallId })
    if (status) writeAiObservabilityEvent(context, 'model.call.complete', { status, output: 'Hi' }, { providerCallId })
  }

  it('mirrors a run with its tools and the calls of its model', async () => {
    const run = startDebugTraceRun({ name: 'agent.sendMessage', inputs: { message: 'Hi' } }, { logger })
    run.event(toolStart('1'))
    run.event(toolResult('1', 'failed', true))
    run.event(toolStart('2', 'Read'))
    if (run.providerCallContext) writeCall({ ...run.providerCallContext }, 'a', 'success')
    if (run.providerCallContext) writeCall({ ...run.providerCallContext }, 'b')
    run.end({ status: 'complete' })
    await vi.waitFor(async () => {
      const records = await readAiObservabilityEvents(run.providerCallContext?.eventDir ?? '')
      expect(records.filter(({ kind }) => kind === 'langfuse.provider_call.exported')).toHaveLength(2)
    })
    await shutdownDebugTracing()

    const root = sent.spans.find(({ name }) => name === 'agent.sendMessage')
    const children = sent.spans.filter(span => span.parentSpanContext?.spanId === root?.spanContext().spanId)
    expect(children.map(({ name }) => name).sort()).toEqual([
      'model.anthropic.claude',
      'model.anthropic.claude',
      'tool.Bash',
      'tool.Read',
    ])
    expect(children.find(({ name }) => name === 'tool.Read')?.attributes['langfuse.observation.output']).toContain(
      'orphaned',
    )
    const messages = children.map(({ attributes }) => attributes['langfuse.observation.status_message']).filter(Boolean)
    expect(messages.sort()).toEqual(['Provider call did not emit a terminal event', 'failed'])
  })

  it('exports the calls of no run once, and again after a failed upload', async () => {
    const context = openTrace(false)
    writeCall(context, 'a', 'success')
    writeCall(context, 'still running')
    sent.fails = true
    await exportStandaloneProviderCallJournals(logger)
    sent.fails = false
    for (let pass = 0; pass < 2; pass++) await exportStandaloneProviderCallJournals(logger)

    const exported = (await readAiObservabilityEvents(context.eventDir)).filter(
      ({ kind }) => kind === 'langfuse.provider_call.exported',
    )
    expect(exported.map(({ providerCallId }) => providerCallId)).toEqual(['a'])
    await shutdownDebugTracing()
    expect(sent.spans.map(({ name }) => name).filter(name => name === 'ai.mini-completion')).toHaveLength(2)
  })

  it.each([
    { secondsAgo: 20, isExported: false },
    { secondsAgo: 40, isExported: true },
  ])('takes the calls of a run that ended $secondsAgo s ago: $isExported', async ({ secondsAgo, isExported }) => {
    const context = openTrace(true)
    writeCall(context, 'a', 'success')
    const timestamp = new Date(Date.now() - secondsAgo * 1000).toISOString()
    writeAiObservabilityEvent(context, 'trace.complete', {}, { timestamp })
    await exportStandaloneProviderCallJournals(logger)
    const kinds = (await readAiObservabilityEvents(context.eventDir)).map(({ kind }) => kind)
    expect(kinds.includes('langfuse.provider_call.exported')).toBe(isExported)
  })

  it('passes over traces older than a week', async () => {
    const context = openTrace(false)
    writeCall(context, 'a', 'success')
    const journal = join(context.eventDir, `events-${process.pid}.ndjson`)
    appendFileSync(journal, '')
    for (const path of [journal, context.eventDir]) utimesSync(path, 1000, 1000)
    await exportStandaloneProviderCallJournals(logger)
    const kinds = (await readAiObservabilityEvents(context.eventDir)).map(({ kind }) => kind)
    expect(kinds).not.toContain('langfuse.provider_call.exported')
  })
})
