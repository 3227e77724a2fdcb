/*
 * Takes a publish command through trust check, validation, inspection and delivery, and stops at
 * the first that fails. The ids are derived from the command's key, so a repeat reaches the same
 * artifact. Failures of the inspection and of the publication port are both turned into the one
 * result type that callers get.
 */
import { derivedId } from '../../store/derived-id'
import { validatePublishCommand, type WorkspaceContentPublishCommand } from '../commands/publish-command'
import { namesPrincipal, type WorkspaceContentTrustedContext } from '../commands/trusted-context'
import { inspectContent } from '../inspection/inspect-content'
import { type InspectionFailure, inspectionFailure } from '../inspection/records'
import type { ContentPorts } from '../ports'
import type { PublicationResult } from './records'

export const artifactIdFor = (
  { principalId, workspaceId }: WorkspaceContentTrustedContext,
  idempotencyKey: string,
): string => derivedId('artifact', 40, principalId, workspaceId, idempotencyKey)

/** Inspects the output for publication and, when it passes, delivers exactly those bytes. */
export async function publishContent(
  ports: ContentPorts,
  context: WorkspaceContentTrustedContext,
  command: WorkspaceContentPublishCommand,
): Promise<PublicationResult> {
  const { origin } = context
  // A user may publish either way, an agent just with automatic presentation. Both still need the
  // permission and a named principal.
  const isTrusted = origin === 'authenticated_user' || (origin === 'agent' && command.automaticPresentation === true)
  if (!isTrusted || !context.canPublishContent || !namesPrincipal(context)) {
    return inspectionFailure('FORBIDDEN', 'Artifact delivery requires a trusted user or automatic presentation command')
  }
  const invalid = validatePublishCommand(command)
  if (invalid) return invalid

  // The inspection gets a key of its own, "publish:k1:inspection" for k1, while the publication
  // goes on under the command's own key.
  const idempotencyKey = `publish:${command.idempotencyKey}:inspection`
  const inspected = await inspectContent(ports, context, { ...command, purpose: 'publication', idempotencyKey })
  if (!inspected.ok) return asPublicationFailure(inspected)
  const { derivedFile, observation } = inspected
  // The inspection determines the candidate itself. If it is not the one the command names,
  // nothing is published and both findings go back with the failure.
  if (derivedFile.id !== command.candidateDerivedFileId) {
    const message = 'Selected candidate is not the publication candidate for the exact Revision'
    return { ok: false, status: 'needs_revision', code: 'CANDIDATE_MISMATCH', message, derivedFile, observation }
  }

  const artifactId = artifactIdFor(context, command.idempotencyKey)
  // The file's id follows from the artifact's, so a repeat names the same pair.
  const ids = { artifactId, fileAssetId: derivedId('file_asset', 40, artifactId) }
  const publishedAt = ports.now()
  const result = await ports.publication.publish({ context, command, derivedFile, observation, ...ids, publishedAt })
  if (result.ok) return { ...result, status: 'published' }
  // These two codes mean that the request no longer fits the present content. Other refusals, such
  // as POLICY_MISMATCH, become an inspection error.
  const isOutdated = result.code === 'HEAD_ADVANCED' || result.code === 'CANDIDATE_MISMATCH'
  return { ...result, status: isOutdated ? 'needs_revision' : 'inspection_error' }
}

/**
 * The publish command has already been validated when the inspection runs, so its INVALID_COMMAND
 * is reported as a conflict over the key. Codes not listed here become PUBLICATION_FAILED.
 */
const PUBLICATION_CODES: Readonly<Record<string, string>> = {
  NOT_FOUND: 'NOT_FOUND',
  INVALID_COMMAND: 'IDEMPOTENCY_CONFLICT',
}

const asPublicationFailure = (failure: InspectionFailure): InspectionFailure => ({
  ...failure,
  status: failure.status === 'needs_user_action' ? 'inspection_error' : failure.status,
  code: PUBLICATION_CODES[failure.code] ?? 'PUBLICATION_FAILED',
})
