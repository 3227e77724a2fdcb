import type { CliConnectorView } from '../../../common/partners/cli-connector'
import type { LoadedSource } from '../../../common/sources/source-types'
import { canToggleCliConnector, getConnectorAuthKind, isConnectorConnected } from '../../shell/connectors'
import { Button, Switch } from '../../ui'

export interface CliConnectorControlProps {
  connector: CliConnectorView
  /** A request for it is under way. */
  busy: boolean
  onToggle: (id: CliConnectorView['id'], enabled: boolean) => void
  onAuthorize: (id: CliConnectorView['id']) => void
}

/** Switches a command-line connector on or off, or leads to what it still needs. */
export function CliConnectorControl({ connector, busy, onToggle, onAuthorize }: CliConnectorControlProps) {
  const { id, name, enabled, authenticated } = connector
  if (canToggleCliConnector(connector)) {
    return (
      <Switch
        size="sm"
        aria-label={`${enabled ? '关闭' : '开启'}${name}`}
        checked={enabled}
        loading={busy}
        onCheckedChange={next => onToggle(id, next)}
      />
    )
  }
  return (
    <Button variant="link" size="sm" disabled={busy} loading={busy} onClick={() => onAuthorize(id)}>
      {authenticated ? '启用' : '去授权'}
    </Button>
  )
}

/** Whether a source works and the partner may use it. */
export const isSourceOn = (source: LoadedSource, enabledSlugs: readonly string[]): boolean =>
  isConnectorConnected(source) && enabledSlugs.includes(source.config.slug)

/** The word on the button of a source that is not on. */
export const sourceActionLabel = (source: LoadedSource): string =>
  getConnectorAuthKind(source) === 'none' ? '启用' : '去授权'
