import type { CliConnectorView } from '../../../common/partners/cli-connector'
import { strangersText } from '../../../common/strangers-text'

const GUIDANCE =
  'Current host checks for this workspace. CLI connectors use Skills and do not appear in MCP sources. Enabled is workspace intent; installed Skills alone do not prove authentication. Authorization does not prove access to every API or scope. A failed check means unknown, not logged out.'

/** A connector at the start of a turn. One that the partner doesn't use is not asked whether a user is signed in. */
export interface ConnectorSnapshot extends Omit<CliConnectorView, 'authenticated' | 'status'> {
  authenticated: boolean | null
  status: CliConnectorView['status'] | 'unknown'
}

/** What the model is told of the connectors at the start of a turn. */
export function formatConnectorContext(views: readonly ConnectorSnapshot[]): string {
  const checkedAt = new Date().toISOString()
  const entries = views.map(({ id, name, installed, authenticated, skillInstalled, enabled, status }) => ({
    id,
    name,
    type: 'cli',
    installed,
    authenticated: status === 'failed' ? null : authenticated,
    skillInstalled,
    enabled,
    status,
    checkedAt,
    authentication:
      status === 'failed' || authenticated === null ? 'unknown' : authenticated ? 'authenticated' : 'needs_auth',
  }))
  return ['<cli_connectors>', GUIDANCE, strangersText(JSON.stringify(entries, null, 2)), '</cli_connectors>'].join('\n')
}
