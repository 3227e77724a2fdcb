/*
 * Turns sources and their stored credentials into server entries and hands these to an agent. Each
 * way in ends at buildServersFromSources, which loads credentials, lets the builder make the
 * entries and gathers the failures of both steps. Before a turn, due tokens are renewed first, and
 * the servers are rebuilt only if a renewal succeeded. When a server refuses its entry, that
 * single source is renewed and built anew. The session's token refresh manager is shared by these
 * paths, so they work from the same record of renewals.
 */
import { isDeepStrictEqual } from 'node:util'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import type { AgentBackend } from '../../agent/backend/backend-types'
import { getSessionPath } from '../../config/sessions/session-folders'
import { loadSource } from '../../config/sources/sources'
import { perf } from '../../logging/perf'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { createTokenGetter, TokenRefreshManager } from '../../sources/credentials/token-refresh-manager'
import type { Summarize } from '../../sources/results/large-result-guard'
import { isMultiHeaderCredential } from '../../sources/servers/api-request'
import { getSourceServerBuilder } from '../../sources/servers/server-builder'
import {
  SERVER_BUILD_ERRORS,
  type SourceServerBuildResult,
  type SourceWithCredentials,
} from '../../sources/servers/server-entries'
import { isRefreshableSource, isSourceUsable } from '../../sources/source-kinds'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'

/** Never fails: a source that can't be built is reported in the errors. */
export async function buildServersFromSources(
  sources: readonly LoadedSource[],
  sessionPath: string,
  tokenRefreshManager?: TokenRefreshManager,
  summarize?: Summarize,
): Promise<SourceServerBuildResult> {
  const span = perf.span('sources.buildServers', { count: sources.length })
  const credentials = getSourceCredentialManager()
  // One result for each source, in the same order. With Promise.all, one unreadable credential
  // would cost all sources their servers.
  const loaded = await Promise.allSettled(sources.map(loadCredentials))
  const readable = loaded.flatMap(result => (result.status === 'fulfilled' ? [result.value] : []))
  span.mark('credentials.loaded')

  // A manager made here lives only for this build and its token getters, and knows nothing of
  // earlier renewals.
  const refresher = tokenRefreshManager ?? new TokenRefreshManager(credentials)
  const { mcpServers, apiServers, errors } = await getSourceServerBuilder().buildAll(
    readable,
    source => (isRefreshableSource(source) ? createTokenGetter(refresher, source) : undefined),
    sessionPath,
    summarize,
  )
  span.mark('servers.built')
  span.setMetadata('mcpCount', Object.keys(mcpServers).length)
  span.setMetadata('apiCount', Object.keys(apiServers).length)

  for (const source of sources) {
    const { slug } = source.config
    // Only this error leads to a mark. A source that failed for another reason may have a good
    // sign-in, and asking for a new one would not help.
    const needsSignIn = ({ sourceSlug, error }: (typeof errors)[number]) =>
      sourceSlug === slug && error === SERVER_BUILD_ERRORS.AUTH_REQUIRED
    if (!errors.some(needsSignIn)) continue
    // A token that can be renewed is for the next refresh to judge: the network may have been away.
    if ((await credentials.load(source).catch(() => null))?.refreshToken) continue
    credentials.markSourceNeedsReauth(source, 'Token missing or expired')
    sessionLog.info(`Marked source ${slug} as needing re-auth`)
  }
  span.end()
  // Works on the full results, as the index has to fit the sources. If the second of three is
  // rejected, index 1 names it; in the readable list that place belongs to the third.
  const unreadable = loaded.flatMap((result, index) => {
    const sourceSlug = sources[index]?.config.slug
    return result.status === 'rejected' && sourceSlug ? [{ sourceSlug, error: String(result.reason) }] : []
  })
  return { mcpServers, apiServers, errors: [...unreadable, ...errors] }
}

async function loadCredentials(source: LoadedSource): Promise<SourceWithCredentials> {
  const credentials = getSourceCredentialManager()
  // Comes first because both lookups below take the source with its private config. If it rejects,
  // the caller reports the source as unreadable.
  const hydrated = await credentials.hydratePrivateConfig(source)
  const [token, credential] = await Promise.all([
    credentials.getToken(hydrated),
    credentials.getApiCredential(hydrated),
  ])
  // Stored as one text, a map of headers would also pass for a token.
  return { source: hydrated, credential, token: isMultiHeaderCredential(credential) ? null : token }
}

/** The entry with a new token, for a server that has refused the one it was given. */
export async function renewSourceEntry(
  { id, workspace: { rootPath }, tokenRefreshManager }: ManagedSession,
  slug: string,
  refused: McpServerConfig,
): Promise<McpServerConfig | undefined> {
  // Answers undefined whenever there is nothing better to try: the source is gone, can't be
  // refreshed, its renewal fails or its build yields no entry.
  const source = loadSource(rootPath, slug)
  if (!source || !isRefreshableSource(source)) return undefined
  // "Bearer abc" becomes "abc", so that the manager is told which token was refused. An entry
  // without headers has none to tell.
  const token = 'headers' in refused ? refused.headers?.Authorization?.replace(/^Bearer /, '') : undefined
  if (!(await tokenRefreshManager.ensureFreshToken(source, token)).success) return undefined
  const { mcpServers } = await buildServersFromSources([source], getSessionPath(rootPath, id), tokenRefreshManager)
  const entry = mcpServers[slug]
  // Compared by content, since a rebuild makes a new object each time. The same entry would only
  // be refused again.
  return isDeepStrictEqual(entry, refused) ? undefined : entry
}

/**
 * Gives the agent the servers of these sources in the place of all earlier ones, and answers how many there are.
 * A wanted source without a server stays known to the agent.
 */
export async function applySourceServers(
  session: ManagedSession,
  agent: AgentBackend,
  sources: readonly LoadedSource[],
  wantedSlugs: readonly string[] = slugsOf(sources),
): Promise<{ mcpCount: number; apiCount: number }> {
  const { mcpServers, apiServers, errors } = await buildServersFromSources(
    sources,
    getSessionPath(session.workspace.rootPath, session.id),
    session.tokenRefreshManager,
    agent.getSummarizeCallback(),
  )
  // Build errors don't stop the others: the agent still gets every server that could be built, and
  // the counts leave the failed ones out.
  if (errors.length > 0) sessionLog.warn('Source build errors:', errors)
  await agent.setSourceServers(mcpServers, apiServers, [...wantedSlugs])
  return { mcpCount: Object.keys(mcpServers).length, apiCount: Object.keys(apiServers).length }
}

export interface TokenRefresh {
  /** The agent has servers with the new tokens already. */
  tokensRefreshed: boolean
  /**
   * Only renewals that this call tried and that failed. An empty list doesn't prove that all
   * tokens are valid, as a source that failed shortly before is not tried again at once.
   */
  failedSources: { slug: string; reason: string }[]
}

/** Before a turn: renews the tokens that have expired or soon will. */
export async function refreshOAuthTokensIfNeeded(
  session: ManagedSession,
  agent: AgentBackend,
  sources: readonly LoadedSource[],
): Promise<TokenRefresh> {
  sessionLog.debug('[OAuth] Checking if any OAuth tokens need refresh')
  const due = await session.tokenRefreshManager.getSourcesNeedingRefresh(sources)
  // The agent keeps its present servers, without the cost of a rebuild.
  if (due.length === 0) return { tokensRefreshed: false, failedSources: [] }
  sessionLog.debug(`[OAuth] Found ${due.length} source(s) needing token refresh: ${slugsOf(due).join(', ')}`)
  const { refreshed, failed } = await session.tokenRefreshManager.refreshSources(due)
  const tokensRefreshed = refreshed.length > 0
  // If all renewals failed, a rebuild would bring no new token, so the agent's servers are left as
  // they are.
  if (tokensRefreshed) {
    sessionLog.debug(`[OAuth] Rebuilding servers after ${refreshed.length} token refresh(es)`)
    // All sources are rebuilt, not just the renewed ones, because the new set replaces the old.
    // Unusable ones are not built, but their slugs are still passed as wanted.
    await applySourceServers(session, agent, sources.filter(isSourceUsable), slugsOf(sources))
  }
  return {
    tokensRefreshed,
    failedSources: failed.map(({ source, reason }) => ({ slug: source.config.slug, reason })),
  }
}

const slugsOf = (sources: readonly LoadedSource[]): string[] => sources.map(({ config }) => config.slug)
