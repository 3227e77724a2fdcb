import type { ChannelState } from '../../../common/ipc/channels/partners'
import { log } from '../../logging/product-log'
import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import { DingTalkChannel } from './dingtalk-channel'
import type { GatewayInboundMessage } from './dingtalk-message'

/** Keeps one channel for each partner with a robot, from `start` to `stop`. */
export class GatewayManager {
  private isStarted = false
  /** By partner. */
  private readonly channels = new Map<string, DingTalkChannel>()

  constructor(
    private readonly partners: Pick<WorkspaceSessionService, 'getDingTalkConfigs'>,
    private readonly submitMessage: (message: GatewayInboundMessage) => Promise<void>,
  ) {}

  getChannelState(wkpCode: string): ChannelState {
    return this.channels.get(wkpCode)?.getState() ?? { status: 'disconnected' }
  }

  async start(): Promise<void> {
    if (this.isStarted) return
    this.isStarted = true
    await this.reload()
  }

  /**
   * Nothing is awaited before the old channels are gone and the new ones registered, and stopping a channel ends its
   * connect. So no channel outlives a later reload or stop. They connect side by side, since the sign-in waits.
   */
  async reload(): Promise<void> {
    this.stopChannels()
    if (!this.isStarted) return
    const robots = this.partners.getDingTalkConfigs()
    const workspaces = robots.map(({ wkpCode }) => wkpCode)
    log.info('[gateway] reload DingTalk digital-human channels', { count: robots.length, workspaces })
    for (const { wkpCode, config: channel } of robots) {
      this.channels.set(wkpCode, new DingTalkChannel(wkpCode, channel.config, this.submitMessage))
    }
    await Promise.all([...this.channels.values()].map(channel => channel.start()))
  }

  /** Leaves the channels alone unless a partner with a robot has come or gone. */
  async followPartners(): Promise<void> {
    if (!this.isStarted) return
    const robots = this.partners.getDingTalkConfigs()
    const isSame = robots.length === this.channels.size && robots.every(({ wkpCode }) => this.channels.has(wkpCode))
    if (!isSame) await this.reload()
  }

  stop(): void {
    this.isStarted = false
    this.stopChannels()
  }

  private stopChannels(): void {
    for (const channel of this.channels.values()) channel.stop()
    this.channels.clear()
  }
}
