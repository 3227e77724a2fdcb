import type { ScriptedAnswer, ScriptedFailure } from '../../agent-program/testing/scripted-reply'

/** An answer as plain data, so that it can also be handed over from outside. */
export interface PracticeAnswer extends Pick<ScriptedAnswer, 'json' | 'tools' | 'breakWith'> {
  thinking?: string
  text?: string
  /** Milliseconds between two pieces, when it is not to be the usual pace. */
  pace?: number
}

export type PracticeReply = PracticeAnswer | Pick<ScriptedFailure, 'status' | 'error' | 'errorType'>
