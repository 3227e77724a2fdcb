/*
 * Checks who approves and whether the command is well formed, then hands the approval to the
 * review port, which compares it with the stored preview.
 */
import { derivedId } from '../../store/derived-id'
import { isReviewCommand, type ReviewCommand } from '../commands/publish-command'
import { namesPrincipal, type WorkspaceContentTrustedContext } from '../commands/trusted-context'
import type { ContentPorts } from '../ports'
import { type ReviewResult, refusal } from './records'

/** Records that the user has approved exactly the bytes of a preview. */
export function grantReview(
  { review, now }: ContentPorts,
  context: WorkspaceContentTrustedContext,
  command: ReviewCommand,
): ReviewResult {
  // An agent is refused here whatever its command says; publishing, by contrast, lets it through
  // for automatic presentation.
  if (context.origin !== 'authenticated_user' || !context.canPublishContent || !namesPrincipal(context)) {
    return refusal('FORBIDDEN', 'Review Grant requires a trusted authenticated user command')
  }
  if (!isReviewCommand(command)) return refusal('INVALID_COMMAND', 'Review Grant command is invalid')
  // The same principal, workspace and key give the same id, which is how a repeated command finds
  // its earlier grant.
  const grantId = derivedId('review_grant', 40, context.principalId, context.workspaceId, command.idempotencyKey)
  return review.issue({ context, command, grantId, reviewerAuthority: 'workspace-delivery-review', createdAt: now() })
}
