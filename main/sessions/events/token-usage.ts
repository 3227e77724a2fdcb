/*
 * Keeps a session's token count up to date, during a turn from usage_update and at its end from
 * complete. Both start from the stored count, or the defaults if there is none, and overwrite only
 * the fields they know.
 */
import type { TokenUsage } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'
import { DEFAULT_TOKEN_USAGE } from '../records/message-records'
import type { EventHandlers } from './event-handlers'

/** Output and cost add up over the turns; the others are those of the last call. */
export const usageEvents: EventHandlers<'complete' | 'usage_update'> = {
  complete({ transcript }, session, { usage }) {
    if (!usage) return
    const known = usageOf(session)
    const { inputTokens, cacheReadTokens = 0, cacheCreationTokens = 0, costUsd = 0 } = usage
    // With 200 known output tokens, a call with 1000 in and 50 out gives 250 output and 1250
    // total.
    const outputTokens = known.outputTokens + usage.outputTokens
    transcript.setTokenUsage(session, {
      ...known,
      inputTokens,
      outputTokens,
      totalTokens: inputTokens + outputTokens,
      costUsd: known.costUsd + costUsd,
      cacheReadTokens,
      cacheCreationTokens,
      contextWindow: usage.contextWindow ?? known.contextWindow,
    })
  },

  usage_update({ transcript, publisher }, session, { usage: { inputTokens, contextWindow } }) {
    // Output, total and cost stay as they are until complete arrives.
    const known = usageOf(session)
    transcript.setTokenUsage(session, {
      ...known,
      inputTokens,
      contextWindow: contextWindow ?? known.contextWindow,
    })
    publisher.send(session, { type: 'usage_update', tokenUsage: { inputTokens, contextWindow } })
  },
}

const usageOf = ({ tokenUsage }: ManagedSession): TokenUsage => tokenUsage ?? DEFAULT_TOKEN_USAGE
