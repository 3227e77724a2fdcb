import { errorText } from '../../../common/error-text'
import type { ChannelState } from '../../../common/ipc/channels/partners'
import { type RobotCredentials, StreamError } from '../../../platform/dingtalk/stream-connection'
import { log } from '../../logging/product-log'
import { DingTalkDedupStore } from './dingtalk-dedup-store'
import { type GatewayInboundMessage, parseDingTalkInboundMessage, type RobotMessage } from './dingtalk-message'
import { DingTalkStreamClient } from './dingtalk-stream-client'

const REASONS = {
  refused: '钉钉拒绝了这组 Client ID 和 Client Secret，请核对后重新保存',
  unreachable: '无法连接钉钉，请检查网络后重新保存',
}

/** One partner's robot. */
export class DingTalkChannel {
  private state: ChannelState = { status: 'disconnected' }
  private readonly seen = new DingTalkDedupStore()
  private readonly client: DingTalkStreamClient

  constructor(
    private readonly wkpCode: string,
    credentials: RobotCredentials,
    private readonly submitMessage: (message: GatewayInboundMessage) => Promise<void>,
  ) {
    this.client = new DingTalkStreamClient(credentials, message => this.handleRobotMessage(message))
  }

  getState(): ChannelState {
    return this.state
  }

  /** Never fails: how it went stands in the state. */
  async start(): Promise<void> {
    const { wkpCode } = this
    this.state = { status: 'connecting' }
    const isStopped = () => this.state.status === 'disconnected'
    try {
      await this.client.start()
      if (isStopped()) return
      this.state = { status: 'connected' }
      log.info('[gateway] DingTalk stream connected', { wkpCode })
    } catch (error) {
      if (isStopped()) return
      this.state = { status: 'error', error: REASONS[error instanceof StreamError ? error.kind : 'unreachable'] }
      log.warn('[gateway] failed to start DingTalk digital-human channel', { wkpCode, error: errorText(error) })
    }
  }

  stop(): void {
    this.state = { status: 'disconnected' }
    this.client.stop()
    this.seen.clear()
  }

  private async handleRobotMessage(robotMessage: RobotMessage): Promise<void> {
    const { wkpCode } = this
    if (!this.seen.consume(robotMessage.msgId)) {
      return log.debug(`[gateway] skip duplicate DingTalk message for agent ${wkpCode}: ${robotMessage.msgId}`)
    }
    const message = parseDingTalkInboundMessage(robotMessage, wkpCode)
    if ('ignored' in message) log.debug('[gateway] ignored DingTalk message', { wkpCode, reason: message.ignored })
    else await this.submitMessage(message)
  }
}
