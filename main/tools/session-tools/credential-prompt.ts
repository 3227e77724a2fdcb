import type { z } from 'zod'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { CredentialPromptSchema } from '../session-server/session-tool-schemas'
import { errorResponse, type SessionToolResult, successResponse } from '../tool-result'
import { authRequestFields, withSource } from './auth-request'

/** Asks the user for a source's key or password. The session manager ends the turn; nobody waits for the answer here. */
export const handleCredentialPrompt = (
  context: SessionToolContext,
  input: z.output<typeof CredentialPromptSchema>,
): Promise<SessionToolResult> =>
  withSource(context, input.sourceSlug, source => {
    const { labels, description, hint, passwordRequired } = input
    const { name, api, mcp } = source.config
    const headerNames = input.headerNames ?? api?.headerNames ?? mcp?.headerNames
    const mode = headerNames?.length ? 'multi-header' : input.mode
    if (passwordRequired !== undefined && mode !== 'basic') {
      return errorResponse(
        `passwordRequired parameter only applies to basic auth mode. You specified mode="${input.mode}" with passwordRequired=${passwordRequired}.`,
      )
    }
    context.callbacks.onAuthRequest?.({
      ...authRequestFields('credential', context, source),
      mode,
      labels,
      description,
      hint,
      headerName: api?.headerName,
      headerNames,
      sourceUrl: api?.baseUrl ?? mcp?.url,
      passwordRequired,
    })
    return successResponse(`Authentication requested for '${name}'. Waiting for user input.`)
  })
