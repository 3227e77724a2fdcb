import type { z } from 'zod'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type {
  GetSessionInfoSchema,
  ListSessionsSchema,
  SetSessionLabelsSchema,
  SetSessionStatusSchema,
} from '../session-server/session-tool-schemas'
import { errorResponse, failureReason, jsonResponse, type SessionToolResult, successResponse } from '../tool-result'

export async function handleSetSessionLabels(
  context: SessionToolContext,
  { sessionId, labels }: z.output<typeof SetSessionLabelsSchema>,
): Promise<SessionToolResult> {
  const { setSessionLabelsFn, resolveLabelsFn } = context.callbacks
  if (!setSessionLabelsFn) return notAvailable('set_session_labels')
  try {
    if (!(await sessionExists(context, sessionId))) return sessionNotFound(sessionId)
    const { resolved, unknown, available } = resolveLabelsFn?.(labels) ?? {
      resolved: labels,
      unknown: [],
      available: [],
    }
    if (unknown.length > 0) {
      return errorResponse(`Unknown labels: ${unknown.join(', ')}. Available label IDs: ${available.join(', ')}`)
    }
    await setSessionLabelsFn(sessionId, resolved)
    return successResponse(
      resolved.length > 0
        ? `Labels set on ${targetText(sessionId)}: ${resolved.join(', ')}`
        : `Labels cleared on ${targetText(sessionId)}.`,
    )
  } catch (error) {
    return errorResponse(`Failed to set labels: ${failureReason(error)}`)
  }
}

export async function handleSetSessionStatus(
  context: SessionToolContext,
  { sessionId, status }: z.output<typeof SetSessionStatusSchema>,
): Promise<SessionToolResult> {
  const { setSessionStatusFn, resolveStatusFn } = context.callbacks
  if (!setSessionStatusFn) return notAvailable('set_session_status')
  try {
    if (!(await sessionExists(context, sessionId))) return sessionNotFound(sessionId)
    const { resolved, available } = resolveStatusFn?.(status) ?? { resolved: status, available: [] }
    if (!resolved) {
      return errorResponse(`Unknown status: "${status}". Available status IDs: ${available.join(', ')}`)
    }
    await setSessionStatusFn(sessionId, resolved)
    return successResponse(`Status set to "${resolved}" on ${targetText(sessionId)}.`)
  } catch (error) {
    return errorResponse(`Failed to set status: ${failureReason(error)}`)
  }
}

export async function handleGetSessionInfo(
  { sessionId: ownId, callbacks }: SessionToolContext,
  { sessionId = ownId }: z.output<typeof GetSessionInfoSchema>,
): Promise<SessionToolResult> {
  if (!callbacks.getSessionInfoFn) return notAvailable('get_session_info')
  try {
    const info = await callbacks.getSessionInfoFn(sessionId)
    return info ? jsonResponse(info) : sessionNotFound(sessionId)
  } catch (error) {
    return errorResponse(`Failed to get session info: ${failureReason(error)}`)
  }
}

export async function handleListSessions(
  { callbacks }: SessionToolContext,
  options: z.output<typeof ListSessionsSchema>,
): Promise<SessionToolResult> {
  if (!callbacks.listSessionsFn) return notAvailable('list_sessions')
  try {
    return jsonResponse(await callbacks.listSessionsFn(options))
  } catch (error) {
    return errorResponse(`Failed to list sessions: ${failureReason(error)}`)
  }
}

/** The session manager passes over a change to a session that it doesn't know, so the tool asks first. */
async function sessionExists({ callbacks }: SessionToolContext, sessionId: string | undefined): Promise<boolean> {
  if (sessionId === undefined || !callbacks.getSessionInfoFn) return true
  return Boolean(await callbacks.getSessionInfoFn(sessionId))
}

const targetText = (sessionId: string | undefined): string =>
  sessionId === undefined ? 'current session' : `session ${sessionId}`

const notAvailable = (tool: string): SessionToolResult => errorResponse(`${tool} is not available in this context.`)
const sessionNotFound = (sessionId: string | undefined): SessionToolResult =>
  errorResponse(`Session not found: ${sessionId}`)
