/*
 * Uploads transcripts to the session viewer, replaces them there and takes them down again, and
 * keeps the link and its id in the session's header. All three operations end up in `run`, which
 * turns exceptions into a failed outcome, so the work inside may simply throw. The header changes
 * only after the viewer has answered with success, and the pages are told after that.
 */
import { z } from 'zod'
import { loadSession } from '../../config/sessions/session-storage'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { Outcome } from '../records/outcome'
import type { SessionEdits } from '../registry/session-edits'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import { requestViewer } from './session-viewer'

const PAYLOAD_TOO_LARGE = 413

const publishedSchema = z.object({ id: z.string().min(1), url: z.string().min(1) })

/** Publishes transcripts in the session viewer. Failures are told in the outcome. */
export class SessionSharing {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly edits: SessionEdits,
  ) {}

  shareToViewer(sessionId: string): Promise<Outcome<{ url: string }>> {
    return this.run(this.registry.load(sessionId), async session => {
      const response = await this.upload(session, 'Failed to upload session')
      // An answer without a usable id and link counts as a failed upload, even if its status was
      // fine: without the id, the share could be neither updated nor revoked.
      const { data: published } = publishedSchema.safeParse(await response.json())
      if (!published) throw new Error('Failed to upload session')
      const { id: sharedId, url: sharedUrl } = published
      await this.persistence.saveHeader(session, { sharedUrl, sharedId })
      this.publisher.send(session, { type: 'session_shared', sharedUrl })
      return { url: sharedUrl }
    })
  }

  updateShare(sessionId: string): Promise<Outcome<{ url: string }>> {
    return this.runShared(sessionId, async (session, sharedId) => {
      await this.upload(session, 'Failed to update shared session', sharedId)
      // An update leaves the link as it was, so the stored one is returned.
      return { url: session.sharedUrl ?? '' }
    })
  }

  revokeShare(sessionId: string): Promise<Outcome> {
    return this.runShared(sessionId, async (session, sharedId) => {
      const { ok } = await requestViewer('DELETE', { sharedId })
      if (!ok) throw new Error('Failed to revoke share')
      // Reached only once the viewer has confirmed the deletion. After a failure the session keeps
      // its `sharedId`, so revoking can be tried again.
      await this.persistence.saveHeader(session, { sharedUrl: undefined, sharedId: undefined })
      this.publisher.send(session, { type: 'session_unshared' })
      return {}
    })
  }

  private async runShared<Result extends object>(
    sessionId: string,
    work: (session: ManagedSession, sharedId: string) => Promise<Result>,
  ): Promise<Outcome<Result>> {
    const session = this.registry.load(sessionId)
    const sharedId = session?.sharedId
    if (session && !sharedId) return { success: false, error: 'Session not shared' }
    // An unknown session is passed on as null for `run` to report. `work` therefore never sees the
    // empty fallback: it runs only for a session that was found, and that one has a `sharedId`.
    return this.run(session, found => work(found, sharedId ?? ''))
  }

  private async run<Result extends object>(
    session: ManagedSession | null,
    work: (session: ManagedSession) => Promise<Result>,
  ): Promise<Outcome<Result>> {
    if (!session) return { success: false, error: 'Session not found' }
    try {
      // The work runs inside `whileOngoing`, and it is awaited here so that its rejection lands in
      // the `catch` below.
      return { success: true, ...(await this.edits.whileOngoing(session, () => work(session))) }
    } catch (error) {
      sessionLog.error(`Sharing failed for session ${session.id}:`, error)
      // An error with an empty message, or a thrown value that isn't an `Error`, is reported as
      // "Unknown error".
      return { success: false, error: (error instanceof Error && error.message) || 'Unknown error' }
    }
  }

  private async upload({ id, workspace }: ManagedSession, failure: string, sharedId?: string): Promise<Response> {
    // The body is read back from storage, so changes that are still queued must be written first,
    // or the viewer would get an older transcript.
    await this.persistence.flushSession(id)
    const body = loadSession(workspace.rootPath, id)
    if (!body) throw new Error('Session file not found')
    const response = await requestViewer(sharedId ? 'PUT' : 'POST', { sharedId, body })
    if (response.ok) return response
    sessionLog.error(`The session viewer answered ${response.status} for session ${id}`)
    // The size limit gets a message that the user can act on; another status gives the caller's
    // text. For an update, 413 tells that the session is too large, and 500 gives "Failed to
    // update shared session".
    throw new Error(response.status === PAYLOAD_TOO_LARGE ? 'Session file is too large to share' : failure)
  }
}
