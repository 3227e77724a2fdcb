import { cleanupSourceRuntimeArtifacts } from '../../agent/creation/source-cleanup'
import { getSourcesBySlugs, loadAllSources } from '../../config/sources/sources'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'
import { applySourceServers } from '../sources/source-servers'

type Services = Pick<SessionServices, 'registry' | 'persistence' | 'publisher' | 'idlePools'>

/** Which sources a session uses. A live agent gets changes at once, also in the middle of a turn. */
export class SessionSources implements Service<'sources'> {
  constructor(private readonly services: Services) {}

  async setSessionSources(sessionId: string, sourceSlugs: string[]): Promise<void> {
    const { registry, persistence, publisher } = this.services
    const session = registry.load(sessionId)
    if (!session) throw new Error(`Session not found: ${sessionId}`)
    const { enabledSourceSlugs = [], workspace, agent } = session
    const { rootPath } = workspace
    persistence.changeHeader(session, { enabledSourceSlugs: sourceSlugs })
    const disabledSlugs = enabledSourceSlugs.filter(slug => !sourceSlugs.includes(slug))
    await cleanupSourceRuntimeArtifacts(rootPath, disabledSlugs).catch(error =>
      sessionLog.warn('Failed to clean up source runtime artifacts:', error),
    )
    if (agent) {
      const sources = getSourcesBySlugs(rootPath, sourceSlugs)
      agent.setAllSources(loadAllSources(rootPath))
      const { mcpCount, apiCount } = await applySourceServers(session, agent, sources)
      this.services.idlePools.noteUsed(session)
      const total = `(${sources.length} total)`
      sessionLog.info(`Applied ${mcpCount} MCP + ${apiCount} API sources to active agent ${total}`)
    }
    publisher.send(session, { type: 'sources_changed', enabledSourceSlugs: sourceSlugs })
    sessionLog.info(`Session ${sessionId} sources updated: ${sourceSlugs.length} sources`)
  }

  async reloadSourcesForWorkspace(workspaceRootPath: string): Promise<void> {
    // The next turn of each session reads them anew.
    this.services.idlePools.disconnectSources(workspaceRootPath)
  }
}
