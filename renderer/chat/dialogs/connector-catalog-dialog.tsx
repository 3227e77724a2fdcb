/*
 * Lists command-line connectors and then sources in one grid, with the same card for both.
 * Everything shown comes from the ConnectorsStore, and each switch, button or closing calls back
 * into it, so the dialog holds no state of its own. The two kinds differ in their control, picture
 * and status text, which are passed into ConnectorCard.
 */
import type { ReactNode } from 'react'
import {
  getCliConnectorStatusLabel,
  getConnectorDescription,
  getConnectorFault,
  isConnectorConnected,
} from '../../shell/connectors'
import { usePageState } from '../../shell/stores/page-store'
import { CardGrid, Dialog, EllipsisText } from '../../ui'
import { CliConnectorControl, isSourceOn, SourceControl } from '../capabilities/connector-control'
import { CliConnectorIcon, SourceAvatar } from '../capabilities/connector-pictures'
import type { ConnectorsStore } from '../page/state/connectors'

/** Every service that the partner could use, each with its state. */
export function ConnectorCatalogDialog({ connectors }: { connectors: ConnectorsStore }) {
  // The two lookups serve different kinds: busyConnectorIds is asked by connector id for the
  // command-line ones, enabledSourceSlugs decides whether a source is on.
  const { isCatalogOpen, cliConnectors, sources, enabledSourceSlugs, busyConnectorIds } = usePageState(connectors)
  return (
    <Dialog
      open={isCatalogOpen}
      onOpenChange={open => connectors.setCatalogOpen(open)}
      width={512}
      title="更多连接器"
      description="连接常用服务，让数字伙伴在你允许的范围内读取资料并完成任务。"
      bodyClassName="max-h-[62vh]"
    >
      <CardGrid
        label="可用连接器"
        minWidth={210}
        empty={<p className="py-10 text-center text-muted-foreground">暂无可用连接器</p>}
      >
        {cliConnectors.map(connector => (
          <ConnectorCard
            key={connector.id}
            picture={<CliConnectorIcon connectorId={connector.id} />}
            name={connector.name}
            status={getCliConnectorStatusLabel(connector)}
            description={connector.description}
          >
            <CliConnectorControl
              onCard
              connector={connector}
              busy={busyConnectorIds.has(connector.id)}
              onToggle={(id, enabled) => connectors.setCliConnectorEnabled(id, enabled)}
              onAuthorize={id => connectors.authorizeCliConnector(id)}
            />
          </ConnectorCard>
        ))}
        {sources.map(source => {
          // Worked out once for both the status text and the switch, so the two cannot disagree.
          // Being on wins over the connection: a source that is on reads 已开启, one that is off
          // reads 已关闭 if connected and 尚未连接 if not. A fault, when there is one, takes the place of
          // the description.
          const isOn = isSourceOn(source, enabledSourceSlugs)
          return (
            <ConnectorCard
              key={source.config.slug}
              picture={<SourceAvatar source={source} size="md" />}
              name={source.config.name}
              status={isOn ? '已开启' : isConnectorConnected(source) ? '已关闭' : '尚未连接'}
              description={getConnectorFault(source) ?? getConnectorDescription(source)}
            >
              <SourceControl
                onCard
                source={source}
                isOn={isOn}
                onToggle={enabled => connectors.setSourceConnectorEnabled(source, enabled)}
                onAuthorize={() => connectors.openAuthorization(source)}
              />
            </ConnectorCard>
          )
        })}
      </CardGrid>
    </Dialog>
  )
}

/**
 * What both kinds of connector are reduced to, so the card needs to know neither type.
 */
interface ConnectorCardProps {
  picture: ReactNode
  /**
   * Also the accessible name of the card, which tells its control apart from those of the other
   * cards.
   */
  name: string
  /**
   * Kept to one line and cut off when too long, so the texts should be short.
   */
  status: string
  /**
   * Gets two lines at most. For a source it may be a fault instead.
   */
  description: string
  /** Its switch or button. */
  children: ReactNode
}

/**
 * The middle column has min-w-0 so that a long name shrinks and is cut, instead of pushing the
 * control out of the card.
 */
const ConnectorCard = ({ picture, name, status, description, children }: ConnectorCardProps) => (
  <article aria-label={name} className="flex flex-col gap-2 rounded-lg border p-3">
    <div className="flex items-center gap-2">
      {picture}
      <div className="min-w-0 flex-1">
        <EllipsisText className="font-medium">{name}</EllipsisText>
        <p className="truncate text-muted-foreground text-xs">{status}</p>
      </div>
      {children}
    </div>
    <EllipsisText lines={2} className="text-muted-foreground text-xs">
      {description}
    </EllipsisText>
  </article>
)
