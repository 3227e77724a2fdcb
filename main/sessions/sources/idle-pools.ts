import type { ManagedSession } from '../records/managed-session'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

const LONGEST_REST_MS = 5 * 60_000
const MOST_IDLE_POOLS = 8

/** Ends the source servers of sessions that don't work. Each turn connects what it needs. */
export class IdlePools {
  /** The one that has rested longest comes first. */
  private readonly resting = new Map<ManagedSession, NodeJS.Timeout>()
  /** Their sources changed while they were at work. */
  private readonly outdated = new WeakSet<ManagedSession>()

  constructor(private readonly registry: SessionRegistry) {}

  /** A turn begins. */
  noteBusy(session: ManagedSession): void {
    clearTimeout(this.resting.get(session))
    this.resting.delete(session)
  }

  /** The session may have connected sources. If it is idle, their rest begins. */
  noteUsed(session: ManagedSession): void {
    if (!isIdle(session)) return
    this.noteBusy(session)
    if (this.outdated.delete(session)) this.disconnect(session)
    else if (session.mcpPool?.getConnectedSlugs().length) {
      this.resting.set(session, setTimeout(() => this.disconnect(session), LONGEST_REST_MS).unref())
      for (const oldest of [...this.resting.keys()].slice(0, -MOST_IDLE_POOLS)) this.disconnect(oldest)
    }
  }

  /** The workspace's sources have changed: idle sessions let go of theirs now, busy ones when they fall idle. */
  disconnectSources(workspaceRootPath: string): void {
    for (const session of this.registry.all()) {
      if (session.workspace.rootPath !== workspaceRootPath || !session.mcpPool) continue
      if (isIdle(session)) this.disconnect(session)
      else this.outdated.add(session)
    }
  }

  private disconnect(session: ManagedSession): void {
    this.noteBusy(session)
    if (!isIdle(session)) return
    session.mcpPool
      ?.disconnectAll()
      .catch(error => sessionLog.warn(`Failed to disconnect the sources of session ${session.id}:`, error))
  }
}

/** A turn lasts while it waits for an answer, and until its subagents have ended. */
const isIdle = ({ turnPhase, messageQueue, agent }: ManagedSession): boolean =>
  turnPhase === 'idle' && messageQueue.length === 0 && !agent?.isProcessing()
