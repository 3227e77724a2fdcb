/*
 * Renders the connector rows of a composer picker. CLI connectors stand first, each with its own
 * control; sources follow as rows that can be pressed, and an entry for the catalogue ends the
 * list if its handler was passed. The panel holds no state: props say what is connected or busy,
 * and presses go back through the callbacks. Authorizing, pressing a source and opening the
 * catalogue also call `onDone`; switching a CLI connector does not, so the panel stays.
 */
import { Link2 } from 'lucide-react'
import type { CliConnectorView } from '../../../common/partners/cli-connector'
import type { LoadedSource } from '../../../common/sources/source-types'
import { CliConnectorControl, isSourceOn, sourceActionLabel } from '../capabilities/connector-control'
import { CliConnectorIcon, SourceAvatar } from '../capabilities/connector-pictures'
import { PickerRow } from './picker-row'

/** The partner's connectors, and what the user can do with them from the composer. */
export interface ComposerConnectors {
  connectors?: readonly LoadedSource[]
  cliConnectors?: readonly CliConnectorView[]
  enabledConnectorSlugs?: readonly string[]
  onAuthorizeConnector?: (source: LoadedSource) => void
  onAuthorizeCliConnector?: (id: CliConnectorView['id']) => void
  onToggleCliConnector?: (id: CliConnectorView['id'], enabled: boolean) => void
  busyCliConnectorIds?: ReadonlySet<string>
  /** Opens the catalogue; without it there is no entry for it. */
  onManageConnectors?: () => void
}

/**
 * Budget that sources share with CLI connectors: beside two of those, seven sources fit. It is
 * clamped at zero below, since `slice` would read a negative end as counting from the back.
 */
const MAX_ROWS = 9

export function ConnectorsPanel({ onDone, ...props }: ComposerConnectors & { onDone: () => void }) {
  const { connectors = [], cliConnectors = [], enabledConnectorSlugs = [], onManageConnectors } = props
  // `onDone` runs before the action, so the owner hears of the closing first. This only builds a
  // handler, hence the extra `()` where an id must be passed along.
  const thenClose = (action: () => void) => () => {
    onDone()
    action()
  }
  return (
    <>
      {connectors.length + cliConnectors.length === 0 && (
        <p className="px-2 py-1.5 text-muted-foreground">暂无连接器</p>
      )}
      {cliConnectors.slice(0, 2).map(connector => (
        <div key={connector.id} className="flex min-h-8 items-center gap-2 px-2 py-1">
          <CliConnectorIcon connectorId={connector.id} size="sm" />
          <span className="min-w-0 flex-1 truncate">{connector.name}</span>
          <CliConnectorControl
            connector={connector}
            busy={props.busyCliConnectorIds?.has(connector.id) ?? false}
            onToggle={(id, enabled) => props.onToggleCliConnector?.(id, enabled)}
            onAuthorize={id => thenClose(() => props.onAuthorizeCliConnector?.(id))()}
          />
        </div>
      ))}
      {connectors.slice(0, Math.max(0, MAX_ROWS - cliConnectors.length)).map(source => {
        // Decides label, colour and press alike: pressing a source that is on just closes the
        // panel.
        const isOn = isSourceOn(source, enabledConnectorSlugs)
        return (
          <PickerRow
            key={source.config.slug}
            icon={<SourceAvatar source={source} />}
            after={
              <span className={isOn ? 'text-success-text text-xs' : 'text-brand-text text-xs'}>
                {isOn ? '已连接' : sourceActionLabel(source)}
              </span>
            }
            onClick={thenClose(() => !isOn && props.onAuthorizeConnector?.(source))}
          >
            <span className="block truncate">{source.config.name}</span>
          </PickerRow>
        )
      })}
      {onManageConnectors && (
        <PickerRow icon={<Link2 />} className="mt-1" onClick={thenClose(onManageConnectors)}>
          选择更多连接器
        </PickerRow>
      )}
    </>
  )
}
