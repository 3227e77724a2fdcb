import { expect, it } from 'vitest'
import { parseDingTalkInboundMessage, RobotMessage } from './dingtalk-message'

const plain = { msgId: 'm', senderStaffId: 'ann', chatbotUserId: 'bot', text: { content: ' 你好 ' } }
const group = { conversationType: '2', conversationId: 'g', atUsers: [{ dingtalkId: ' bot ' }] }

it.each([
  [{}, { conversationKey: 'dingtalk:W1:ann:ann', senderName: 'ann', text: '你好' }],
  [
    { ...group, text: { content: '@机器人 @小李  问 @小张' } },
    { conversationKey: 'dingtalk:W1:g:ann', text: '问 @小张' },
  ],
  [{ senderStaffId: 7, conversationId: 'c' }, { senderId: 'unknown' }],
  [{ msgId: ' ' }, { ignored: 'missing_message_id' }],
  [{ senderId: 'bot' }, { ignored: 'self_message' }],
  [{ msgtype: 'picture', content: { downloadCode: 'x' } }, { ignored: 'unsupported_message_type' }],
  [{ ...group, atUsers: [{ dingtalkId: 'other' }] }, { ignored: 'group_not_mentioned' }],
  [{ ...group, text: { content: '@机器人' } }, { ignored: 'empty_text' }],
  [{ senderStaffId: null }, { ignored: 'missing_conversation_id' }],
])('reads %j', (fields, expected) => {
  expect(parseDingTalkInboundMessage(RobotMessage.parse({ ...plain, ...fields }), 'W1')).toMatchObject(expected)
})
