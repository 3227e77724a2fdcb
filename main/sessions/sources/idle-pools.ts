import { isMemoryShort } from '../../../platform/memory-pressure'
import type { ManagedSession } from '../records/managed-session'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

const CHECK_MS = 15_000

type IsMeant = (slug: string) => boolean

/**
 * The source servers of sessions that don't work. They stay, since a local server may hold an open browser, a login or
 * a database session that the user comes back to. Only when memory runs short do they end, the longest unused first.
 */
export class IdlePools {
  /** The one that has rested longest comes first. */
  private readonly resting = new Set<ManagedSession>()
  /** What changed among the sources of busy sessions. */
  private readonly outdated = new WeakMap<ManagedSession, IsMeant[]>()
  private watch: NodeJS.Timeout | undefined

  constructor(
    private readonly registry: SessionRegistry,
    private readonly needsRoom: () => Promise<boolean> = isMemoryShort,
  ) {}

  /** A turn begins. */
  noteBusy(session: ManagedSession): void {
    this.resting.delete(session)
  }

  /** The session may have connected sources. If it is idle, their rest begins. */
  noteUsed(session: ManagedSession): void {
    if (!isIdle(session)) return
    this.noteBusy(session)
    const changes = this.outdated.get(session)
    this.outdated.delete(session)
    if (changes) this.disconnect(session, slug => changes.some(isMeant => isMeant(slug)))
    if (!session.mcpPool?.getConnectedSlugs().length) return
    this.resting.add(session)
    this.watch ??= setInterval(() => this.makeRoom(), CHECK_MS).unref()
  }

  /** Sources of the workspace have changed: idle sessions let go of them now, busy ones when they fall idle. */
  disconnectSources(workspaceRootPath: string, isMeant: IsMeant = () => true): void {
    for (const session of this.registry.all()) {
      if (session.workspace.rootPath !== workspaceRootPath || !session.mcpPool) continue
      if (isIdle(session)) this.disconnect(session, isMeant)
      else this.outdated.set(session, [...(this.outdated.get(session) ?? []), isMeant])
    }
  }

  private async makeRoom(): Promise<void> {
    // Deleted sessions have taken their servers with them.
    for (const session of this.resting) if (!session.mcpPool) this.resting.delete(session)
    if (this.resting.size === 0) {
      clearInterval(this.watch)
      this.watch = undefined
      return
    }
    try {
      if (!(await this.needsRoom())) return
      const [oldest] = this.resting
      if (!oldest) return
      this.resting.delete(oldest)
      this.disconnect(oldest)
    } catch (error) {
      sessionLog.warn('Could not tell whether memory is short:', error)
    }
  }

  private disconnect(session: ManagedSession, isMeant?: IsMeant): void {
    if (!isIdle(session)) return
    session.mcpPool
      ?.disconnect(isMeant)
      .catch(error => sessionLog.warn(`Failed to disconnect the sources of session ${session.id}:`, error))
  }
}

/** A turn lasts while it waits for an answer, and until its subagents have ended. */
const isIdle = ({ turnPhase, messageQueue, agent }: ManagedSession): boolean =>
  turnPhase === 'idle' && messageQueue.length === 0 && !agent?.isProcessing()
