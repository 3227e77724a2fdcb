import { GatewayService } from '../../partners/gateway/gateway-service'
import { CHANNEL_CONFIG_CHANGED } from '../../partners/profile/partner-channels'
import type { SessionManager } from '../../sessions/session-manager'
import type { AppBootstrapContext, PartnerServices } from './context'

/** The robots follow their partners: a deleted one falls silent. They connect only once the sign-in is confirmed. */
export function createGateway(
  { workspaceService, databaseRuntime }: Pick<AppBootstrapContext, 'workspaceService' | 'databaseRuntime'>,
  { workspaceSessionService: partners }: PartnerServices,
  sessions: SessionManager,
): GatewayService {
  const gateway = new GatewayService(sessions, partners, databaseRuntime)
  partners.on(CHANNEL_CONFIG_CHANGED, () => gateway.notifyChannelConfigChanged())
  workspaceService.on('workspaceAppsChanged', () => gateway.notifyChannelConfigChanged())
  // A partner without apps comes and goes without that event.
  workspaceService.onWorkspacesSynced(() => gateway.notifyPartnersSynced())
  return gateway
}
