/*
 * Merges two kinds of connectors into one list of items of the same shape (key, title, hint,
 * glyph, control), so the rows are drawn without asking which kind they show. The state comes from
 * the chat's `connectors` store, and what is clicked in a control goes back to that store as a
 * call. Nothing is kept here between two draws.
 */
import { Plus } from 'lucide-react'
import { getConnectorFault } from '../../shell/connectors'
import { usePageState } from '../../shell/stores/page-store'
import { IconButton } from '../../ui'
import type { PartnerChat } from '../page/state/partner-chat'
import { CapabilityRow, CapabilitySection } from './capability-section'
import { CliConnectorControl, isSourceOn, SourceControl } from './connector-control'
import { CliConnectorIcon, SourceAvatar } from './connector-pictures'

export function ConnectorSection({ chat: { connectors }, index }: { chat: PartnerChat; index: number }) {
  const { cliConnectors, sources, enabledSourceSlugs, busyConnectorIds } = usePageState(connectors)
  // Command-line connectors come first, then sources. The prefixes keep the keys apart: an id and
  // a slug that are both `feishu` become `cli:feishu` and `source:feishu`, where bare names would
  // give React the same key twice.
  const items = [
    ...cliConnectors.map(connector => ({
      key: `cli:${connector.id}`,
      title: connector.name,
      hint: connector.error,
      glyph: <CliConnectorIcon connectorId={connector.id} size="sm" />,
      control: (
        <CliConnectorControl
          connector={connector}
          busy={busyConnectorIds.has(connector.id)}
          onToggle={(id, enabled) => connectors.setCliConnectorEnabled(id, enabled)}
          onAuthorize={id => connectors.authorizeCliConnector(id)}
        />
      ),
    })),
    ...sources.map(source => ({
      key: `source:${source.config.slug}`,
      title: source.config.name,
      hint: getConnectorFault(source),
      glyph: <SourceAvatar source={source} />,
      control: (
        <SourceControl
          source={source}
          isOn={isSourceOn(source, enabledSourceSlugs)}
          onToggle={enabled => connectors.setSourceConnectorEnabled(source, enabled)}
          onAuthorize={() => connectors.openAuthorization(source)}
        />
      ),
    })),
  ]
  // The section gets the list itself as well as the rows made from it.
  return (
    <CapabilitySection
      label="连接器"
      index={index}
      items={items}
      empty="连接外部服务，扩展数字伙伴的能力"
      add={<IconButton label="添加连接器" icon={<Plus />} onClick={() => connectors.setCatalogOpen(true)} />}
    >
      {items.map(({ key, title, hint, glyph, control }) => (
        <CapabilityRow key={key} glyph={glyph} name={title} hint={hint}>
          {control}
        </CapabilityRow>
      ))}
    </CapabilitySection>
  )
}
