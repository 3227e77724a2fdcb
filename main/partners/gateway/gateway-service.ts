/*
 * Carries chat messages from the robots' channels into sessions and brings the outcome back. A
 * message enters through `receive`, where the admission decides whether it goes on to the bridge
 * or is answered at once by webhook. Session events come the other way, from the observer set in
 * `start` to the bridge, which replies to the chat. The notify methods replace the channels or
 * compare them with the partners, and open none while the gateway is stopped.
 */
import type { AdmittedSender, ChannelState } from '../../../common/ipc/channels/partners'
import { pushes } from '../../../common/ipc/channels/pushes'
import { addSessionEventObserver } from '../../desktop/session-event-bridge'
import { log } from '../../logging/product-log'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import type { GatewayInboundMessage } from './dingtalk-message'
import { GatewayManager } from './gateway-manager'
import { GatewaySessionBridge, type GatewaySessions } from './gateway-session-bridge'
import { GatewaySessionStore } from './gateway-session-store'
import { SenderAdmission } from './sender-admission'
import { sendMarkdownByWebhook } from './webhook-reply'

export type GatewayPartners = Pick<
  WorkspaceSessionService,
  'get' | 'upsertChannelConfig' | 'getDingTalkConfigs' | 'ensureSessionWorkspace' | 'getRuntimePolicy'
>

const logReloadFailure = (error: unknown) => log.error('[gateway] reload failed:', error)

/** Lets people reach partners through their DingTalk robots while the user is signed in. */
export class GatewayService {
  private readonly bridge: GatewaySessionBridge
  private readonly admission: SenderAdmission
  private readonly manager: GatewayManager
  /**
   * Also the mark of a running gateway: `stop` clears it, and `start` looks at it after its wait.
   */
  private stopObserving?: () => void

  constructor(
    sessions: GatewaySessions,
    private readonly partners: GatewayPartners,
    database: DatabaseRuntime,
  ) {
    this.bridge = new GatewaySessionBridge(sessions, partners, new GatewaySessionStore(database))
    this.admission = new SenderAdmission(partners)
    this.manager = new GatewayManager(partners, message => this.receive(message))
  }

  async start(): Promise<void> {
    // Observing begins before the channels connect, so the bridge already listens when the first
    // message starts a turn. `??=` keeps a second `start` from adding another observer, which
    // would bring the bridge each event twice.
    this.stopObserving ??= addSessionEventObserver((channel, _target, event) => {
      if (channel === pushes.sessionEvent.channel) this.bridge.handleSessionEvent(event)
    })
    await this.manager.start()
    // A `stop` during the connects has cleared the observer. Going on would let a stopped gateway
    // write to chats.
    if (!this.stopObserving) return
    const robots = this.partners.getDingTalkConfigs().map(({ wkpCode }) => wkpCode)
    this.bridge.tellCutOff(robots).catch(error => log.warn('[gateway] failed to tell of cut-off answers:', error))
  }

  async stop(): Promise<void> {
    // Events go first, then channels, then turns: what the cancelled turns still report no longer
    // reaches the bridge.
    this.stopObserving?.()
    this.stopObserving = undefined
    this.manager.stop()
    await this.bridge.clear()
  }

  /** Conversations, their open prompts and the codes of strangers outlive the channels. */
  notifyChannelConfigChanged(): void {
    this.manager.reload().catch(logReloadFailure)
  }

  notifyPartnersSynced(): void {
    this.manager.followPartners().catch(logReloadFailure)
  }

  getChannelState(wkpCode: string, channelType: string): ChannelState {
    return channelType === 'dingtalk' ? this.manager.getChannelState(wkpCode) : { status: 'disconnected' }
  }

  admitSender(wkpCode: string, channelType: string, code: string): AdmittedSender {
    return this.admission.admitSender(wkpCode, channelType, code)
  }

  private async receive(message: GatewayInboundMessage): Promise<void> {
    if (this.admission.isAdmitted(message)) return this.bridge.submitMessage(message)
    log.info('[gateway] DingTalk sender is not admitted', { wkpCode: message.agentId, senderId: message.senderId })
    await sendMarkdownByWebhook(message.sessionWebhook, this.admission.turnAway(message))
  }
}
