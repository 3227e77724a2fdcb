import type { SessionEvent } from '../../../common/sessions/session-events'
import { log } from '../../logging/product-log'
import { ChatPrompts, type PromptSessions } from './chat-prompts'
import type { GatewayInboundMessage } from './dingtalk-message'
import { sendMarkdownByWebhook } from './webhook-reply'

const SIGN_IN_AT_DESKTOP = '此操作需要在 Korvane 桌面端完成认证或凭据输入。远程通道不会收集密钥、令牌或登录信息。'

export const failureReply = (reason: string): string => `处理失败：${reason}`

/** What a session owes a chat, from the chat's message until the session is idle again. */
export class PendingReply {
  hasFailed = false
  private readonly prompts: ChatPrompts
  private finalText = ''
  /** Whether the running turn has had its last word. */
  private completed = false
  /** Messages that wait for a turn of their own. */
  private queuedCount = 0
  /** Replies arrive in the order in which they were said. */
  private sending: Promise<unknown> = Promise.resolve()

  constructor(
    sessions: PromptSessions,
    private readonly sessionId: string,
    /** The newest one; its webhook lasts longest. */
    private message: GatewayInboundMessage,
  ) {
    this.prompts = new ChatPrompts(sessions, sessionId, text => void this.say(text))
  }

  get hasQueuedMessages(): boolean {
    return this.queuedCount > 0
  }

  /** When all that has been said has arrived, or failed to. */
  get said(): Promise<unknown> {
    return this.sending
  }

  /** True when the message was the answer to a prompt; else it is for the session. */
  takeMessage(message: GatewayInboundMessage): boolean {
    this.message = { ...message, sessionWebhook: message.sessionWebhook ?? this.message.sessionWebhook }
    return !this.completed && this.prompts.takeReply(message.text)
  }

  follow(event: SessionEvent): void {
    if (event.type === 'user_message') {
      this.noteMessage(event.status)
      return
    }
    if (this.completed) return
    switch (event.type) {
      case 'text_complete':
        if (!event.isIntermediate && event.text.trim()) this.finalText = event.text
        break
      case 'permission_request':
      case 'user_input_request':
      // The only sign that a permission was answered at the desktop.
      case 'tool_result':
        this.prompts.showNext()
        break
      case 'user_input_resolved':
        this.prompts.forgetQuestions(event.requestId)
        break
      case 'interrupted':
        this.queuedCount = 0
        this.finishWithText('已在桌面端停止。')
        break
      case 'plan_submitted':
        this.finishWithText('计划已提交，请在 Korvane 桌面端确认。')
        break
      case 'auth_request':
        this.finishWithText(SIGN_IN_AT_DESKTOP)
        break
      case 'error':
        this.hasFailed = true
        this.finishWithText(failureReply(event.error))
        break
      case 'typed_error':
        this.finishWithText(failureReply(event.error.message))
        break
    }
  }

  /** Says the turn's last word, unless it has been said. */
  finishWithText(text = this.finalText || '已完成。'): void {
    if (this.completed) return
    this.completed = true
    this.finalText = ''
    this.prompts.forgetAll()
    const { agentId: wkpCode, conversationId } = this.message
    void this.say(text).then(sent => {
      log.info('[gateway] DingTalk reply finalized', { wkpCode, sessionId: this.sessionId, conversationId, sent })
    })
  }

  private noteMessage(status: 'accepted' | 'queued' | 'processing'): void {
    if (status === 'queued') {
      this.queuedCount++
      return
    }
    if (status === 'processing') this.queuedCount = Math.max(0, this.queuedCount - 1)
    // Between the turns of messages that waited, the session reports no end.
    if (this.finalText) this.finishWithText()
    this.completed = false
  }

  private say(text: string): Promise<boolean> {
    const { sessionWebhook } = this.message
    const sent = this.sending.then(() => sendMarkdownByWebhook(sessionWebhook, text))
    this.sending = sent
    return sent
  }
}
