import { errorText } from '../../../common/error-text'
import type { ChannelState } from '../../../common/ipc/channels/partners'
import {
  FIRST_RETRY_MS,
  longerRetry,
  type RobotCredentials,
  StreamError,
} from '../../../platform/dingtalk/stream-connection'
import { log } from '../../logging/product-log'
import { DingTalkDedupStore } from './dingtalk-dedup-store'
import { type GatewayInboundMessage, parseDingTalkInboundMessage, type RobotMessage } from './dingtalk-message'
import { DingTalkStreamClient } from './dingtalk-stream-client'

const REASONS = {
  refused: '钉钉拒绝了这组 Client ID 和 Client Secret，请核对后重新保存',
  unreachable: '无法连接钉钉，请检查网络，恢复后会自动重连',
}

/** One partner's robot. */
export class DingTalkChannel {
  private state: ChannelState = { status: 'disconnected' }
  private readonly seen = new DingTalkDedupStore()
  private client?: DingTalkStreamClient
  private retry?: NodeJS.Timeout

  constructor(
    private readonly wkpCode: string,
    private readonly credentials: RobotCredentials,
    private readonly submitMessage: (message: GatewayInboundMessage) => Promise<void>,
  ) {}

  getState(): ChannelState {
    return this.state
  }

  /** Never fails: how it went stands in the state. */
  start(): Promise<void> {
    this.state = { status: 'connecting' }
    return this.connect(FIRST_RETRY_MS)
  }

  stop(): void {
    this.state = { status: 'disconnected' }
    clearTimeout(this.retry)
    this.client?.stop()
    this.seen.clear()
  }

  /** Nobody may be at the desktop when the network returns. A refused secret stays refused. */
  private async connect(retryMs: number): Promise<void> {
    const { wkpCode } = this
    const isStopped = () => this.state.status === 'disconnected'
    try {
      this.client = new DingTalkStreamClient(this.credentials, message => this.handleRobotMessage(message))
      await this.client.start()
      if (isStopped()) return
      this.state = { status: 'connected' }
      log.info('[gateway] DingTalk stream connected', { wkpCode })
    } catch (error) {
      if (isStopped()) return
      const kind = error instanceof StreamError ? error.kind : 'unreachable'
      this.state = { status: 'error', error: REASONS[kind] }
      if (kind === 'unreachable') this.retry = setTimeout(() => void this.connect(longerRetry(retryMs)), retryMs)
      log.warn('[gateway] failed to start DingTalk digital-human channel', { wkpCode, error: errorText(error) })
    }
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
