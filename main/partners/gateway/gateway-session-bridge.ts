import { errorText } from '../../../common/error-text'
import { parseError } from '../../../common/sessions/parse-error'
import type { SessionEvent } from '../../../common/sessions/session-events'
import { strangersText } from '../../../common/strangers-text'
import { openText } from '../../config/credentials/sealed-text'
import { KeyedQueue } from '../../content/keyed-queue'
import { log } from '../../logging/product-log'
import type { SessionManager } from '../../sessions/session-manager'
import { ProductTaskUseCase } from '../../workflows/product-task-use-case'
import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import type { PromptSessions } from './chat-prompts'
import type { GatewayInboundMessage } from './dingtalk-message'
import type { GatewaySessionStore } from './gateway-session-store'
import { failureReply, PendingReply } from './pending-reply'
import { sendMarkdownByWebhook } from './webhook-reply'

export type GatewaySessions = PromptSessions &
  Pick<SessionManager, 'createSession' | 'getSessionPath' | 'sendMessage' | 'cancelProcessing'>

/** DingTalk's own limit is shorter. */
const REPLY_ADDRESS_LIFE_MS = 24 * 3_600_000

const CUT_OFF = failureReply(
  'Korvane 在处理你的上一条消息时退出了。可能已经做了一部分：可以先问我做到了哪一步，再决定要不要重发。',
)

/** Takes chat messages into partners' sessions, and what comes of them back to the chats. */
export class GatewaySessionBridge {
  private readonly byConversation = new KeyedQueue()
  /** By session. */
  private readonly pendingReplies = new Map<string, PendingReply>()
  private clearCount = 0

  constructor(
    private readonly sessions: GatewaySessions,
    private readonly partners: Pick<WorkspaceSessionService, 'ensureSessionWorkspace' | 'getRuntimePolicy'>,
    private readonly mappings: GatewaySessionStore,
  ) {}

  /** Tells the chats of these partners whose answer the end of the program has cut off. */
  async tellCutOff(wkpCodes: string[]): Promise<void> {
    const cutOff = this.mappings
      .listOwed()
      .filter(({ agentId, sessionId }) => wkpCodes.includes(agentId) && !this.pendingReplies.has(sessionId))
    await Promise.all(
      cutOff.map(async ({ sessionId, owedTo = '', lastActiveAt }) => {
        const isTold = await sendMarkdownByWebhook(openReplyAddress(owedTo), CUT_OFF)
        // Without a network the next start tells it, as long as the address lives.
        if (isTold || Date.now() - lastActiveAt > REPLY_ADDRESS_LIFE_MS) this.settle(sessionId)
      }),
    )
  }

  /** A message that begins a turn resolves at the turn's end. The chat learns of a failure before the caller does. */
  async submitMessage(message: GatewayInboundMessage): Promise<void> {
    const { agentId: wkpCode, messageId, conversationId, conversationKey, senderId } = message
    const { clearCount } = this
    // Only this much is done in turn: the answer to a permission has to get past the message that waits for it.
    const sessionId = await this.byConversation
      .run(conversationKey, () => this.resolveSessionMapping(message))
      .catch(async error => {
        await sendMarkdownByWebhook(message.sessionWebhook, failureReply(parseError(error).message))
        throw error
      })
    // The user has signed out meanwhile.
    if (clearCount !== this.clearCount) return this.mappings.delete(conversationKey)
    this.noteDebt({ conversationKey, agentId: wkpCode, sessionId, lastActiveAt: 0 }, message.sessionWebhook)

    const earlier = this.pendingReplies.get(sessionId)
    if (earlier?.takeMessage(message)) return
    const reply = earlier ?? new PendingReply(this.sessions, sessionId, message)
    this.pendingReplies.set(sessionId, reply)
    log.info('[gateway] DingTalk inbound routed to AI session', {
      wkpCode,
      sessionId,
      messageId,
      conversationId,
      senderId,
    })
    try {
      await this.sessions.sendMessage(sessionId, strangersText(message.text))
    } catch (error) {
      // A turn that could not begin has said so by its events.
      if (this.pendingReplies.get(sessionId) === reply && !reply.hasFailed) {
        reply.finishWithText(failureReply(parseError(error).message))
        this.forget(sessionId)
      }
      throw error
    }
  }

  /** Runs inside the sessions' event sink, and never waits. */
  handleSessionEvent(event: SessionEvent): void {
    const { sessionId } = event
    const reply = this.pendingReplies.get(sessionId)
    if (event.type === 'session_deleted') this.forget(sessionId)
    else if (event.type !== 'complete') reply?.follow(event)
    else if (reply) {
      // A request to sign in follows its `complete` in the same tick, and has something better to say.
      queueMicrotask(() => {
        reply.finishWithText()
        // After a plan or such a request, what was queued still runs.
        if (!reply.hasQueuedMessages) this.forget(sessionId)
      })
    }
  }

  /** Stops the turns that chats wait for. They hear of it at the next start, when the robots can speak again. */
  async clear(): Promise<void> {
    const sessionIds = [...this.pendingReplies.keys()]
    this.clearCount++
    this.pendingReplies.clear()
    await Promise.allSettled(sessionIds.map(sessionId => this.sessions.cancelProcessing(sessionId)))
  }

  /** The chat has had its answer, or can't get one any more. */
  private forget(sessionId: string): void {
    const reply = this.pendingReplies.get(sessionId)
    this.pendingReplies.delete(sessionId)
    reply?.said
      .then(() => this.settle(sessionId))
      .catch(error => log.warn('[gateway] failed to store that a chat was answered:', errorText(error)))
  }

  /** Unless a newer message waits for its answer. */
  private settle(sessionId: string): void {
    if (!this.pendingReplies.has(sessionId)) this.mappings.settle(sessionId)
  }

  /** On a full disk the chat still gets its answer, only not after a kill. */
  private noteDebt(...debt: Parameters<GatewaySessionStore['owe']>): void {
    try {
      this.mappings.owe(...debt)
    } catch (error) {
      log.warn('[gateway] failed to store what a chat waits for:', errorText(error))
    }
  }

  private async resolveSessionMapping(message: GatewayInboundMessage): Promise<string> {
    const { agentId: wkpCode, conversationId, conversationKey, senderId, senderName } = message
    const known = this.mappings.get(conversationKey)
    // The session may have been deleted at the desktop.
    if (known && this.sessions.getSessionPath(known.sessionId)) return known.sessionId

    const { id: workspaceId } = await this.partners.ensureSessionWorkspace(wkpCode)
    const { id: sessionId } = await new ProductTaskUseCase().start({
      actor: 'dingtalk',
      workspaceId,
      workspaceCode: wkpCode,
      name: `钉钉 · ${senderName}`,
      runtimePolicy: this.partners.getRuntimePolicy(wkpCode),
      channelMeta: { conversationId, conversationKey, senderId, senderName },
      labels: ['source::dingtalk'],
      triggeredBy: { automationName: 'DingTalk', event: 'gateway:dingtalk', timestamp: Date.now() },
      createSession: (id, options) => this.sessions.createSession(id, options),
    })
    log.info('[gateway] DingTalk session created for digital human', {
      wkpCode,
      sessionId,
      workspaceId,
      conversationId,
      senderId,
    })
    this.mappings.set({ conversationKey, agentId: wkpCode, sessionId, lastActiveAt: Date.now() })
    return sessionId
  }
}

function openReplyAddress(sealed: string): string | undefined {
  try {
    return openText(sealed)
  } catch {
    // The data came from another machine.
    return undefined
  }
}
