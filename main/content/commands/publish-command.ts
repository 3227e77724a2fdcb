/*
 * Checks publish and review commands that arrive as unknown values, before anything relies on
 * their declared types. The publish check returns a refusal that names the first broken rule, or
 * undefined when the command passes; the review check answers yes or no. A member added to either
 * interface must also join the names allowed here, or commands that carry it are refused.
 */
import type { RevisionOutput } from '../../../common/content/worksets'
import { isRecord } from '../../../common/is-record'
import { hasOnly, isIdentity, isNonBlank } from './field-rules'

export interface WorkspaceContentPublishCommand extends RevisionOutput {
  expectedHead: string
  candidateDerivedFileId: string
  expectedPreviewId?: string
  reviewGrantId?: string
  /** The agent chose the file as a final result: no quality check and no approval. */
  automaticPresentation?: true
  idempotencyKey: string
}

export interface ReviewCommand extends RevisionOutput {
  candidateDerivedFileId: string
  previewObservationId: string
  idempotencyKey: string
}

const OUTPUT = ['worksetId', 'revisionId']
const CANDIDATE = ['outputKey', 'candidateDerivedFileId', 'idempotencyKey']
const REQUIRED = [...OUTPUT, 'expectedHead', ...CANDIDATE]
const OPTIONAL_IDS = ['expectedPreviewId', 'reviewGrantId']
const REVIEW_MEMBERS = [...OUTPUT, ...CANDIDATE, 'previewObservationId']

export function validatePublishCommand(command: unknown) {
  const invalid = (message: string) =>
    ({ ok: false, status: 'inspection_error', code: 'INVALID_COMMAND', message }) as const
  if (!isRecord(command)) return invalid('Publish command is invalid')
  if (!hasOnly(command, [...REQUIRED, ...OPTIONAL_IDS, 'automaticPresentation'])) {
    return invalid('Publish command contains caller-controlled context or unknown fields')
  }
  // Reports the first failing name in list order: a command without worksetId and expectedHead
  // hears about worksetId.
  const missing = REQUIRED.find(name => !isIdentity(command[name]))
  if (missing) return invalid(`${missing} is required and must be at most 200 characters`)
  // Here undefined counts as absent, while null or a string of spaces is refused.
  if (OPTIONAL_IDS.some(name => command[name] !== undefined && !isNonBlank(command[name]))) {
    return invalid('Optional publication identities cannot be empty')
  }
  // Even false is refused: leaving the member out is how a caller says no.
  if (command.automaticPresentation !== undefined && command.automaticPresentation !== true) {
    return invalid('automaticPresentation must be true when provided')
  }
  return undefined
}

export const isReviewCommand = (command: unknown): boolean =>
  isRecord(command) && hasOnly(command, REVIEW_MEMBERS) && REVIEW_MEMBERS.every(name => isIdentity(command[name]))
