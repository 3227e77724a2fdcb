import type { CompiledBlockedCommandHint } from '../../config/permission-rules/safe-mode-config'

/** A read-only pattern as the model is told about it. */
export interface PatternInfo {
  source: string
  comment?: string
}

/** Where a command left the pattern that came closest to it. */
export interface PatternMismatchAnalysis {
  matchedPrefix: string
  /** The number of characters that the pattern accepts. */
  failedAtPosition: number
  /** Empty when the command ends too early. */
  failedToken: string
  bestMatchPattern: PatternInfo
  suggestion?: string
}

export type BashRejectionReason =
  /** `char` is the character as shown. */
  | { type: 'control_char'; char: string; explanation: string }
  | { type: 'parse_error'; error: string }
  | {
      type: 'dangerous_operator'
      operator: string
      operatorType: 'redirect' | 'chain'
      explanation: string
      /** The literal target of a refused redirect. */
      target?: string
    }
  | { type: 'dangerous_substitution'; pattern: string; explanation: string }
  | {
      type: 'no_safe_pattern'
      /** The one simple command that failed. */
      command: string
      relevantPatterns: PatternInfo[]
      mismatchAnalysis?: PatternMismatchAnalysis
      commandHint?: CompiledBlockedCommandHint
    }
