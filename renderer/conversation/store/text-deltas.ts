/*
 * Gathers the streamed text pieces of one response for about 30 ms and passes them on as a single
 * event. A piece is merged into what is held under its key, and leaves through `apply` when the
 * timer fires or its session is flushed. Other events pass at once, even ahead of text still held,
 * so a session has to be flushed before an event that builds on its text.
 */
import type { AITaskUpdateEvent } from '../../shell/bridge/task-records'

export const TEXT_DELTA_FLUSH_MS = 30

/**
 * The timer is set by the first delta and not restarted by later ones, so text doesn't wait longer
 * in a steady stream.
 */
interface BufferedDelta {
  event: AITaskUpdateEvent
  timer: ReturnType<typeof setTimeout>
}

/** Holds streamed text back for a moment, so that a fast model causes one change of the page and not ten. */
export class TextDeltaBuffers {
  /** In the order of their first deltas. */
  private readonly buffers = new Map<string, BufferedDelta>()

  constructor(private readonly apply: (event: AITaskUpdateEvent) => void) {}

  bufferTextDeltaEvent(event: AITaskUpdateEvent): void {
    const key = getTextDeltaBufferKey(event)
    const buffered = key && this.buffers.get(key)
    if (!key) this.apply(event)
    else if (buffered) buffered.event = mergeTextDeltaEvent(buffered.event, event)
    else this.buffers.set(key, { event, timer: setTimeout(() => this.flush(key), TEXT_DELTA_FLUSH_MS) })
  }

  flushTextDeltaBuffersForSession(sessionId: string): void {
    for (const key of this.keysOf(sessionId)) this.flush(key)
  }

  /** The text is lost. */
  clearTextDeltaBuffersForSession(sessionId: string): void {
    for (const key of this.keysOf(sessionId)) this.take(key)
  }

  private keysOf(sessionId: string): string[] {
    return [...this.buffers].flatMap(([key, { event }]) => (event.sessionId === sessionId ? [key] : []))
  }

  private flush(key: string): void {
    const event = this.take(key)
    if (event) this.apply(event)
  }

  /**
   * Entry and timer go together: a timer left running would flush the next buffer of the same key
   * too early.
   */
  private take(key: string): AITaskUpdateEvent | undefined {
    const buffered = this.buffers.get(key)
    clearTimeout(buffered?.timer)
    this.buffers.delete(key)
    return buffered?.event
  }
}

/** Narration and answer of one model response share a buffer. */
export const getTextDeltaBufferKey = ({ type, sessionId, message }: AITaskUpdateEvent): string | undefined =>
  type === 'text_delta' && message ? `${sessionId}:${message.turnId || message.id}` : undefined

/**
 * Joins "Good " and "morning." into one delta under the first id, but drops the older text when
 * the newer starts over. The first `startsOver` is kept, or the joined text would no longer tell
 * of it.
 */
export function mergeTextDeltaEvent(older: AITaskUpdateEvent, newer: AITaskUpdateEvent): AITaskUpdateEvent {
  const [first, next] = [older.message, newer.message]
  if (!first || !next || next.startsOver) return newer
  const isIntermediate = Boolean(first.isIntermediate || next.isIntermediate)
  return {
    ...newer,
    message: {
      ...next,
      id: first.id,
      timestamp: first.timestamp,
      type: first.type === 'reasoning' ? 'reasoning' : next.type,
      content: first.content + next.content,
      startsOver: first.startsOver,
      parentToolUseId: next.parentToolUseId ?? first.parentToolUseId,
      isIntermediate,
      streamState: isIntermediate ? 'intermediate' : (next.streamState ?? first.streamState ?? 'pending'),
      reasoningLoading: Boolean(first.reasoningLoading || next.reasoningLoading),
      status: next.status ?? first.status,
    },
  }
}
