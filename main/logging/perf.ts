/*
 * Times operations and turns the results into metrics, running statistics and lines on stderr. A
 * measurement begins in `start` or `span`, the two `measure` methods building on `start`, and ends
 * in `record`, which reads the clock once more and decides whether the result is kept. Settings,
 * recent metrics and statistics are module state, so all callers in the process share them.
 */
import { logTime } from '../../common/log-time'
import { isDebugEnabled } from './debug-logger'

export type PerfMetadata = Record<string, unknown>

export interface PerfMark {
  name: string
  /** A reading of the monotonic clock, like `startTime` and `endTime`. */
  time: number
  /**
   * Milliseconds since the span began, not since the mark before.
   */
  elapsed: number
}

export interface PerfMetric {
  name: string
  startTime: number
  endTime: number
  duration: number
  marks: PerfMark[]
  metadata?: PerfMetadata
}

export interface PerfStats {
  count: number
  totalMs: number
  minMs: number
  maxMs: number
  avgMs: number
  p50Ms: number
  p95Ms: number
}

export interface PerfSettings {
  /**
   * False does not suffice to turn measuring off: `isEnabled` also answers true while debug output
   * is on.
   */
  enabled: boolean
  /**
   * Shorter measurements still answer their duration but leave no metric, statistics or line.
   */
  minDurationMs: number
  /**
   * Runs synchronously within the ending call, after the statistics are updated and before the
   * line is printed.
   */
  onMetric?: (metric: PerfMetric) => void
}

export interface PerfSpan {
  mark(name: string): void
  setMetadata(key: string, value: unknown): void
  elapsed(): number
  /** Answers the duration in milliseconds, as every end does. */
  end(): number
}

const MAX_RECENT_METRICS = 1000
const MAX_DURATIONS = 100

let settings: PerfSettings = { enabled: false, minDurationMs: 0 }
let recentMetrics: PerfMetric[] = []
/**
 * Count, total and extremes cover everything since the last clearing; `latest` holds at most the
 * last hundred durations, for the percentiles.
 */
const statistics = new Map<string, PerfStats & { latest: number[] }>()

/** Measures named operations of the main process. It keeps and prints them only while debug output is on. */
export const perf = {
  start(name: string, metadata?: PerfMetadata): () => number {
    const startTime = performance.now()
    return () => record({ name, startTime, marks: [], metadata })
  },

  async measure<T>(name: string, operation: () => Promise<T>, metadata?: PerfMetadata): Promise<T> {
    const end = perf.start(name, metadata)
    try {
      // The `await` matters: without it `finally` would run while the operation is still pending.
      // A failed operation is recorded too, and its error passes on.
      return await operation()
    } finally {
      end()
    }
  },

  measureSync<T>(name: string, operation: () => T, metadata?: PerfMetadata): T {
    const end = perf.start(name, metadata)
    try {
      return operation()
    } finally {
      end()
    }
  },

  span(name: string, metadata: PerfMetadata = {}): PerfSpan {
    const startTime = performance.now()
    const marks: PerfMark[] = []
    // A copy, so that `setMetadata` does not change the caller's object.
    const collected = { ...metadata }
    return {
      mark(markName) {
        const time = performance.now()
        marks.push({ name: markName, time, elapsed: time - startTime })
      },
      setMetadata(key, value) {
        collected[key] = value
      },
      elapsed: () => performance.now() - startTime,
      // Empty metadata becomes undefined, or the printed line would end in `{}`.
      end: () =>
        record({ name, startTime, marks, metadata: Object.keys(collected).length > 0 ? collected : undefined }),
    }
  },

  // Builds new objects without `latest`, so callers cannot alter the running figures.
  getStats: (): Map<string, PerfStats> =>
    new Map([...statistics].map(([name, { latest: _, ...stats }]) => [name, stats])),

  getRecentMetrics: (): PerfMetric[] => [...recentMetrics],

  clearMetrics(): void {
    recentMetrics = []
    statistics.clear()
  },

  formatStatsSummary,

  configure(changes: Partial<PerfSettings>): void {
    settings = { ...settings, ...changes }
  },

  setEnabled: (enabled: boolean): void => perf.configure({ enabled }),
  isEnabled: (): boolean => settings.enabled || isDebugEnabled(),
}

/**
 * Answers the duration even when nothing is kept, so callers may rely on it while measuring is
 * off.
 */
function record(measured: Omit<PerfMetric, 'endTime' | 'duration'>): number {
  const endTime = performance.now()
  const duration = endTime - measured.startTime
  if (!perf.isEnabled() || duration < settings.minDurationMs) return duration
  const metric = { ...measured, endTime, duration }
  recentMetrics.push(metric)
  if (recentMetrics.length > MAX_RECENT_METRICS) recentMetrics.shift()
  addToStatistics(metric.name, duration)
  settings.onMetric?.(metric)
  process.stderr.write(formatMetric(metric))
  return duration
}

function addToStatistics(name: string, duration: number): void {
  const before = statistics.get(name)
  const latest = [...(before?.latest ?? []), duration].slice(-MAX_DURATIONS)
  // Sorts a copy, because `latest` must stay in order of arrival for `slice` to drop the oldest.
  // With 100 values the percentiles are read at indexes 50 and 95.
  const sorted = latest.toSorted((a, b) => a - b)
  const count = (before?.count ?? 0) + 1
  const totalMs = (before?.totalMs ?? 0) + duration
  statistics.set(name, {
    count,
    totalMs,
    minMs: Math.min(before?.minMs ?? Number.POSITIVE_INFINITY, duration),
    maxMs: Math.max(before?.maxMs ?? 0, duration),
    avgMs: totalMs / count,
    p50Ms: sorted[Math.floor(sorted.length * 0.5)] ?? duration,
    p95Ms: sorted[Math.floor(sorted.length * 0.95)] ?? duration,
    latest,
  })
}

function formatMetric({ name, duration, marks, metadata }: PerfMetric): string {
  // Without marks this is an empty string, and the parentheses are left out below.
  const steps = marks.map(mark => `${mark.name}:${mark.elapsed.toFixed(1)}ms`).join(' → ')
  const line = `${logTime()} [PERF] ${name}: ${duration.toFixed(2)}ms`
  return `${line}${steps && ` (${steps})`}${metadata ? ` ${JSON.stringify(metadata)}` : ''}\n`
}

function formatStatsSummary(): string {
  if (statistics.size === 0) return 'No performance metrics collected'
  const rule = '─'.repeat(80)
  // The columns take 40 + 8 + 3 × 10 = 78 characters, within the rule of 80. A longer name is not
  // cut and pushes its row to the right.
  const row = (name: string, count: string, ...times: string[]) =>
    name.padEnd(40) + count.padStart(8) + times.map(time => time.padStart(10)).join('')
  // The largest total comes first, so a quick operation that runs often can outrank a slow one.
  const rows = [...statistics]
    .sort(([, a], [, b]) => b.totalMs - a.totalMs)
    .map(([name, { count, avgMs, p50Ms, p95Ms }]) =>
      row(name, String(count), ...[avgMs, p50Ms, p95Ms].map(time => `${time.toFixed(1)}ms`)),
    )
  const header = row('Operation', 'Count', 'Avg', 'P50', 'P95')
  return ['Performance Summary:', rule, header, rule, ...rows, rule].join('\n')
}
