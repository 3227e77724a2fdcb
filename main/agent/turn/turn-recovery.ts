import type { ErrorCode } from '../../../common/sessions/error-definitions'
import { parseError } from '../../../common/sessions/parse-error'
import type { TypedError } from '../../../common/sessions/typed-error'
import { AgentProcessError } from '../../../platform/agent-sdk'

/** What the recovery rules know of an attempt. */
export interface AttemptRecord {
  /** A retry is never repeated. */
  readonly isRetry: boolean
  /** The attempt went on with an earlier conversation, its own or its parent's. Retries never do. */
  readonly wasResuming: boolean
  receivedAssistantContent: boolean
  /** The user hears nothing of a failure that the next attempt mends. */
  withheld?: ErrorCode
}

/** What happens after an attempt that ended without an answer. */
export type Recovery =
  | { action: 'finish' }
  | { action: 'report'; error: TypedError }
  /** The agent program failed as a process, and the reason has to be looked for. */
  | { action: 'diagnose'; errorMessage: string }
  /** The response at which a branch forks is gone, and a copy of the whole conversation stands ready. */
  | { action: 'resume-fork' }
  | { action: 'start-afresh' }
  | { action: 'repair-configuration' }
  | { action: 'start-program-again' }

/** Whether another attempt can mend the failure. It is noted in the record then. */
export function withholdFailure(record: AttemptRecord, { code }: TypedError): boolean {
  const isAboutConversation = code === 'conversation_lost' || code === 'branch_point_lost'
  const canMend = isAboutConversation ? record.wasResuming : code === 'damaged_configuration' && !record.isRetry
  if (canMend) record.withheld = code
  return canMend
}

/** For an attempt whose messages ended without a `complete` that could go out. */
export function decideStreamEnd(record: AttemptRecord): Recovery {
  if (record.withheld === 'branch_point_lost') return { action: 'resume-fork' }
  if (record.withheld === 'damaged_configuration') return { action: 'repair-configuration' }
  const isEmpty = record.wasResuming && !record.receivedAssistantContent
  return { action: isEmpty ? 'start-afresh' : 'finish' }
}

/** For an attempt whose query failed: the agent program ended without a result, or could not be started. */
export function decideFailure(failure: unknown, errorOutput: string, record: AttemptRecord): Recovery {
  if (failure instanceof AgentProcessError) {
    // An update may just be replacing the program.
    if (failure.isMissing && !record.isRetry) return { action: 'start-program-again' }
    const error = parseError(errorOutput || failure.message)
    return error.code === 'broken_installation'
      ? { action: 'report', error }
      : { action: 'diagnose', errorMessage: failure.message }
  }
  return record.wasResuming ? { action: 'start-afresh' } : { action: 'report', error: parseError(failure) }
}
