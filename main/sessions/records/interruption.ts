import type { SessionMessage } from '../../../common/sessions/session-types'

/** The pages show a turn that holds it as interrupted. */
export const INTERRUPTION = { role: 'info', content: 'Response interrupted' } as const

export function endsInterrupted(messages: readonly Readonly<SessionMessage>[]): boolean {
  const last = messages.findLast(({ isQueued }) => !isQueued)
  return last?.role === INTERRUPTION.role && last.content === INTERRUPTION.content
}

/** Whether the last turn has no end, as when the program was killed: a question without an answer, or a step on the way. */
export function isCutOff(messages: readonly Readonly<SessionMessage>[]): boolean {
  const last = messages.findLast(({ isQueued }) => !isQueued)
  return last?.role === 'user' || last?.role === 'tool' || (last?.role === 'assistant' && last.isIntermediate === true)
}
