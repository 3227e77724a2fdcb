import type { z } from 'zod'
import type { AskUserResult, UserInputRequest } from '../../../common/sessions/session-requests'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { AskUserSchema } from '../session-server/session-tool-schemas'
import { randomSuffix, trimOptional } from '../text-values'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'
import { normalizeAnswers, normalizeQuestions } from './user-questions'

const REQUEST_LIFETIME_MS = 10 * 60_000

/** Asks the user and waits. The session manager cancels a request that stays unanswered. */
export async function handleAskUser(
  { sessionId, callbacks }: SessionToolContext,
  input: z.output<typeof AskUserSchema>,
): Promise<SessionToolResult> {
  try {
    const request = createRequest(sessionId, input)
    if (!callbacks.requestUserInputFn) {
      throw new Error('ask_user is unavailable: no user input handler registered for this session.')
    }
    const response = await callbacks.requestUserInputFn(request)
    const result: AskUserResult = {
      requestId: request.requestId,
      cancelled: response.cancelled === true,
      answers: normalizeAnswers(request, response.answers ?? []),
    }
    return successResponse(JSON.stringify(result, null, 2), { ...result })
  } catch (error) {
    return errorResponse(`ask_user failed: ${failureReason(error)}`)
  }
}

function createRequest(sessionId: string, input: z.output<typeof AskUserSchema>): UserInputRequest {
  const now = Date.now()
  const title = trimOptional(input.title)
  const reason = trimOptional(input.reason)
  return {
    requestId: `ask_${now.toString(36)}_${randomSuffix()}`,
    sessionId,
    ...(title && { title }),
    ...(reason && { reason }),
    questions: normalizeQuestions(input.questions),
    createdAt: new Date(now).toISOString(),
    expiresAt: new Date(now + REQUEST_LIFETIME_MS).toISOString(),
  }
}
