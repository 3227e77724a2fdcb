/*
 * Runs the journal's writers, its reader and the trace context against real files in a temporary
 * home. That home is made anew before each test and removed after it, and it reaches the code
 * through an environment object, so the variables of the test process stay untouched. Records come
 * either from the writers or, where another process should have written them, from `line`, which
 * builds them by hand. File modes, folder names and modification times are part of what is
 * checked.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { writeAiObservabilityEvent, writeRuntimeObservabilityEvent } from './journal'
import {
  groupProviderCallRecords,
  listAiObservabilityTraceDirectories,
  parseJournalLine,
  readAiObservabilityEvents,
} from './journal-reader'
import { applyProviderCallTraceContextEnvironment, createProviderCallTraceContext } from './trace-context'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'korvane-journal-'))
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

/**
 * A function and not a constant, because `home` gets a new value before each test.
 */
const environment = () => ({ KORVANE_OBSERVABILITY_HOME: home })

/**
 * Opening may yield undefined. Throwing here spares the tests that check and names the cause when
 * the folder could not be made.
 */
function openTrace(input = {}, now?: Date) {
  const context = createProviderCallTraceContext(input, environment(), now)
  if (!context) throw new Error('There is no trace')
  return context
}

/** A line as the agent program writes it, into the journal of another process. */
const line = (fields: Record<string, unknown>) =>
  `${JSON.stringify({ schemaVersion: 1, eventId: 'e', timestamp: '2026-01-01T00:00:00.000Z', sequence: 1, ...fields })}\n`

it('opens a trace in the folder of its day and hands it to the agent program', () => {
  // Gives 32 lower-case hex digits, the one form in which a given id is kept.
  const traceId = 'ab'.repeat(16)
  // The limits of context texts: 512 characters pass and 513 do not, a tab inside drops the whole
  // text, and spaces around it are trimmed.
  const context = openTrace(
    { traceId, source: ' app-main ', sessionId: 's'.repeat(513), turnId: 't'.repeat(512), requestId: 'a\tb' },
    new Date('2026-03-01T23:59:59.999Z'),
  )
  expect(context.eventDir).toBe(join(home, 'traces', '2026-03-01', traceId))
  // The mask leaves the permission bits and cuts off those for the kind of file.
  expect(statSync(context.eventDir).mode & 0o777).toBe(0o700)

  // This context lost its request id to the tab, so the older one must vanish instead of being
  // taken for part of the new trace. `PATH` shows that foreign variables survive.
  const variables = { DRELLIS_OBSERVABILITY_REQUEST_ID: 'of an older trace', PATH: '/bin' }
  applyProviderCallTraceContextEnvironment(variables, context)
  expect(variables).toEqual({
    PATH: '/bin',
    DRELLIS_OBSERVABILITY_TRACE_ID: traceId,
    DRELLIS_OBSERVABILITY_EVENT_DIR: context.eventDir,
    DRELLIS_OBSERVABILITY_SOURCE: 'app-main',
    DRELLIS_OBSERVABILITY_PARENT_MANAGED: '0',
    DRELLIS_OBSERVABILITY_TURN_ID: 't'.repeat(512),
  })
  applyProviderCallTraceContextEnvironment(variables, undefined)
  expect(variables).toEqual({ PATH: '/bin' })

  // Upper-case digits are not converted: the id is replaced by a generated one.
  expect(openTrace({ traceId: traceId.toUpperCase() }).traceId).toMatch(/^[0-9a-f]{32}$/)
})

it('writes nothing without a home, and looks for it beside the logs when none is named', () => {
  // A name of blanks counts as no name, here and for the observability home below.
  expect(createProviderCallTraceContext({}, { KORVANE_LOG_HOME: ' ' })).toBeUndefined()
  expect(writeRuntimeObservabilityEvent('product.log', {}, {}, {})).toBeUndefined()
  const beside = { KORVANE_OBSERVABILITY_HOME: ' ', KORVANE_LOG_HOME: home }
  writeRuntimeObservabilityEvent('product.log', {}, {}, beside)
  expect(readdirSync(join(home, 'ai-observability', 'runtime'))).toHaveLength(1)
})

it('merges the journals of all processes and passes over what is no record', async () => {
  const context = openTrace({ sessionId: 's1' })
  // Written first but dated two seconds after the foreign lines, so it is expected last.
  writeAiObservabilityEvent(
    context,
    'trace.start',
    { apiKey: 'x', note: 'Bearer abc' },
    { timestamp: '2026-01-01T00:00:02Z' },
  )
  const foreign = join(context.eventDir, 'events-1.ndjson')
  // Both lines have the same timestamp and stand in reverse, so the expected order follows their
  // `sequence`.
  appendFileSync(foreign, line({ kind: 'second', sequence: 2 }) + line({ kind: 'first', data: 'no record' }))
  // Four things to pass over: an empty line, text that is no JSON, a record of another schema
  // version, and a last line cut off in the middle of a write.
  appendFileSync(foreign, `\nnot json\n${line({ kind: 'newer', schemaVersion: 2 })}{"schemaVersion":1,"eventId":"torn`)
  // The name has a letter where a journal has its process id, so its valid line must not turn up.
  appendFileSync(join(context.eventDir, 'events-a.ndjson'), line({ kind: 'other file' }))

  const records = await readAiObservabilityEvents(context.eventDir)
  expect(records.map(({ kind }) => kind)).toEqual(['first', 'second', 'trace.start'])
  expect(records[2]).toMatchObject({ sessionId: 's1', data: { apiKey: '[REDACTED]', note: 'Bearer [REDACTED]' } })
  expect(statSync(join(context.eventDir, `events-${process.pid}.ndjson`)).mode & 0o777).toBe(0o600)
  expect(await readAiObservabilityEvents(join(home, 'missing'))).toEqual([])
})

it('still writes a payload that cannot be copied', () => {
  const context = openTrace()
  // The getter throws as soon as the sanitizer reads the entries. The record is written
  // nevertheless, with the error's message in place of the payload.
  const hostile = {
    get field() {
      throw new Error('no access')
    },
  }
  writeAiObservabilityEvent(context, 'kind', hostile)
  const text = readFileSync(join(context.eventDir, `events-${process.pid}.ndjson`), 'utf8')
  expect(parseJournalLine(text)?.data).toEqual({ observabilitySanitizationError: 'no access' })
})

it('puts the calls of a model together', () => {
  // Call `a` ends once before it starts, then fails and is tried again. The start of attempt 2 and
  // the last end are expected to stand for it. Call `b` has a start and nothing else, and
  // `trace.complete` names no call.
  const records = [
    { kind: 'model.call.complete', providerCallId: 'a' },
    { kind: 'model.call.start', providerCallId: 'b', timestamp: '2026-01-01T00:00:05Z', traceId: 't' },
    { kind: 'model.call.start', providerCallId: 'a', attempt: 1 },
    { kind: 'model.call.error', providerCallId: 'a' },
    { kind: 'model.call.start', providerCallId: 'a', attempt: 2 },
    { kind: 'model.call.complete', providerCallId: 'a' },
    { kind: 'langfuse.provider_call.exported', providerCallId: 'a' },
    { kind: 'trace.complete' },
  ].flatMap(fields => parseJournalLine(line(fields)) ?? [])
  // `toMatchObject` compares the length of an array too, so the record without a call id must not
  // form a third group.
  expect(groupProviderCallRecords(records)).toMatchObject([
    {
      providerCallId: 'a',
      traceId: '',
      start: { attempt: 2 },
      terminal: { kind: 'model.call.complete' },
      exported: {},
    },
    { providerCallId: 'b', traceId: 't' },
  ])
})

it('lists traces by their last line, whatever the name of their day', async () => {
  const traces = ['1', '2', '3'].map(digit => join(home, 'traces', `day ${digit}`, digit.repeat(32)))
  const [first = '', second = '', third = ''] = traces
  // The folder `no trace` lies among the others but its name is no trace id, so no list below may
  // contain it.
  for (const path of [...traces, join(home, 'traces', 'day 1', 'no trace')]) mkdirSync(path, { recursive: true })
  appendFileSync(join(first, 'events-1.ndjson'), line({}))
  utimesSync(join(first, 'events-1.ndjson'), 4000, 4000)
  // Times are in seconds. They are set after the append, since creating a file changes the time of
  // its folder. `first` has the oldest folder, 1000, but the newest journal, 4000, and so comes
  // before 3000 and 2000.
  for (const [path, time] of [
    [first, 1000],
    [second, 3000],
    [third, 2000],
  ] as const)
    utimesSync(path, time, time)

  expect(await listAiObservabilityTraceDirectories(environment())).toEqual([first, second, third])
  expect(await listAiObservabilityTraceDirectories(environment(), { limit: 1 })).toEqual([first])
  // The bound is in milliseconds: 2500 seconds lets 4000 and 3000 pass and leaves out `third` with
  // 2000.
  const recent = await listAiObservabilityTraceDirectories(environment(), { modifiedSinceMs: 2_500_000 })
  expect(recent).toEqual([first, second])
  expect(await listAiObservabilityTraceDirectories({})).toEqual([])
})
