import type { CliConnectorView } from '../../../common/partners/cli-connector'
import type { LoadedSource } from '../../../common/sources/source-types'
import { canToggleCliConnector, getConnectorAuthKind, isConnectorConnected } from '../../shell/connectors'
import { Button } from '../../ui'
import { NamedSwitch } from './named-switch'

export interface CliConnectorControlProps {
  connector: CliConnectorView
  /** A request for it is under way. */
  busy: boolean
  /** In the catalogue, where the button has a frame and room for more words. */
  onCard?: boolean
  onToggle: (id: CliConnectorView['id'], enabled: boolean) => void
  onAuthorize: (id: CliConnectorView['id']) => void
}

/** Switches a command-line connector on or off, or leads to what it still needs. */
export function CliConnectorControl({ connector, busy, onCard, onToggle, onAuthorize }: CliConnectorControlProps) {
  const { id, name, enabled, authenticated } = connector
  if (canToggleCliConnector(connector)) {
    return <NamedSwitch name={name} isOn={enabled} busy={busy} onToggle={next => onToggle(id, next)} />
  }
  const [action, working] = authenticated ? ['启用', '启用中'] : ['去授权', '连接中']
  return (
    <Button variant={onCard ? 'plain' : 'link'} size="sm" loading={busy} onClick={() => onAuthorize(id)}>
      {onCard && busy ? working : action}
    </Button>
  )
}

export interface SourceControlProps extends Pick<CliConnectorControlProps, 'onCard'> {
  source: LoadedSource
  isOn: boolean
  onToggle: (enabled: boolean) => void
  onAuthorize: () => void
}

/** The same for a source. */
export function SourceControl({ source, isOn, onCard, onToggle, onAuthorize }: SourceControlProps) {
  if (isConnectorConnected(source)) return <NamedSwitch name={source.config.name} isOn={isOn} onToggle={onToggle} />
  return (
    <Button variant={onCard ? 'plain' : 'link'} size="sm" onClick={onAuthorize}>
      {onCard ? '去授权' : sourceActionLabel(source)}
    </Button>
  )
}

/** Whether a source works and the partner may use it. */
export const isSourceOn = (source: LoadedSource, enabledSlugs: readonly string[]): boolean =>
  isConnectorConnected(source) && enabledSlugs.includes(source.config.slug)

/** The word on the button of a source that is not on. */
export const sourceActionLabel = (source: LoadedSource): string =>
  getConnectorAuthKind(source) === 'none' ? '启用' : '去授权'
