/*
 * Lets the model read who is signed in, without the login token. The service's profile passes
 * through identityOf before it becomes the tool's text.
 */
import { z } from 'zod'
import type { AuthProfile } from '../../../common/apps/account'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { serviceTool } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * Without a getUserProfile service the pick gives undefined instead of a wrapper, so serviceTool
 * can report the missing handler.
 */
export const userProfileTool = (context: WorkspaceToolContext): ToolDefinition =>
  serviceTool(
    context,
    'user_profile',
    [
      'Get the identity of the signed-in user: id, nickname, e-mail, avatar, and client id.',
      "Use it for tasks that need the user's identity or account fields.",
    ],
    z.object({}),
    ({ getUserProfile }) => getUserProfile && (async scoped => identityOf(await getUserProfile(scoped))),
  )

/** Member by member: the profile also holds the user's login token. */
function identityOf(profile: AuthProfile | null | undefined): Omit<AuthProfile, 'token'> | null {
  // No profile is an answer, not a failure: the model reads "null".
  if (!profile) return null
  const { id, nickname, email, avatar, clientId, canPublishDhTemplate } = profile
  return { id, nickname, email, avatar, clientId, canPublishDhTemplate }
}
