/** Why a command doesn't count as read-only. The first group comes from both shells, the last from PowerShell. */
export type ValidationReason =
  | { type: 'parse_error'; error: string }
  | { type: 'background_execution'; explanation: string }
  | { type: 'unsafe_command'; command: string; explanation: string }
  /** Bash gives the operator, PowerShell the target; Bash gives the target too when it is literal. */
  | { type: 'redirect'; op?: string; target?: string; explanation: string }
  | { type: 'env_assignment'; explanation: string }
  | { type: 'command_expansion'; explanation: string }
  | { type: 'process_substitution'; explanation: string }
  | { type: 'parameter_expansion'; explanation: string }
  /** A file name could become an option that writes or starts programs. */
  | { type: 'wildcard_option'; explanation: string }
  | {
      type:
        | 'powershell_unavailable'
        | 'assignment'
        | 'subexpression'
        | 'script_block'
        | 'dot_sourcing'
        | 'invoke_expression'
      explanation: string
    }

/** One simple command of the text. */
export interface SubcommandResult {
  command: string
  allowed: boolean
  reason?: string
}

export interface CommandValidationResult {
  allowed: boolean
  /** Why the first refused construct was refused. */
  reason?: ValidationReason
  /** Up to and including the first refusal. */
  subcommandResults?: SubcommandResult[]
}

/** Where the output of an otherwise read-only command may go. */
export interface WriteScope {
  /** The session's plans and data folders. */
  folders: readonly string[]
}
