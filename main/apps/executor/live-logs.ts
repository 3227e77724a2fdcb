/*
 * Turns log content into trimmed lines of limited length and hands them on in batches. A batch
 * leaves at 20 lines, at 12,000 characters or 250 ms after the first add, whichever comes first,
 * and carries the latest status.
 */
import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import { cutText } from '../../../common/cut-text'

const FLUSH_INTERVAL_MS = 250
const BATCH_LINE_LIMIT = 20
const BATCH_CHAR_LIMIT = 12_000
const MAX_LINE_LENGTH = 2_000

export function normalizeLiveLogLines(content: unknown): string[] {
  if (content === undefined || content === null) return []
  return (typeof content === 'string' ? content : JSON.stringify(content))
    .replaceAll('\r', '')
    .split('\n')
    .map(line => line.trimEnd())
    .filter(Boolean)
    .map(line => (line.length > MAX_LINE_LENGTH ? `${cutText(line, MAX_LINE_LENGTH)}...(已截断)` : line))
}

/** Gathers the log lines of one run, so that a busy executor doesn't flood the pages. */
export class LiveLogBuffer {
  private lines: string[] = []
  private charCount = 0
  private status: AppStatus = APP_STATUS.RUNNING
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly push: (text: string, status: AppStatus) => void) {}

  add(lines: readonly string[], status: AppStatus): void {
    this.status = status
    for (const line of lines) {
      this.lines.push(line)
      // The extra 1 stands for the line break that flush puts in.
      this.charCount += line.length + 1
    }
    // A timer that runs already is kept, so steady adds can't put off the flush.
    if (this.lines.length >= BATCH_LINE_LIMIT || this.charCount >= BATCH_CHAR_LIMIT) this.flush()
    else this.timer ??= setTimeout(() => this.flush(), FLUSH_INTERVAL_MS).unref()
  }

  flush(): void {
    const { lines } = this
    clearTimeout(this.timer)
    this.timer = undefined
    // Emptied before the push, so lines added from within the callback start a new batch.
    this.lines = []
    this.charCount = 0
    if (lines.length > 0) this.push(lines.join('\n'), this.status)
  }
}
