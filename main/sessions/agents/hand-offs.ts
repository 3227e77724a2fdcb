/*
 * Ends a running turn early because the user has to act, either by reading a plan or by signing in
 * to a source. Both paths add a message to the transcript, interrupt the agent if a turn is
 * running, release the browser, tell the listeners and persist the session. They differ in order:
 * the plan is published before "complete", the sign-in request after it.
 */
import { signInNeeded } from '../../../common/sessions/notices'
import type { AuthRequest } from '../../../common/sessions/session-requests'
import { AbortReason } from '../../agent/backend/backend-types'
import { readJudgedFile } from '../../store/path-containment'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { AgentServices } from './agent-services'
import { releaseBrowserOwnershipOnForcedStop } from './browser-pane-functions'

/** The user reads the plan before anything else happens. */
export async function handOffForPlan(
  services: AgentServices,
  session: ManagedSession,
  planPath: string,
): Promise<void> {
  const { transcript, publisher, persistence, browserPanes } = services
  sessionLog.info(`Plan submitted for session ${session.id}`)
  let content: string
  try {
    // Read before anything changes, so an unreadable plan leaves the transcript and the running
    // turn as they were.
    content = (await readJudgedFile(planPath)).toString()
  } catch (error) {
    return sessionLog.error('Failed to read plan file:', error)
  }
  // Searches from the end for the call still executing, so earlier finished submissions stay
  // untouched. Matching part of the name also accepts a prefixed tool name.
  const call = session.messages.findLast(
    ({ toolName, toolStatus }) => toolName?.includes('SubmitPlan') && toolStatus === 'executing',
  )
  const toolResult = 'Plan submitted for review'
  // Without such a call the plan is still added and published.
  if (call) transcript.change(session, call.id, { toolStatus: 'completed', content: toolResult, toolResult })
  // The slice drops the leading "0." of the random number and keeps up to six characters, which
  // tell apart plans from the same millisecond: 0.5 is "0.i" in base 36 and gives "i".
  const id = `plan-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  const message = transcript.append(session, { id, role: 'plan', content, planPath })
  publisher.send(session, { type: 'plan_submitted', message })

  if (interrupt(services, session, AbortReason.PlanSubmitted)) {
    // Awaited so that "complete" goes out after the browser has been released.
    await releaseBrowserOwnershipOnForcedStop(browserPanes.getBrowserPaneManager(), session.id)
    publisher.send(session, { type: 'complete', tokenUsage: session.tokenUsage, isHandOff: true })
  }
  persistence.persistSession(session)
}

/** The conversation waits until the user has signed in to a source. */
export function handOffForAuth(services: AgentServices, session: ManagedSession, request: AuthRequest): void {
  const { transcript, publisher, persistence, auth, browserPanes } = services
  const { requestId, type, sourceSlug, sourceName } = request
  sessionLog.info(`Auth request for session ${session.id}: ${type} for ${sourceSlug}`)
  const message = transcript.append(session, {
    role: 'auth-request',
    content: signInNeeded(sourceName),
    authRequestId: requestId,
    authRequestType: type,
    authSourceSlug: sourceSlug,
    authSourceName: sourceName,
    authStatus: 'pending',
    ...(request.type === 'credential' && {
      authCredentialMode: request.mode,
      authLabels: request.labels,
      authDescription: request.description,
      authHint: request.hint,
      authHeaderName: request.headerName,
      authHeaderNames: request.headerNames,
      authSourceUrl: request.sourceUrl,
      authPasswordRequired: request.passwordRequired,
    }),
  })
  if (interrupt(services, session, AbortReason.AuthRequest)) {
    // Not awaited, as this function is synchronous; the release handles its own errors.
    void releaseBrowserOwnershipOnForcedStop(browserPanes.getBrowserPaneManager(), session.id)
    publisher.send(session, { type: 'complete', tokenUsage: session.tokenUsage, isHandOff: true })
  }
  publisher.send(session, { type: 'auth_request', message, request })
  persistence.persistSession(session)
  // Comes last, when the pending request is already in the transcript and published.
  auth.startSignIn(session, request)
}

/** Answers whether a turn was running. Its stream runs out by itself. */
function interrupt({ turnState }: AgentServices, session: ManagedSession, reason: AbortReason): boolean {
  const { id, isProcessing, agent } = session
  // Nothing is interrupted for an idle session, and the callers then send no "complete".
  if (!isProcessing || !agent) return false
  const cause = reason === AbortReason.PlanSubmitted ? 'plan submission' : 'auth request'
  sessionLog.info(`Interrupting for ${cause} in session ${id}`)
  agent.interruptForHandoff(reason)
  turnState.handOff(session)
  return true
}
