/*
 * Passes page requests for channel state and sender admission to the gateway with their arguments
 * unchanged, and drops the request context on the way.
 */
import { partnerChannels } from '../../../common/ipc/channels/partners'
import { handleFamily } from '../../desktop/handle-family'
import type { GatewayService } from '../../partners/gateway/gateway-service'

export function registerChannelIpc(gateway: GatewayService): void {
  handleFamily(partnerChannels, {
    getChannelState: (_, wkpCode, channelType) => gateway.getChannelState(wkpCode, channelType),
    admitSender: (_, wkpCode, channelType, code) => gateway.admitSender(wkpCode, channelType, code),
  })
}
