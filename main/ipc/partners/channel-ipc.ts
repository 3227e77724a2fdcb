import { partnerChannels } from '../../../common/ipc/channels/partners'
import { forward, handleFamily } from '../../desktop/handle-family'
import type { GatewayService } from '../../partners/gateway/gateway-service'

export function registerChannelIpc(gateway: GatewayService): void {
  handleFamily(partnerChannels, forward(partnerChannels, gateway))
}
