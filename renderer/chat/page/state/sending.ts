import type { UploadDescriptor } from '../../../../common/sessions/session-types'
import { isTerminalTaskStatus } from '../../../conversation/model/task-status'
import type { ConversationTimelineView } from '../../../conversation/model/timeline-types'
import type { OutgoingMessage } from '../../../conversation/store/outbox'
import { findTask } from '../../../conversation/store/task-places'
import { useAITaskStore } from '../../../conversation/store/task-store'
import type { AITaskStartConfig } from '../../../shell/bridge/ai-bridge'
import { getAiApi, getWorkspaceSessionApi, pageGlobals } from '../../../shell/bridge/bridge'
import type { AITask } from '../../../shell/bridge/task-records'
import { appToast } from '../../../shell/feedback/toast'
import { PageStore } from '../../../shell/stores/page-store'
import { type AttachmentCard, renewUploads } from '../../composer/attachments/collect-attachments'
import type { ChatDraft } from '../../composer/draft'
import type { ChatSendOptions } from '../../composer/submit-content'
import { isWrittenByPage } from '../model/agent-prompts'
import { buildPlanApprovalMessage } from '../model/plan-approval'
import type { PartnerStore } from './partner'

/**
 * Every message that leaves the chat page. What was begun here runs to its end, whatever page is open by then, and goes
 * into the conversation that was open at its beginning.
 */
export class Sending extends PageStore<{ acceptedPlanId: string | null }> {
  constructor(
    private readonly wkpCode: string,
    private readonly draft: ChatDraft,
    private readonly partner: PartnerStore,
  ) {
    super({ acceptedPlanId: null })
  }

  /**
   * Sends what stands in the composer, or stops the turn that runs. Whatever keeps the message from leaving, text and files
   * come back.
   */
  async handleSubmit(text: string, attachments: UploadDescriptor[] = [], options: ChatSendOptions = {}) {
    const { currentTask, openingId, prepareMessage } = useAITaskStore.getState()
    if (currentTask?.status === 'running') return this.interrupt()
    const prompt = text.trim() || (attachments.length > 0 ? '请处理我上传的文件。' : '')
    if (!prompt) {
      appToast.warning('请输入任务内容')
      return
    }
    const { draft } = this
    const written = draft.take()
    const message = prepareMessage({
      content: prompt,
      taskId: openingId ?? currentTask?.id,
      files: written.cards.map(toShownFile),
      onConversation: made => draft.noteConversation(written, made),
      onReturn: reason => (reason === 'unsent' ? draft.takeBack(written) : draft.offerAgain(written)),
    })
    try {
      await this.deliver(message, written.cards, options)
    } catch (error) {
      if (!message.recall.signal.aborted) throw error
    } finally {
      useAITaskStore.getState().giveBack(message)
      draft.noteGone(written)
    }
  }

  private async deliver(
    message: OutgoingMessage,
    cards: readonly AttachmentCard[],
    options: ChatSendOptions,
  ): Promise<void> {
    const { content: prompt } = message.shown
    const { taskId } = message
    const { thinkingLevel } = this.partner.state
    const { model } = this
    const task = taskId ? await whenOpen(taskId) : undefined
    // Somebody else's turn runs there, or it is gone.
    if (taskId && (!task || task.status === 'running')) return
    const attachments = await renewUploads(cards, path =>
      getAiApi().inspectUploadFile(path, { explicitSelection: true }),
    )
    const isOther = !task || !isTerminalTaskStatus(task.status) || (await this.hasOtherIdentity(task))
    if (message.recall.signal.aborted) return
    if (isOther) await this.start({ prompt, attachments, ...options }, message)
    else {
      const { sendFollowUp } = useAITaskStore.getState()
      await sendFollowUp(task.id, prompt, thinkingLevel, model, attachments, options, message)
    }
  }

  /** Begins a conversation with a message that the page has written. The composer keeps its text. */
  sendPrompt(prompt: string, sessionName?: string): Promise<AITask | null> {
    return this.start({ prompt, sessionName }, useAITaskStore.getState().prepareMessage({ content: prompt }))
  }

  /** Opens a conversation whose first message the main process will write. */
  startEmpty(sessionName: string): Promise<AITask | null> {
    return this.start({ prompt: sessionName, sessionName, suppressInitialMessage: true })
  }

  async interrupt() {
    const unread = await useAITaskStore.getState().interruptCurrentTask()
    // Since a reload, only their conversation has known them.
    const written = unread.filter(({ content }) => !isWrittenByPage(content))
    if (written.length > 0) this.draft.putInFront(written.map(({ content }) => content).join('\n'))
    if (written.some(({ attachments }) => attachments?.length)) appToast.warning('消息已放回输入框，请重新添加文件。')
  }

  async handleAcceptPlan({ id, planPath }: Pick<ConversationTimelineView, 'id' | 'planPath'>) {
    const { currentTask, sendFollowUp, prepareMessage } = useAITaskStore.getState()
    if (!currentTask?.sessionId) throw new Error('当前会话不可用')
    if (id === this.state.acceptedPlanId) return
    this.setAcceptedPlan(id)
    const content = buildPlanApprovalMessage(planPath)
    const message = prepareMessage({
      content,
      taskId: currentTask.id,
      isInternal: true,
      // Stopped or failed, it can be accepted again.
      onReturn: () => this.state.acceptedPlanId === id && this.setAcceptedPlan(null),
    })
    const { thinkingLevel } = this.partner.state
    const sent = await sendFollowUp(currentTask.id, content, thinkingLevel, this.model, [], { internal: true }, message)
    if (!sent) throw new Error(message.recall.signal.aborted ? '计划没有开始执行' : '接受计划失败')
  }

  /** Goes on with a tracked task in a conversation of its own. */
  async handleContinueTrackedTask({ id, title }: { id: string; title: string }) {
    const { currentTask, sendFollowUp } = useAITaskStore.getState()
    if (currentTask?.status === 'running') return appToast.warning('当前对话正在运行，请先停止后再继续任务')
    const tracking = pageGlobals().workspaceTaskTrackingApi
    if (!tracking) throw new Error('当前任务追踪服务未就绪')
    // No empty conversation is left of a task that can't go on.
    const tracked = await tracking.get(this.wkpCode, id)
    if (!tracked) throw new Error('找不到这个任务，它可能已被删除')
    if (tracked.status === 'completed' || tracked.status === 'archived') throw new Error('这个任务已经结束，不能继续')
    if (tracked.attempts.some(({ endedAt }) => !endedAt)) {
      throw new Error('这个任务正在另一个对话中进行，请等它结束，或先在那里停止')
    }
    const prompt = `继续任务「${title}」`
    const task = await this.start({ prompt, sessionName: `继续任务：${title}`, suppressInitialMessage: true })
    if (!task) throw new Error('创建任务会话失败')
    // The task's attempt has to know the conversation before its first turn.
    await tracking.continue(this.wkpCode, {
      taskId: id,
      sessionId: task.sessionId,
      idempotencyKey: crypto.randomUUID(),
    })
    await sendFollowUp(task.id, prompt, this.partner.state.thinkingLevel)
  }

  /** Another conversation has its own plans. */
  forgetAcceptedPlan() {
    this.setAcceptedPlan(null)
  }

  private start(
    config: Partial<AITaskStartConfig> & Pick<AITaskStartConfig, 'prompt'>,
    message?: OutgoingMessage,
  ): Promise<AITask | null> {
    const { wkpCode, model } = this
    const { thinkingLevel } = this.partner.state
    const shared = { wkpCode, agentId: wkpCode, thinkingLevel, model, browserSessionEnabled: false } as const
    return useAITaskStore.getState().startTask({ ...shared, permissionMode: 'allow-all', ...config }, message)
  }

  /** The chosen model, if it is still offered; otherwise the conversation has its own. */
  private get model(): string | undefined {
    const { availableModels, selectedModel } = this.partner.state
    return availableModels.includes(selectedModel) ? selectedModel : undefined
  }

  /** A conversation keeps the role that it began with. When the partner has another one now, a new one begins. */
  private async hasOtherIdentity(task: AITask): Promise<boolean> {
    try {
      return shouldStartNewTaskForIdentityChange(task, await getWorkspaceSessionApi().getRuntimePolicy(this.wkpCode))
    } catch (error) {
      console.error('Failed to load workspace runtime policy:', error)
      return false
    }
  }

  private setAcceptedPlan(id: string | null) {
    this.set(next => {
      next.acceptedPlanId = id
    })
  }
}

/** The conversation, when it has been read. */
function whenOpen(taskId: string): Promise<AITask | undefined> {
  return new Promise(resolve => {
    const look = () => {
      const state = useAITaskStore.getState()
      if (state.openingId === taskId) return
      stop()
      resolve(findTask(state, taskId))
    }
    const stop = useAITaskStore.subscribe(look)
    look()
  })
}

/** A file as it stands in a message that is on its way. */
const toShownFile = ({ path, descriptor }: AttachmentCard) => ({ ...descriptor, storedPath: path })

export function shouldStartNewTaskForIdentityChange(
  task: Pick<AITask, 'systemPromptPreset'>,
  policy: { systemPromptPreset?: string },
): boolean {
  const [before, now] = [task.systemPromptPreset?.trim(), policy.systemPromptPreset?.trim()]
  return Boolean(before && now && before !== now)
}
