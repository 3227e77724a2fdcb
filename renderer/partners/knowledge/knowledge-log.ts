import { safeWorkspaceBridgeErrorMessage, workspaceOperationFailureReasonCode } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'

/** Ids, counts and flags; never titles, file names, addresses or tokens. */
export type KnowledgeLogFields = Record<string, string | number | boolean>

export const logKnowledge = (event: string, fields: KnowledgeLogFields) =>
  console.info(`[digital-human:knowledge] ${event}`, fields)

/** The failure's own text can name a file, so only its kind is written. */
export const logKnowledgeFailure = (event: string, fields: KnowledgeLogFields, failure: unknown) =>
  console.warn(`[digital-human:knowledge] ${event}-fail`, {
    ...fields,
    reasonCode: workspaceOperationFailureReasonCode(failure),
  })

export const tellFailure = (failure: unknown, fallback: string) =>
  appToast.error(safeWorkspaceBridgeErrorMessage(failure, fallback))
