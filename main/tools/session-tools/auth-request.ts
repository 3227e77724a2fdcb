import type { AuthRequest } from '../../../common/sessions/session-requests'
import type { LoadedSource } from '../../../common/sources/source-types'
import { getSourcesBySlugs } from '../../config/sources/sources'
import type { SessionToolContext } from '../session-server/session-tool-context'
import { generateRequestId } from '../text-values'
import { errorResponse, type SessionToolResult } from '../tool-result'

const ID_PREFIXES: Record<AuthRequest['type'], string> = {
  oauth: 'oauth',
  'oauth-google': 'google-oauth',
  'oauth-slack': 'slack-oauth',
  'oauth-microsoft': 'microsoft-oauth',
  credential: 'cred',
}

/** Answers with a failure when the workspace has no such source. */
export async function withSource(
  { workspacePath }: SessionToolContext,
  slug: string,
  answer: (source: LoadedSource) => Promise<SessionToolResult> | SessionToolResult,
): Promise<SessionToolResult> {
  const [source] = getSourcesBySlugs(workspacePath, [slug])
  return source ? answer(source) : errorResponse(`Source '${slug}' not found.`)
}

/** What every request says about its session and source. */
export const authRequestFields = <Type extends AuthRequest['type']>(
  type: Type,
  { sessionId }: SessionToolContext,
  { config }: LoadedSource,
) => ({
  type,
  requestId: generateRequestId(ID_PREFIXES[type]),
  sessionId,
  sourceSlug: config.slug,
  sourceName: config.name,
})
