/*
 * Replaces the list of sources that a session uses and carries the choice into its live agent. The
 * header changes first, then the dropped sources are cleaned up, then the agent's servers are
 * applied, and the event goes out last. When the sources of a whole workspace change, their
 * connections are let go through the idle pools instead.
 */
import { cleanupSourceRuntimeArtifacts } from '../../agent/creation/source-cleanup'
import { getSourcesBySlugs, loadAllSources } from '../../config/sources/sources'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import type { IdlePools } from '../sources/idle-pools'
import { applySourceServers } from '../sources/source-servers'

/** Which sources a session uses. A live agent gets changes at once, also in the middle of a turn. */
export class SessionSources {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly idlePools: IdlePools,
  ) {}

  async setSessionSources(sessionId: string, sourceSlugs: string[]): Promise<void> {
    const { registry, persistence, publisher } = this
    const session = registry.load(sessionId)
    if (!session) throw new Error(`Session not found: ${sessionId}`)
    // The old list has to be taken before the header changes, or there would be nothing to compare
    // the new one with.
    const { enabledSourceSlugs = [], workspace, agent } = session
    const { rootPath } = workspace
    persistence.changeHeader(session, { enabledSourceSlugs: sourceSlugs })
    // With a and b enabled and b and c chosen, only a is cleaned up.
    const disabledSlugs = enabledSourceSlugs.filter(slug => !sourceSlugs.includes(slug))
    // A failed cleanup is only logged, so the new choice still reaches the agent and the event.
    await cleanupSourceRuntimeArtifacts(rootPath, disabledSlugs).catch(error =>
      sessionLog.warn('Failed to clean up source runtime artifacts:', error),
    )
    if (agent) {
      const sources = getSourcesBySlugs(rootPath, sourceSlugs)
      // The agent learns of all sources of the workspace, not just the chosen ones, before the
      // servers are applied.
      agent.setAllSources(loadAllSources(rootPath))
      const { mcpCount, apiCount } = await applySourceServers(session, agent, sources)
      // Follows the applying of servers, since from then on the session may hold connections that
      // an idle session should give up.
      this.idlePools.noteUsed(session)
      const total = `(${sources.length} total)`
      sessionLog.info(`Applied ${mcpCount} MCP + ${apiCount} API sources to active agent ${total}`)
    }
    publisher.send(session, { type: 'sources_changed', enabledSourceSlugs: sourceSlugs })
    sessionLog.info(`Session ${sessionId} sources updated: ${sourceSlugs.length} sources`)
  }

  async reloadSourcesForWorkspace(workspaceRootPath: string): Promise<void> {
    // The next turn of each session reads them anew.
    this.idlePools.disconnectSources(workspaceRootPath)
  }
}
