import type { SessionMessage } from '../../../common/sessions/session-types'
import { readUserCommand } from '../../agent/prompt/user-command'

/** The pages show a turn that holds it as interrupted. */
export const INTERRUPTION = { role: 'info', content: 'Response interrupted' } as const

/** The `statusType` of the notice that a turn goes without some sources. */
export const SOURCES_MISSING = 'sources_missing'

export function endsInterrupted(messages: readonly Readonly<SessionMessage>[]): boolean {
  const last = messages.findLast(({ isQueued }) => !isQueued)
  return last?.role === INTERRUPTION.role && last.content === INTERRUPTION.content
}

/** Subagents also work beside an answer. Only what they had begun and not ended was cut off. */
const isEndedBeside = ({ parentToolUseId, toolStatus }: Readonly<SessionMessage>): boolean =>
  Boolean(parentToolUseId) && toolStatus !== 'executing'

/** The last of what was said. Thoughts and some notices lead to something, and messages that wait come later. */
function lastWord(messages: readonly Readonly<SessionMessage>[]): Readonly<SessionMessage> | undefined {
  const said = messages.filter(({ isQueued }) => !isQueued)
  const question = said.findLast(({ role }) => role === 'user')
  // Whoever asks for a compaction has its notice for an answer.
  const isCompactionAsked = readUserCommand(question?.content ?? '') !== undefined
  const isOnTheWay = ({ lane, statusType }: Readonly<SessionMessage>) =>
    lane === 'thinking' ||
    statusType === SOURCES_MISSING ||
    (statusType === 'compaction_complete' && !isCompactionAsked)
  return said.findLast(message => !isOnTheWay(message) && !isEndedBeside(message))
}

/** The failure that had the last word. Its turn then counts as failed, wherever that is told. */
export function lastFailure(messages: readonly Readonly<SessionMessage>[]): Readonly<SessionMessage> | undefined {
  const last = lastWord(messages)
  return last?.role === 'error' ? last : undefined
}

/** Whether the last turn ends with a step on the way. */
export function endsInWork(messages: readonly Readonly<SessionMessage>[]): boolean {
  const last = lastWord(messages)
  return last?.role === 'tool' || (last?.role === 'assistant' && last.isIntermediate === true)
}

/** Whether the last turn has no end, as when the program was killed: a question without an answer, or a step on the way. */
export const isCutOff = (messages: readonly Readonly<SessionMessage>[]): boolean =>
  lastWord(messages)?.role === 'user' || endsInWork(messages)
