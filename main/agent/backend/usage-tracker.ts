/*
 * Keeps two sets of counts: those of the last message, which tell how full the context window is,
 * and the session's totals, which grow when a turn completes. `recordMessageUsage` replaces the
 * first set and reports an update, and `recordTurnComplete` adds to the second. The percentages
 * and warnings are computed from these on request.
 */
import type { UsageUpdate } from './backend-types'

/** Token counts as a provider reports them: the cache counts stand beside the input tokens. */
export interface ReportedUsage {
  inputTokens: number
  outputTokens?: number
  cacheReadTokens?: number
  cacheCreationTokens?: number
}

export interface MessageUsage extends Required<ReportedUsage> {
  timestamp: number
}

export interface SessionUsage {
  totalInputTokens: number
  totalOutputTokens: number
  totalCacheReadTokens: number
  totalCacheCreationTokens: number
  messageCount: number
  startedAt: number
}

export interface UsageTrackerOptions {
  /** In tokens. */
  contextWindow?: number
  onUsageUpdate?: (update: UsageUpdate) => void
  onDebug?: (text: string) => void
}

/** Counts a session's tokens and tells how full the model's context window is. */
export class UsageTracker {
  private sessionUsage = emptyUsage()
  private lastMessageUsage: MessageUsage | undefined
  private contextWindow: number | undefined

  constructor(private readonly options: UsageTrackerOptions = {}) {
    this.contextWindow = options.contextWindow
  }

  recordMessageUsage(usage: ReportedUsage): void {
    const { outputTokens = 0, cacheReadTokens = 0, cacheCreationTokens = 0 } = usage
    // Cached tokens fill the window too: 1,000 input, 8,000 read from the cache and 500 written to
    // it make 9,500.
    const inputTokens = usage.inputTokens + cacheReadTokens + cacheCreationTokens
    this.lastMessageUsage = { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens, timestamp: Date.now() }
    this.log(`Message usage: ${inputTokens} input, ${outputTokens} output, ${cacheReadTokens} cache read`)
    // The cache hit rate in this update covers completed turns only, as the totals don't yet hold
    // this message.
    this.options.onUsageUpdate?.(this.buildUsageUpdate())
  }

  /** Without a final usage the last message's counts. */
  recordTurnComplete(finalUsage: ReportedUsage | undefined = this.lastMessageUsage): void {
    const totals = this.sessionUsage
    if (finalUsage) {
      totals.totalInputTokens += finalUsage.inputTokens
      totals.totalOutputTokens += finalUsage.outputTokens ?? 0
      totals.totalCacheReadTokens += finalUsage.cacheReadTokens ?? 0
      totals.totalCacheCreationTokens += finalUsage.cacheCreationTokens ?? 0
      // Goes up once per completed turn that has a usage, however many messages were recorded in
      // it.
      totals.messageCount += 1
    }
    this.log(`Turn complete: ${totals.messageCount} messages, ${totals.totalInputTokens} total input`)
  }

  setContextWindow(tokens: number): void {
    this.contextWindow = tokens
    this.log(`Context window set: ${tokens}`)
  }

  getSessionUsage(): SessionUsage {
    // A copy, so that a caller can't change the running totals.
    return { ...this.sessionUsage }
  }

  /** From 0 to 1. */
  getCacheHitRate(): number {
    const { totalInputTokens, totalCacheReadTokens } = this.sessionUsage
    return totalInputTokens === 0 ? 0 : totalCacheReadTokens / totalInputTokens
  }

  /** Nothing while the window or its content is unknown. */
  getContextUsagePercent(): number | undefined {
    // A window of 0 also counts as unknown, which keeps the division below from giving infinity.
    if (!this.contextWindow || !this.lastMessageUsage) return undefined
    return (this.lastMessageUsage.inputTokens / this.contextWindow) * 100
  }

  isContextFilling(): boolean {
    // Exactly 80 is not yet filling: 160,000 of 200,000 tokens gives false. An unknown percentage
    // counts as 0.
    return (this.getContextUsagePercent() ?? 0) > 80
  }

  isContextCritical(): boolean {
    return (this.getContextUsagePercent() ?? 0) > 95
  }

  buildUsageUpdate(): UsageUpdate {
    return {
      inputTokens: this.lastMessageUsage?.inputTokens ?? 0,
      contextWindow: this.contextWindow,
      cacheHitRate: this.getCacheHitRate(),
    }
  }

  reset(): void {
    // Also starts a new `startedAt`. The context window stays, since it belongs to the model and
    // not to the counts.
    this.sessionUsage = emptyUsage()
    this.lastMessageUsage = undefined
    this.log('Usage tracker reset')
  }

  private log(text: string): void {
    this.options.onDebug?.(`[UsageTracker] ${text}`)
  }
}

const emptyUsage = (): SessionUsage => ({
  totalInputTokens: 0,
  totalOutputTokens: 0,
  totalCacheReadTokens: 0,
  totalCacheCreationTokens: 0,
  messageCount: 0,
  startedAt: Date.now(),
})
