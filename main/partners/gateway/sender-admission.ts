/*
 * Decides whether the sender of a chat message may use a partner, and lets the user admit new
 * people by a code. A stranger gets a code from turnAway; once it is typed into admitSender, the
 * sender's id goes into the channel's stored allowedSenders, which isAdmitted reads. The waiting
 * codes are held in memory alone, so a restart makes them void, while admissions stay in the
 * configuration.
 */
import { randomInt } from 'node:crypto'
import type { AdmittedSender } from '../../../common/ipc/channels/partners'
import { log } from '../../logging/product-log'
import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import { type GatewayInboundMessage, UNKNOWN_SENDER } from './dingtalk-message'

const CODE_LIFE_MINUTES = 10
const MAX_WAITING = 100

type Sender = Pick<GatewayInboundMessage, 'agentId' | 'channelType' | 'senderId' | 'senderName'>

/** A robot's messages run on the user's machine, so only people whom the user has admitted get through. */
export class SenderAdmission {
  /** By code. */
  private readonly waiting = new Map<string, Sender & { expiresAt: number }>()

  constructor(private readonly partners: Pick<WorkspaceSessionService, 'get' | 'upsertChannelConfig'>) {}

  isAdmitted({ agentId, channelType, senderId }: Sender): boolean {
    // Without a channel or a list nobody is admitted.
    const allowed = this.findChannel(agentId, channelType)?.config.allowedSenders ?? []
    return senderId !== UNKNOWN_SENDER && allowed.includes(senderId)
  }

  /** What a stranger is told. */
  turnAway(sender: Sender): string {
    if (sender.senderId === UNKNOWN_SENDER) return '无法确认你的身份，暂时不能使用这位数字伙伴。'
    const code = this.codeFor(sender)
    if (!code) return '等待授权的人太多了，请过几分钟再试。'
    const howTo = `请把它交给这位数字伙伴的主人，由对方在 Korvane 桌面端输入（${CODE_LIFE_MINUTES} 分钟内有效）。`
    return `你还没有获得使用这位数字伙伴的授权。\n\n授权码：**${code}**\n\n${howTo}`
  }

  admitSender(wkpCode: string, channelType: string, typedCode: string): AdmittedSender {
    this.dropExpired()
    const code = typedCode.trim()
    const sender = this.waiting.get(code)
    const channel = this.findChannel(wkpCode, channelType)
    // A code typed for another partner or channel fails with the same message as an unknown one,
    // and it isn't used up by that.
    if (sender?.agentId !== wkpCode || sender.channelType !== channelType || !channel) {
      throw new Error('授权码无效或已过期')
    }
    const { senderId, senderName } = sender
    const allowedSenders = [...new Set([...(channel.config.allowedSenders ?? []), senderId])]
    this.partners.upsertChannelConfig(wkpCode, { ...channel, config: { ...channel.config, allowedSenders } })
    // Comes after the saving: if that throws, the same code can be tried again.
    this.waiting.delete(code)
    log.info('[gateway] sender admitted', { wkpCode, senderId })
    return { senderId, senderName }
  }

  /** One at a time for each sender, and none when many wait: nobody pushes out the codes of others. */
  private codeFor({ agentId, channelType, senderId, senderName }: Sender): string | undefined {
    // Expired codes go first, so that they don't count towards the limit of waiting senders.
    this.dropExpired()
    for (const [code, known] of this.waiting) {
      // Further messages get the same code with its first expiry time; writing again doesn't
      // prolong it.
      if (known.agentId === agentId && known.senderId === senderId) return code
    }
    if (this.waiting.size >= MAX_WAITING) return undefined
    let code: string
    // Gives 0 to 999999, padded to six digits: 42 becomes 000042. Fewer than 100 codes are taken
    // at this point, so a free one is soon found.
    do code = String(randomInt(1_000_000)).padStart(6, '0')
    while (this.waiting.has(code))
    const expiresAt = Date.now() + CODE_LIFE_MINUTES * 60_000
    this.waiting.set(code, { agentId, channelType, senderId, senderName, expiresAt })
    return code
  }

  private dropExpired(): void {
    for (const [code, { expiresAt }] of this.waiting) if (expiresAt <= Date.now()) this.waiting.delete(code)
  }

  private findChannel(wkpCode: string, channelType: string) {
    return this.partners.get(wkpCode).channelConfigs.find(channel => channel.channelType === channelType)
  }
}
