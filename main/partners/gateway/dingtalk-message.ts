import { z } from 'zod'

/** Stands for a sender whom the message doesn't name. */
export const UNKNOWN_SENDER = 'unknown'

const text = z.string().trim().catch('')

/** What is missing or of another type counts as empty. */
export const RobotMessage = z.object({
  msgId: text,
  msgtype: text,
  conversationType: text,
  conversationId: text,
  senderStaffId: text,
  senderId: text,
  senderNick: text,
  senderName: text,
  chatbotUserId: text,
  atUsers: z.array(z.object({ dingtalkId: text })).catch([]),
  text: z.object({ content: text }).catch({ content: '' }),
  content: text,
  sessionWebhook: text,
})
export type RobotMessage = z.infer<typeof RobotMessage>

export interface GatewayInboundMessage {
  channelType: 'dingtalk'
  messageId: string
  /** The partner's code. */
  agentId: string
  conversationId: string
  /** One for each partner, chat and sender: in a group, everybody has a conversation of their own. */
  conversationKey: string
  senderId: string
  senderName: string
  text: string
  /** Where replies to this message go. */
  sessionWebhook?: string
}

export type IgnoreReason =
  | 'missing_message_id'
  | 'self_message'
  | 'unsupported_message_type'
  | 'group_not_mentioned'
  | 'empty_text'
  | 'missing_conversation_id'

export function parseDingTalkInboundMessage(
  message: RobotMessage,
  wkpCode: string,
): GatewayInboundMessage | { ignored: IgnoreReason } {
  const { msgId, msgtype, chatbotUserId: robotId } = message
  const namedSender = message.senderStaffId || message.senderId
  const senderId = namedSender || UNKNOWN_SENDER
  const conversationId = message.conversationId || namedSender
  const isGroup = message.conversationType === '2'
  const isMentioned = robotId !== '' && message.atUsers.some(({ dingtalkId }) => dingtalkId === robotId)
  const content = message.text.content || message.content
  const words = isGroup ? content.replace(/^(?:@\S+(?:\s+|$))+/, '') : content

  if (!msgId) return { ignored: 'missing_message_id' }
  if (robotId && [senderId, message.senderId].includes(robotId)) return { ignored: 'self_message' }
  if (msgtype && msgtype !== 'text') return { ignored: 'unsupported_message_type' }
  if (isGroup && !isMentioned) return { ignored: 'group_not_mentioned' }
  if (!words) return { ignored: 'empty_text' }
  if (!conversationId) return { ignored: 'missing_conversation_id' }
  return {
    channelType: 'dingtalk',
    messageId: msgId,
    agentId: wkpCode,
    conversationId,
    conversationKey: `dingtalk:${wkpCode}:${conversationId}:${senderId}`,
    senderId,
    senderName: message.senderNick || message.senderName || senderId,
    text: words,
    sessionWebhook: message.sessionWebhook || undefined,
  }
}
