/*
 * Carries a conversation over the wait for a source's sign-in or credential. A browser sign-in and
 * a typed credential take separate ways to an outcome, and both end in `completeAuthRequest`, as
 * does a sign-in made elsewhere. That method settles the pending message, tells the pages, enables
 * the source on success, writes the session and sends the agent a text that starts the next turn.
 * The pending status of the message is the one record that a request is open, so messages have to
 * be loaded before a request is looked up.
 */
import type {
  AuthRequest,
  AuthRequestType,
  AuthResult,
  CredentialResponse,
} from '../../../common/sessions/session-requests'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { LoadedSource } from '../../../common/sources/source-types'
import { strangersText } from '../../../common/strangers-text'
import { loadSource, markSourceAuthenticated } from '../../config/sources/sources'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { Conversations } from '../registry/conversations'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import type { Transcript } from '../registry/transcript'
import { sessionLog } from '../session-platform'

/**
 * What a sign-in or a saved credential yields; the caller adds the request and the source to make
 * an `AuthResult`.
 */
type Outcome = Omit<AuthResult, 'requestId' | 'sourceSlug'>

/**
 * Sources that need the user's authorisation before a conversation can go on. The conversation waits as long as the
 * message about it is pending, so it can also be answered after a restart.
 */
export class AuthRequests {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly transcript: Transcript,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly sendMessage: (sessionId: string, message: string) => Promise<void>,
  ) {}

  /** Opens the browser, unless the request is for a credential that the user types. */
  startSignIn(session: ManagedSession, { type, requestId, sourceSlug }: AuthRequest): void {
    // A page asks for these.
    if (type === 'credential') return
    // The order of the handlers matters. The first catch turns a failed sign-in into an outcome,
    // so the request is completed either way: a missing source `crm` arrives as `{ success: false,
    // error: 'Source not found: crm' }`. The last catch is left with errors from the completing
    // itself.
    signIn(session, sourceSlug, type)
      .catch(failureOf)
      .then(outcome => this.completeAuthRequest(session.id, { ...outcome, requestId, sourceSlug }))
      .catch(error => sessionLog.error(`Failed to complete the sign-in to ${sourceSlug}:`, error))
  }

  /** False when no such request waits. */
  async respondToCredential(sessionId: string, requestId: string, response: CredentialResponse): Promise<boolean> {
    const session = this.registry.load(sessionId)
    // The pending message is searched in `session.messages`, which is empty until this is done.
    if (session) await this.conversations.ensureMessagesLoaded(session)
    const message = session && findPendingMessage(session, requestId)
    if (!message) {
      sessionLog.warn(`Cannot respond to credential - no pending request for ${requestId}`)
      return false
    }
    const { cancelled = false } = response
    const sourceSlug = message.authSourceSlug ?? ''
    sessionLog.info(`Credential response (unified flow) for ${requestId}: cancelled=${cancelled}`)
    // A cancelled request saves nothing. A failed save becomes an outcome too, so that the request
    // ends as failed and doesn't stay pending; the method still returns true, which says that the
    // request was found, not that the credential was saved.
    const outcome = cancelled
      ? { success: false, cancelled }
      : await saveCredential(session, message, response).catch(error => {
          sessionLog.error(`Failed to save credentials for ${sourceSlug}:`, error)
          return failureOf(error)
        })
    await this.completeAuthRequest(sessionId, { ...outcome, requestId, sourceSlug })
    return true
  }

  /** The conversation goes on with the outcome. */
  async completeAuthRequest(sessionId: string, result: AuthResult): Promise<void> {
    const { registry, transcript, persistence, publisher } = this
    const session = registry.load(sessionId)
    if (!session) return sessionLog.warn(`Cannot complete auth request - session ${sessionId} not found`)
    await this.conversations.ensureMessagesLoaded(session)
    const { requestId, sourceSlug, success, cancelled, error, email, workspace } = result
    const message = findPendingMessage(session, requestId)
    // Whoever comes second, such as a sign-in that goes on after it was cancelled, has nothing to add.
    if (!message) return sessionLog.info(`Auth request ${requestId} is completed already`)
    // There is no await between finding the pending message and this change, so of two outcomes
    // for one request just the first gets through; after it `findPendingMessage` finds nothing.
    // Success is tested first, and an outcome that is neither success nor cancelled counts as
    // failed.
    transcript.change(session, message.id, {
      authStatus: success ? 'completed' : cancelled ? 'cancelled' : 'failed',
      authError: error,
      authEmail: email,
      authWorkspace: workspace,
    })
    publisher.send(session, { type: 'auth_completed', requestId, success, cancelled, error })
    // Comes before `sendMessage`, so that the source is enabled by the time the conversation goes
    // on.
    if (success && sourceSlug) this.enableSource(session, sourceSlug)
    // `transcript.change` merely replaces the message in memory and notes its id; the writing is
    // asked for here.
    persistence.persistSession(session)
    sessionLog.info(`Auth request completed for ${sourceSlug}: ${success ? 'success' : 'failed'}`)
    // Ends with the turn, for which nobody here has to wait.
    this.sendMessage(sessionId, strangersText(formatAuthResultMessage(result))).catch(error =>
      sessionLog.error(`Failed to go on after the sign-in to ${sourceSlug}:`, error),
    )
  }

  /** The user has signed in to the source elsewhere, so every conversation that waits for that goes on. */
  async completeRequestsForSource(workspaceId: string, sourceSlug: string): Promise<void> {
    for (const session of this.registry.all()) {
      if (session.workspace.id !== workspaceId) continue
      // Somebody who wrote on after the request doesn't wait for it any more.
      const last = session.messages.findLast(({ role }) => role === 'user' || role === 'auth-request')
      // If the user wrote after the request, `last` is that user message, which isn't a pending
      // request for this source, and the session is skipped. The empty object stands in for a
      // session with neither kind of message.
      const { authSourceSlug, authStatus, authRequestId: requestId } = last ?? {}
      if (authSourceSlug !== sourceSlug || authStatus !== 'pending' || !requestId) continue
      // Sessions are completed one after another, but this doesn't wait for the turns that follow,
      // so a long answer in one conversation doesn't hold up the next.
      await this.completeAuthRequest(session.id, { requestId, sourceSlug, success: true })
    }
  }

  private enableSource(session: ManagedSession, sourceSlug: string): void {
    // The cooldown and the agent's mark are reset even when the source is enabled already, because
    // a renewed sign-in matters to both; the early return spares just the header and the event.
    // There may be no agent yet.
    const { enabledSourceSlugs = [], tokenRefreshManager, agent } = session
    tokenRefreshManager.clearCooldown(sourceSlug)
    agent?.markSourceUnseen(sourceSlug)
    if (enabledSourceSlugs.includes(sourceSlug)) return
    // A new list, so that the one the session holds isn't altered in place.
    const slugs = [...enabledSourceSlugs, sourceSlug]
    this.persistence.setHeader(session, { enabledSourceSlugs: slugs })
    this.publisher.send(session, { type: 'sources_changed', enabledSourceSlugs: slugs })
    sessionLog.info(`Auto-enabled source ${sourceSlug} in session ${session.id} after auth`)
  }
}

/**
 * Searches from the end and skips settled messages, which makes a second completion of the same
 * request find nothing.
 */
const findPendingMessage = ({ messages }: ManagedSession, requestId: string): Readonly<SessionMessage> | undefined =>
  messages.findLast(({ authRequestId, authStatus }) => authRequestId === requestId && authStatus === 'pending')

/**
 * Throws where the source is missing; both callers have their errors turned into a failed outcome
 * by `failureOf`.
 */
function requireSource({ workspace }: ManagedSession, slug: string): LoadedSource {
  const source = loadSource(workspace.rootPath, slug)
  if (!source) throw new Error(`Source not found: ${slug}`)
  return source
}

/**
 * The manager gives the account in `email` whatever the type. For `oauth-slack` it is moved to
 * `workspace`, so that the agent reads "Connected to workspace" and not "Signed in as".
 */
async function signIn(session: ManagedSession, sourceSlug: string, type: AuthRequestType): Promise<Outcome> {
  const { email: account, ...outcome } = await getSourceCredentialManager().authenticate(
    requireSource(session, sourceSlug),
  )
  // At Slack, one signs in to a workspace.
  return { ...outcome, ...(type === 'oauth-slack' ? { workspace: account } : { email: account }) }
}

async function saveCredential(
  session: ManagedSession,
  { authSourceSlug = '', authCredentialMode }: Readonly<SessionMessage>,
  { username, password = '', headers, value: entered }: CredentialResponse,
): Promise<Outcome> {
  // One string is stored whatever the mode. For `basic`, user `u1` with password `p1` becomes
  // `{"username":"u1","password":"p1"}`; `multi-header` without headers stays undefined and is
  // refused below; other modes take the entered value as it is.
  const values = { basic: JSON.stringify({ username, password }), 'multi-header': headers && JSON.stringify(headers) }
  const value =
    authCredentialMode === 'basic' || authCredentialMode === 'multi-header' ? values[authCredentialMode] : entered
  if (!value) throw new Error('Failed to save credentials')
  const source = requireSource(session, authSourceSlug)
  await getSourceCredentialManager().save(source, { value })
  // Marked after the save has succeeded, so a failed save leaves the source's mark as it was.
  markSourceAuthenticated(session.workspace.rootPath, authSourceSlug)
  return { success: true }
}

/**
 * Something thrown that isn't an Error, or an Error without a message, gets the fixed text.
 */
const failureOf = (error: unknown): Outcome => ({
  success: false,
  error: (error instanceof Error && error.message) || 'Failed to save credentials',
})

/** What the agent reads in the user's place. */
export function formatAuthResultMessage(result: AuthResult): string {
  // Cancelled is tested before failure, since a cancelled outcome also has `success: false`. Each
  // optional part brings its own leading space: source `crm` with workspace `design` gives
  // "Authentication completed for crm. Connected to workspace: design. Credentials have been
  // saved."
  const { sourceSlug, success, cancelled, error = 'Unknown error', email, workspace } = result
  if (cancelled) return `Authentication cancelled for ${sourceSlug}.`
  if (!success) return `Authentication failed for ${sourceSlug}: ${error}`
  const account = email ? ` Signed in as ${email}.` : ''
  const place = workspace ? ` Connected to workspace: ${workspace}.` : ''
  return `Authentication completed for ${sourceSlug}.${account}${place} Credentials have been saved.`
}
