/*
 * Sends journaled provider calls to Langfuse as generations and notes each exported call in the
 * journal, which is how later passes know what is still pending. A caller with a trace of its own
 * hands in the parent observation; the standalone pass walks the recent journal folders instead,
 * opens a trace for each one with eligible calls and goes through the same export function.
 * Concurrent callers share one running pass, and a map of scan times carries over from pass to
 * pass. Shutdown runs a last pass before it ends the exporter.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { LangfuseGenerationAttributes } from '@langfuse/tracing'
import { errorText } from '../../../common/error-text'
import { writeAiObservabilityEvent } from '../../../platform/journal/journal'
import {
  groupProviderCallRecords,
  type JournalRecord,
  listAiObservabilityTraceDirectories,
  type ProviderCallRecord,
  readAiObservabilityEvents,
  timeOf,
} from '../../../platform/journal/journal-reader'
import type { ProviderCallTraceContext } from '../../../platform/journal/trace-context'
import {
  endLangfuseRuntime,
  ensureLangfuseRuntime,
  type LangfuseRuntime,
  resolveDebugTraceUserId,
  type TraceLogger,
  type TraceObservation,
} from './langfuse-runtime'

/** The agent program may still be writing when its run ends. */
const SETTLE_TIMEOUT_MS = 500
const SETTLE_INTERVAL_MS = 25
const MAX_TRACES_PER_PASS = 1000
const PASS_WINDOW_MS = 7 * 24 * 60 * 60_000
/** Until then, a run's own export may still be on its way. */
const RECOVERY_GRACE_MS = 30_000

/**
 * Makes a generation of each call that hasn't been exported, and notes in the journal that it has been. Answers how
 * many. After a failed upload nothing is noted, so that a later pass takes the calls again.
 */
export async function exportProviderCallRecords(
  parent: TraceObservation,
  context: ProviderCallTraceContext,
  options: { records?: readonly ProviderCallRecord[]; logger?: TraceLogger } = {},
): Promise<number> {
  const { logger = console } = options
  // Records that are handed in are taken as they are; only without them is the journal read, with
  // a wait for calls that are still open.
  const records = options.records ?? (await settledProviderCallRecords(context))
  const staged: { call: ProviderCallRecord; generation: TraceObservation }[] = []
  for (const call of records.filter(({ exported }) => !exported)) {
    // A call that can't be staged is left out and gets no note, while the others go on.
    try {
      staged.push({ call, generation: stageGeneration(parent, context, call) })
    } catch (error) {
      logger.warn('[debug-tracer] Failed to stage provider Generation:', errorText(error))
    }
  }
  if (staged.length === 0) return 0
  try {
    // The flush must come before the notes below. Noted first, a call whose upload then fails
    // would count as exported and be skipped from then on.
    await (await ensureLangfuseRuntime(logger))?.flush()
  } catch (error) {
    const text = '[debug-tracer] Langfuse provider Generation flush failed; journal remains pending:'
    logger.warn(text, errorText(error))
    return 0
  }
  for (const { call, generation } of staged) {
    const { providerCallId, start } = call
    const ids = { providerCallId, langfuseTraceId: generation.traceId }
    writeAiObservabilityEvent(
      context,
      'langfuse.provider_call.exported',
      { ...ids, langfuseObservationId: generation.id, parentObservationId: parent.id },
      { ...ids, source: 'langfuse-exporter', parentCallId: start.parentCallId, attempt: start.attempt },
    )
  }
  return staged.length
}

async function settledProviderCallRecords({ eventDir }: ProviderCallTraceContext): Promise<ProviderCallRecord[]> {
  const deadline = performance.now() + SETTLE_TIMEOUT_MS
  for (;;) {
    const records = groupProviderCallRecords(await readAiObservabilityEvents(eventDir))
    // An empty journal returns at once, because every() holds for an empty list. At the deadline
    // the records go back even with calls still open; staging marks those as incomplete.
    if (records.every(({ terminal }) => terminal) || performance.now() >= deadline) return records
    await wait(SETTLE_INTERVAL_MS)
  }
}

function stageGeneration(
  parent: TraceObservation,
  context: ProviderCallTraceContext,
  { providerCallId, start, terminal }: ProviderCallRecord,
): TraceObservation {
  const sent = start.data
  // Without a terminal event this is empty, so the status below isn't 'success' and the generation
  // gets the level ERROR, with a message that tells a missing end from a failed call.
  const got = terminal?.data ?? {}
  // The model that the answer names wins over the requested one, and it also goes into the
  // generation's name.
  const model = textOf(got.model) ?? textOf(sent.model)
  // What the agent program wrote goes on as it is; the service checks it.
  const attributes = {
    input: sent.request,
    model,
    modelParameters: sent.modelParameters,
    completionStartTime: textOf(got.completionStartTime) && new Date(String(got.completionStartTime)),
    version: sent.promptVersion,
    metadata: {
      correlationTraceId: context.traceId,
      provider: sent.provider,
      transport: sent.transport,
      providerCallId,
      parentCallId: start.parentCallId,
      attempt: start.attempt ?? 1,
      requestHash: sent.requestHash,
      promptVersion: sent.promptVersion,
      toolsetRevision: sent.toolsetRevision,
      toolSchemaHash: sent.toolSchemaHash,
      sessionId: context.sessionId,
      turnId: context.turnId,
      workspaceId: context.workspaceId,
      requestId: context.requestId,
      operation: context.operation ?? sent.operation,
      agentVersion: context.agentVersion ?? sent.agentVersion,
      appRelease: context.appRelease ?? sent.appRelease,
      url: sent.url,
      httpStatus: got.httpStatus,
      responseHeadersLatencyMs: got.responseHeadersLatencyMs,
      timeToFirstTokenMs: got.timeToFirstTokenMs,
      latencyMs: got.latencyMs,
      retryReason: sent.retryReason,
    },
    output: terminal ? outputOf(got) : { status: 'incomplete', reason: 'provider terminal event missing' },
    usageDetails: got.usageDetails,
    costDetails: got.costDetails,
    ...(got.status !== 'success' && {
      level: 'ERROR',
      statusMessage: terminal
        ? (textOf(got.httpStatusText) ?? 'Provider call failed')
        : 'Provider call did not emit a terminal event',
    }),
  } as LangfuseGenerationAttributes
  const generation = parent.child({
    name: `model.${sent.provider}.${model ?? 'unknown-model'}`,
    type: 'generation',
    attributes,
    startTime: new Date(start.timestamp),
  })
  // The times come from the journal, not from the moment of export. Only a call without a terminal
  // event is given no end time and so ends now.
  generation.end(terminal && new Date(terminal.timestamp))
  return generation
}

/**
 * Picks what belongs to the answer itself; latencies, usage and costs travel in other attributes
 * of the generation.
 */
const outputOf = ({ status, output, ...got }: JournalRecord['data']) => ({
  status,
  response: output,
  providerResponse: got.providerResponse,
  providerResponseId: got.providerResponseId,
  finishReason: got.finishReason,
  httpStatus: got.httpStatus,
  error: got.error,
})

/**
 * An empty string counts as missing too, so that a ?? after it moves on to the next choice.
 */
const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value) || undefined

/**
 * The pass under way, if there is one. Two passes at once could both find the same call unexported
 * and send it twice.
 */
let pass: Promise<void> | undefined
/** When each trace was last looked at, so that a full pass doesn't take the same ones again. */
const scannedAt = new Map<string, number>()

/** Exports the calls that belong to no run, and those whose run ended without exporting them. */
export function exportStandaloneProviderCallJournals(logger: TraceLogger = console): Promise<void> {
  // Cleared after success and failure alike, so the next call starts a fresh pass instead of
  // getting an old result.
  pass ??= runPass(logger).finally(() => {
    pass = undefined
  })
  return pass
}

async function runPass(logger: TraceLogger): Promise<void> {
  const runtime = await ensureLangfuseRuntime(logger)
  if (!runtime) return
  const modifiedSinceMs = Date.now() - PASS_WINDOW_MS
  // The list is asked for without a limit because the cap has to follow the sort below. Capped
  // here, folders could be left out before their scan times were compared.
  const folders = await listAiObservabilityTraceDirectories(process.env, { modifiedSinceMs, limit: Infinity })
  // Forgets folders that have dropped out of the list, so the map doesn't grow for as long as the
  // process lives.
  for (const folder of scannedAt.keys()) if (!folders.includes(folder)) scannedAt.delete(folder)
  // Folders never scanned count as 0 and come first; equal ones keep the order of the list. With
  // 1500 folders, the first pass takes 1000 and the second takes the other 500, then the 500 whose
  // scan is longest ago.
  folders.sort((a, b) => (scannedAt.get(a) ?? 0) - (scannedAt.get(b) ?? 0))
  for (const folder of folders.slice(0, MAX_TRACES_PER_PASS)) {
    // Marked before the work, so that a folder whose export throws goes to the back of the queue
    // and doesn't block the next pass.
    scannedAt.set(folder, Date.now())
    await exportTrace(runtime, folder, logger)
  }
}

async function exportTrace(runtime: LangfuseRuntime, eventDir: string, logger: TraceLogger): Promise<void> {
  const events = await readAiObservabilityEvents(eventDir)
  const runEnd = events.findLast(({ kind }) => kind === 'trace.complete' || kind === 'trace.error')
  // A run that ended 10 seconds ago is left alone for now; one that ended 40 seconds ago is taken
  // over.
  const isLeftByRun = runEnd !== undefined && timeOf(runEnd) <= Date.now() - RECOVERY_GRACE_MS
  // Open calls stay out here, as they may still finish. Calls that no run manages need no grace
  // period; managed ones wait until their run has ended and the grace is over.
  const records = groupProviderCallRecords(events).filter(
    ({ start, terminal, exported }) => terminal && !exported && (!start.data.parentManaged || isLeftByRun),
  )
  // The first eligible call supplies the ids, operation and start time for the whole trace.
  // Without one, no trace is opened.
  const first = records[0]?.start
  if (!first) return

  const { sessionId, turnId, workspaceId, requestId, data } = first
  const operation = textOf(data.operation) ?? 'standalone-provider-call'
  const context: ProviderCallTraceContext = {
    traceId: first.traceId ?? '',
    eventDir,
    source: 'standalone-provider-exporter',
    parentManaged: false,
    sessionId,
    turnId,
    workspaceId,
    requestId,
    operation,
    agentVersion: textOf(data.agentVersion),
    appRelease: textOf(data.appRelease) ?? process.env.LANGFUSE_RELEASE,
  }
  const isRecovered = Boolean(data.parentManaged)
  const correlationTraceId = context.traceId
  const name = `ai.${operation}`
  const root = runtime.startTrace(
    {
      traceName: name,
      sessionId,
      userId: resolveDebugTraceUserId(),
      tags: ['korvane', isRecovered ? 'recovered-managed-provider-call' : 'standalone-provider-call'],
    },
    {
      name,
      type: 'chain',
      attributes: {
        input: { correlationTraceId, operation },
        metadata: {
          correlationTraceId,
          sessionId,
          turnId,
          workspaceId,
          appRelease: context.appRelease,
          recoveredFromManagedTrace: isRecovered,
        },
      },
      startTime: new Date(first.timestamp),
    },
  )
  linkTrace(context, root)
  const providerCallCount = await exportProviderCallRecords(root, context, { records, logger })
  root.update({ output: { status: 'complete', providerCallCount } })
  // Ends with the latest terminal event rather than now. The filter above admits only calls that
  // have one, so the 0 merely satisfies the types.
  root.end(new Date(Math.max(...records.map(({ terminal }) => (terminal ? timeOf(terminal) : 0)))))
}

/** Notes in the journal which trace of Langfuse shows the same. */
export function linkTrace(context: ProviderCallTraceContext, root: TraceObservation): void {
  writeAiObservabilityEvent(
    context,
    'langfuse.trace_linked',
    { langfuseTraceId: root.traceId, langfuseObservationId: root.id },
    { source: 'langfuse-exporter', langfuseTraceId: root.traceId },
  )
}

let shutdown: Promise<void> | undefined

/** For the program's end: exports what is left, then ends the exporter. */
export function shutdownDebugTracing(): Promise<void> {
  // Repeated calls during the shutdown wait for the same one.
  shutdown ??= endTracing().finally(() => {
    shutdown = undefined
  })
  return shutdown
}

async function endTracing(): Promise<void> {
  // The newest traces come first, as in a first pass.
  scannedAt.clear()
  // Has to come before the exporter ends: the pass asks for the runtime and would otherwise start
  // a new one that nobody shuts down.
  await exportStandaloneProviderCallJournals()
  try {
    await endLangfuseRuntime()
  } catch (error) {
    // Logged and not thrown, so a failing exporter doesn't make the program's end fail.
    console.error('[debug-tracer] Langfuse shutdown failed:', errorText(error))
  }
}
