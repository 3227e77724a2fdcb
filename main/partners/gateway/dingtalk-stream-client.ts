import { errorText } from '../../../common/error-text'
import { type RobotCredentials, StreamConnection } from '../../../platform/dingtalk/stream-connection'
import { dingTalkUrl } from '../../config/endpoints'
import { log } from '../../logging/product-log'
import { RobotMessage } from './dingtalk-message'

export const DINGTALK_HEARTBEAT_INTERVAL_MS = 8_000

/** Keeps one robot's stream alive and hands on its messages. It is started once. */
export class DingTalkStreamClient {
  private readonly connection: StreamConnection
  private heartbeat?: NodeJS.Timeout

  constructor(
    { clientId, clientSecret }: RobotCredentials,
    private readonly handleRobotMessage: (message: RobotMessage) => Promise<void>,
  ) {
    this.connection = new StreamConnection({
      url: dingTalkUrl(),
      clientId: clientId.trim(),
      clientSecret: clientSecret.trim(),
      onCallback: ({ messageId, data }) => {
        // First of all: a turn can take longer than DingTalk waits.
        if (messageId) this.confirm(messageId)
        this.handOn(data).catch(error => log.warn('[gateway] failed to handle DingTalk message:', errorText(error)))
      },
      onTrouble: text => log.warn('[gateway] DingTalk stream:', text),
    })
  }

  async start(): Promise<void> {
    this.heartbeat = setInterval(() => this.connection.ping(), DINGTALK_HEARTBEAT_INTERVAL_MS)
    try {
      await this.connection.connect()
    } catch (error) {
      this.stop()
      throw error
    }
  }

  stop(): void {
    clearInterval(this.heartbeat)
    this.connection.disconnect()
  }

  private confirm(messageId: string): void {
    try {
      this.connection.confirm(messageId)
    } catch (error) {
      log.warn('[gateway] failed to acknowledge DingTalk callback', { messageId, error: errorText(error) })
    }
  }

  private async handOn(data: string): Promise<void> {
    await this.handleRobotMessage(readRobotMessage(data))
  }
}

function readRobotMessage(data: string): RobotMessage {
  try {
    return RobotMessage.parse(JSON.parse(data))
  } catch {
    // The text of a parse error quotes the message, which holds its webhook.
    throw new Error('The message is no JSON object')
  }
}
