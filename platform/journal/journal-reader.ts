import type { Dirent } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { AI_OBSERVABILITY_SCHEMA_VERSION } from './journal'
import { type Environment, isTraceId, resolveAiObservabilityHome } from './trace-context'

const optionalText = z.string().optional().catch(undefined)

/** What readers rely on. The rest of a line is whatever its writer had to say. */
const journalRecordSchema = z.looseObject({
  schemaVersion: z.literal(AI_OBSERVABILITY_SCHEMA_VERSION),
  eventId: z.string(),
  timestamp: z.string(),
  kind: z.string(),
  sequence: z.number().catch(0),
  traceId: optionalText,
  sessionId: optionalText,
  turnId: optionalText,
  workspaceId: optionalText,
  requestId: optionalText,
  providerCallId: optionalText,
  parentCallId: optionalText,
  attempt: z.number().optional().catch(undefined),
  data: z.record(z.string(), z.unknown()).catch({}),
})

export type JournalRecord = z.infer<typeof journalRecordSchema>

/** One call of a model, put together from its lines. */
export interface ProviderCallRecord {
  providerCallId: string
  traceId: string
  start: JournalRecord
  /** How it ended. Missing while it runs, and for good when its program was killed. */
  terminal?: JournalRecord
  /** Says that the call has been exported. */
  exported?: JournalRecord
}

export function parseJournalLine(line: string): JournalRecord | undefined {
  try {
    return journalRecordSchema.safeParse(JSON.parse(line)).data
  } catch {
    return undefined
  }
}

const JOURNAL_FILE = /^events-\d+\.ndjson$/

/** The lines of all processes that took part in a trace, in their order. What can't be read is left out. */
export async function readAiObservabilityEvents(traceFolder: string): Promise<JournalRecord[]> {
  const records: JournalRecord[] = []
  try {
    for (const name of await readdir(traceFolder)) {
      if (!JOURNAL_FILE.test(name)) continue
      const text = await readFile(join(traceFolder, name), 'utf8')
      for (const line of text.split('\n')) {
        const record = parseJournalLine(line)
        if (record) records.push(record)
      }
    }
  } catch {
    // The trace may be gone, or its folder closed to us. What was read so far counts.
  }
  return records.sort((a, b) => timeOf(a) - timeOf(b) || a.sequence - b.sequence)
}

export const timeOf = (record: JournalRecord): number => Date.parse(record.timestamp) || 0

/** Takes the lines in the order of the journal. */
export function groupProviderCallRecords(records: readonly JournalRecord[]): ProviderCallRecord[] {
  const calls = new Map<string, ProviderCallRecord>()
  for (const record of records) {
    const { providerCallId, kind } = record
    if (!providerCallId) continue
    if (kind === 'model.call.start') {
      calls.set(providerCallId, { providerCallId, traceId: record.traceId ?? '', start: record })
      continue
    }
    const call = calls.get(providerCallId)
    if (!call) continue
    if (kind === 'model.call.complete' || kind === 'model.call.error') call.terminal = record
    else if (kind === 'langfuse.provider_call.exported') call.exported = record
  }
  return [...calls.values()].sort((a, b) => timeOf(a.start) - timeOf(b.start))
}

export interface TraceListOptions {
  modifiedSinceMs?: number
  limit?: number
}

/** The folders of all traces, the last changed first. */
export async function listAiObservabilityTraceDirectories(
  environment: Environment = process.env,
  { modifiedSinceMs = 0, limit = 1000 }: TraceListOptions = {},
): Promise<string[]> {
  const home = resolveAiObservabilityHome(environment)
  if (!home) return []
  const traces: { path: string; modifiedAt: number }[] = []
  for (const day of await foldersIn(join(home, 'traces'))) {
    for (const path of await foldersIn(day, isTraceId)) {
      const modifiedAt = await lastChange(path)
      if (modifiedAt >= modifiedSinceMs) traces.push({ path, modifiedAt })
    }
  }
  traces.sort((a, b) => b.modifiedAt - a.modifiedAt)
  return traces.slice(0, limit).map(({ path }) => path)
}

async function foldersIn(folder: string, isWanted: (name: string) => boolean = () => true): Promise<string[]> {
  let entries: Dirent[]
  try {
    entries = await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return []
    throw error
  }
  return entries.filter(entry => entry.isDirectory() && isWanted(entry.name)).map(({ name }) => join(folder, name))
}

/** Appending to a journal leaves the time of its folder as it was. */
async function lastChange(traceFolder: string): Promise<number> {
  const names = (await readdir(traceFolder)).filter(name => JOURNAL_FILE.test(name))
  const paths = [traceFolder, ...names.map(name => join(traceFolder, name))]
  const times = await Promise.all(paths.map(async path => (await stat(path)).mtimeMs))
  return Math.max(...times)
}
