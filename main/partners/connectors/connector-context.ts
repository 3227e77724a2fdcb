import type { CliConnectorView } from '../../../common/partners/cli-connector'
import { strangersText } from '../../../common/strangers-text'

const GUIDANCE =
  'Current host checks for this workspace. CLI connectors use Skills and do not appear in MCP sources. Enabled is workspace intent; installed Skills alone do not prove authentication. Authorization does not prove access to every API or scope. A failed check means unknown, not logged out.'

/** What the model is told of the connectors at the start of a turn. */
export function formatConnectorContext(views: readonly CliConnectorView[]): string {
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
    authentication: status === 'failed' ? 'unknown' : authenticated ? 'authenticated' : 'needs_auth',
  }))
  return ['<cli_connectors>', GUIDANCE, strangersText(JSON.stringify(entries, null, 2)), '</cli_connectors>'].join('\n')
}
