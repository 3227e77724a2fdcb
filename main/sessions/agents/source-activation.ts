/*
 * Takes a source from a tool call to a working connection within the running turn. It checks the
 * source, builds servers for the session's enabled sources plus this one, and gives them to the
 * agent. The session's header changes, and the event goes out, only once the agent reports the
 * source as active, so no other outcome is stored.
 */
import type { AgentBackend, SourceActivation } from '../../agent/backend/backend-types'
import { getSessionPath } from '../../config/sessions/session-folders'
import { getSourcesBySlugs, loadSource } from '../../config/sources/sources'
import { isSourceUsable } from '../../sources/source-kinds'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import { buildServersFromSources } from '../sources/source-servers'
import type { AgentServices } from './agent-services'

/** The agent called a tool of a source that its session doesn't use yet. Answers whether it can have the source. */
export async function activateSource(
  { persistence, publisher }: AgentServices,
  session: ManagedSession,
  agent: AgentBackend,
  slug: string,
): Promise<SourceActivation> {
  const { id, workspace, tokenRefreshManager } = session
  const { rootPath } = workspace
  sessionLog.info(`Source activation request for session ${id}: ${slug}`)
  const source = loadSource(rootPath, slug)
  if (!source) return refuse(`Source ${slug} not found in workspace`)
  if (!isSourceUsable(source)) return refuse(`Source ${slug} is not usable (disabled or requires authentication)`)
  // The next turn would put the role's list back.
  if (session.hasSourcesOfRole && !session.enabledSourceSlugs?.includes(slug)) return 'left-to-user'

  const sources = getSourcesBySlugs(rootPath, withSlug(session, slug))
  const { mcpServers, apiServers, errors } = await buildServersFromSources(
    sources,
    getSessionPath(rootPath, id),
    tokenRefreshManager,
    agent.getSummarizeCallback(),
  )
  if (errors.length > 0) sessionLog.warn('Source build errors during auto-enable:', errors)
  // Errors of the other sources are only logged; what counts is whether this one got a server of
  // either kind. Object.hasOwn keeps a slug such as "constructor" from being found on the
  // prototype.
  if (!Object.hasOwn(mcpServers, slug) && !Object.hasOwn(apiServers, slug)) {
    return refuse(`Source ${slug} failed to build`)
  }
  const usableSlugs = sources.filter(isSourceUsable).map(({ config }) => config.slug)
  await agent.setSourceServers(mcpServers, apiServers, usableSlugs)
  if (!agent.isSourceServerActive(slug)) return 'not-connected'
  // Read again: the user may have switched sources in the meantime.
  const enabledSourceSlugs = withSlug(session, slug)
  persistence.changeHeader(session, { enabledSourceSlugs })
  sessionLog.info(`Auto-enabled source ${slug} for session ${id}`)
  publisher.send(session, { type: 'sources_changed', enabledSourceSlugs })
  return 'activated'
}

/**
 * Gives the list itself when the slug is in it, otherwise a new one: ['a'] with 'b' gives ['a',
 * 'b']. The session's own array is never changed in place.
 */
function withSlug({ enabledSourceSlugs = [] }: ManagedSession, slug: string): string[] {
  return enabledSourceSlugs.includes(slug) ? enabledSourceSlugs : [...enabledSourceSlugs, slug]
}

/**
 * The reason goes to the log alone; the caller learns only that it was refused.
 */
function refuse(reason: string): SourceActivation {
  sessionLog.warn(reason)
  return 'refused'
}
