import { sessionPersistenceQueue } from '../../config/sessions/persistence-queue'
import { unregisterSessionScopedToolCallbacks } from '../../tools/session-server/session-tool-callbacks'
import type { DeltaBatcher } from '../events/delta-batcher'
import type { EventProcessor } from '../events/event-processor'
import { INTERRUPTION } from '../records/interruption'
import type { PermissionRequests } from '../requests/permission-requests'
import type { UserInputRequests } from '../requests/user-input-requests'
import { sessionLog } from '../session-platform'
import type { WorkspaceWatchers } from '../settings/workspace-watchers'
import type { SessionPersistence } from './session-persistence'
import type { SessionRegistry } from './session-registry'
import type { Transcript } from './transcript'

interface Services {
  registry: SessionRegistry
  transcript: Transcript
  persistence: SessionPersistence
  events: EventProcessor
  deltas: DeltaBatcher
  permissions: PermissionRequests
  userInput: UserInputRequests
  watchers: WorkspaceWatchers
}

/** The end of all sessions' work when the program quits. */
export class SessionQuit {
  constructor(private readonly services: Services) {}

  /** Before the program ends: turns that still run are stored as interrupted, with what they have said so far. */
  async flushAllSessions(): Promise<void> {
    const { registry, events, transcript, persistence } = this.services
    for (const session of registry.all().filter(({ isProcessing }) => isProcessing)) {
      events.keepStreamedText(session)
      // A turn whose message is still on its way begins anew at the next start.
      const isAnswered = events.releaseWithheldAnswer(session)
      if (!session.undeliveredMessage && !isAnswered) transcript.append(session, INTERRUPTION)
      persistence.persistSession(session)
    }
    return sessionPersistenceQueue.flushAll()
  }

  /** At quit, after everything is written. */
  cleanup(): void {
    const { registry, persistence, watchers, deltas, permissions, userInput } = this.services
    sessionLog.info('Cleaning up resources...')
    persistence.close()
    watchers.dispose()
    deltas.discardAll()
    permissions.clearAll()
    userInput.cancelAll()
    for (const { id, agent } of registry.all()) {
      // Nothing that it still did would be stored, and a message that it still took would be sent again.
      if (agent?.isProcessing()) agent.forceAbort()
      unregisterSessionScopedToolCallbacks(id)
    }
    sessionLog.info('Cleanup complete')
  }
}
