export type RunnableAgentErrorCode =
  | 'INVALID_SLUG'
  | 'VALIDATION_FAILED'
  | 'AGENT_ALREADY_EXISTS'
  | 'AGENT_NOT_FOUND'
  | 'SLUG_MISMATCH'
  | 'RELEASE_NOTE_REQUIRED'

/** A refusal that pages show and that the agent's tools hand to the model with its details. */
export class RunnableAgentDomainError extends Error {
  constructor(
    readonly code: RunnableAgentErrorCode,
    message: string,
    readonly details?: Record<string, unknown>,
  ) {
    super(message)
    this.name = 'RunnableAgentDomainError'
  }
}
