/*
 * Builds a status entry for each given source by asking the pool whether it is connected and how
 * many tools it has.
 */
import type { SourceRuntimeState } from '../prompt/source-manager'
import type { SourcePool } from './backend-types'

/** What became of the session's sources after its pool has connected them. */
export function readSourceStates(pool: SourcePool, slugs: readonly string[]): Map<string, SourceRuntimeState> {
  const checkedAt = new Date().toISOString()
  return new Map(
    slugs.map(slug => {
      const isConnected = pool.isConnected(slug)
      const toolCount = isConnected ? pool.getTools(slug).length : 0
      // Counts only for a connected source: one with 0 tools is `no_tools`, while an unconnected
      // one is `unavailable`.
      const connectedStatus = toolCount > 0 ? 'available' : 'no_tools'
      const status = isConnected ? connectedStatus : 'unavailable'
      return [slug, { status, toolCount, checkedAt, failure: pool.getConnectionFailure(slug) }]
    }),
  )
}
