/*
 * Exposes a connector service to pages through the connector channels. The service is described by
 * an interface here, so whatever has these three methods can be registered.
 */
import { connectors } from '../../common/ipc/channels/ai'
import type { CliConnectorView } from '../../common/partners/cli-connector'
import { handleFamily } from '../desktop/handle-family'

export interface CliConnectors {
  list(wkpCode: string): Promise<CliConnectorView[]>
  /** The session only helps to find the sign-in in the journal. */
  authorize(wkpCode: string, connectorId: string, sessionId?: string): Promise<CliConnectorView>
  setEnabled(wkpCode: string, connectorId: string, enabled: boolean): Promise<CliConnectorView>
}

export function registerCliConnectorIpc(service: CliConnectors): void {
  handleFamily(connectors, {
    listConnectors: (_context, wkpCode) => service.list(wkpCode),
    // Arguments are passed on by position, so the order in the channel and in the interface must
    // stay the same.
    authorizeConnector: (_context, ...input) => service.authorize(...input),
    setConnectorEnabled: (_context, ...input) => service.setEnabled(...input),
  })
}
