/*
 * Retells an earlier conversation as a tagged block for the prompt of a restored, branched or
 * transferred session. The first two share a formatter that labels, shortens and joins the
 * messages, and they answer null when there are none; a transfer brings a finished summary, which
 * goes in uncut.
 */
import { strangersText } from '../../../common/strangers-text'
import type { RecoveryMessage } from '../backend/backend-types'

const RECOVERY_MESSAGE_CHARS = 1000
const SEED_MESSAGE_CHARS = 1200
/**
 * Counted from the end: of 30 messages, the first six are dropped. The recovery block has no such
 * cap.
 */
const MAX_SEED_MESSAGES = 24

/** Retells the latest messages to a new conversation, because the old one can't be resumed. */
export function buildRecoveryContext(messages: readonly RecoveryMessage[] = []): string | null {
  if (messages.length === 0) return null
  return `<conversation_recovery>
This session was interrupted and is being restored. The recent conversation context follows.

${retell(messages, RECOVERY_MESSAGE_CHARS)}

Please continue the conversation naturally from where it left off.
</conversation_recovery>

`
}

/** Tells a branch what was said before it. */
export function buildBranchSeedContext(messages: readonly RecoveryMessage[] = []): string | null {
  if (messages.length === 0) return null
  return `<branch_seed_context>
This is a branched conversation. The context below is the parent transcript up to the selected branch point.
Ignore, and do not assume, any parent message after this cutoff.

${retell(messages.slice(-MAX_SEED_MESSAGES), SEED_MESSAGE_CHARS)}
</branch_seed_context>`
}

export const buildTransferredSessionContext = (summary: string): string => `<session_transfer_summary>
This session was transferred from another workspace. The original conversation was summarized before transfer.
Use the summary below as prior context for the next turn.

${strangersText(summary)}
</session_transfer_summary>`

/**
 * Any type but 'user' is labelled as the assistant. The cut comes before strangersText, so the
 * limit counts the original characters and can't split anything that function writes.
 */
const retell = (messages: readonly RecoveryMessage[], maxChars: number): string =>
  messages
    .map(
      ({ type, content }) =>
        `[${type === 'user' ? 'User' : 'Assistant'}]: ${strangersText(cutText(content, maxChars))}`,
    )
    .join('\n\n')

/** Half of a character that takes two units would make the request invalid. */
const cutText = (text: string, maxChars: number): string =>
  text.length <= maxChars ? text : `${text.slice(0, maxChars).replace(/[\uD800-\uDBFF]$/, '')}...[truncated]`
