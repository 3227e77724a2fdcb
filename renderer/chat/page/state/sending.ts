import type { UploadDescriptor } from '../../../../common/sessions/session-types'
import { isTerminalTaskStatus } from '../../../conversation/model/task-status'
import type { ConversationTimelineView } from '../../../conversation/model/timeline-types'
import { useAITaskStore } from '../../../conversation/store/task-store'
import type { AITaskStartConfig } from '../../../shell/bridge/ai-bridge'
import { getWorkspaceSessionApi, pageGlobals } from '../../../shell/bridge/bridge'
import type { AITask } from '../../../shell/bridge/task-records'
import { appToast } from '../../../shell/feedback/toast'
import { PageStore } from '../../../shell/stores/page-store'
import type { ChatDraft } from '../../composer/draft'
import type { ChatSendOptions } from '../../composer/submit-content'
import { buildPlanApprovalMessage } from '../model/plan-approval'
import type { PartnerStore } from './partner'

/** A message that the user has sent and the task store doesn't show yet. */
export interface OutgoingMessage {
  text: string
  timestamp: string
  /** The conversation in which it stands until then; nothing for a new one. */
  taskId: string | undefined
}

interface SendingState {
  outgoing: OutgoingMessage | null
  acceptedPlanId: string | null
}

/**
 * Every message that leaves the chat page. What was begun here runs to its end, whatever page is open by then, and goes
 * into the conversation that was open at its beginning.
 */
export class Sending extends PageStore<SendingState> {
  constructor(
    private readonly wkpCode: string,
    private readonly draft: ChatDraft,
    private readonly partner: PartnerStore,
  ) {
    super({ outgoing: null, acceptedPlanId: null })
  }

  /** Sends what the user wrote, or stops the turn that runs. False when nothing was sent. */
  async handleSubmit(
    text: string,
    attachments: UploadDescriptor[] = [],
    options: ChatSendOptions = {},
  ): Promise<boolean> {
    const { currentTask } = useAITaskStore.getState()
    if (currentTask?.status === 'running') {
      await this.interrupt()
      return false
    }
    const prompt = text.trim() || (attachments.length > 0 ? '请处理我上传的文件。' : '')
    if (!prompt) {
      appToast.warning('请输入任务内容')
      return false
    }
    return this.showOutgoing(prompt, currentTask?.id, async () => {
      if (!currentTask || !isTerminalTaskStatus(currentTask.status) || (await this.hasOtherIdentity(currentTask))) {
        return this.start({ prompt, attachments, ...options })
      }
      const { sendFollowUp } = useAITaskStore.getState()
      const { thinkingLevel } = this.partner.state
      // From here on the store shows it.
      this.forgetOutgoing()
      return sendFollowUp(currentTask.id, prompt, thinkingLevel, this.model, attachments, options)
    })
  }

  /** Begins a conversation with a message that the page has written. The composer keeps its text. */
  sendPrompt(prompt: string, sessionName?: string): Promise<boolean> {
    return this.showOutgoing(prompt, undefined, () => this.start({ prompt, sessionName }))
  }

  /** Opens a conversation whose first message the main process will write. */
  startEmpty(sessionName: string): Promise<AITask | null> {
    return this.start({ prompt: sessionName, sessionName, suppressInitialMessage: true })
  }

  /** Stops the open conversation. What nobody has read yet goes back to where it was written. */
  async interrupt() {
    const unread = await useAITaskStore.getState().interruptCurrentTask()
    if (unread.length > 0) this.draft.putInFront(unread.join('\n'))
  }

  async handleAcceptPlan({ id, planPath }: Pick<ConversationTimelineView, 'id' | 'planPath'>) {
    const { currentTask, sendFollowUp } = useAITaskStore.getState()
    if (!currentTask?.sessionId) throw new Error('当前会话不可用')
    if (id === this.state.acceptedPlanId) return
    this.setAcceptedPlan(id)
    const { thinkingLevel } = this.partner.state
    const message = buildPlanApprovalMessage(planPath)
    const sent = await sendFollowUp(currentTask.id, message, thinkingLevel, this.model, [], { internal: true })
    if (sent) return
    if (this.state.acceptedPlanId === id) this.setAcceptedPlan(null)
    throw new Error('接受计划失败')
  }

  /** Goes on with a tracked task in a conversation of its own. */
  async handleContinueTrackedTask({ id, title }: { id: string; title: string }) {
    const { currentTask, sendFollowUp } = useAITaskStore.getState()
    if (currentTask?.status === 'running') return appToast.warning('当前对话正在运行，请先停止后再继续任务')
    const prompt = `继续任务「${title}」`
    const task = await this.start({ prompt, sessionName: `继续任务：${title}`, suppressInitialMessage: true })
    if (!task) throw new Error('创建任务会话失败')
    const tracking = pageGlobals().workspaceTaskTrackingApi
    if (!tracking) throw new Error('当前任务追踪服务未就绪')
    // The task's attempt has to know the conversation before its first turn.
    await tracking.continue(this.wkpCode, {
      taskId: id,
      sessionId: task.sessionId,
      idempotencyKey: crypto.randomUUID(),
    })
    await sendFollowUp(task.id, prompt, this.partner.state.thinkingLevel)
  }

  forgetOutgoing() {
    this.set(next => {
      next.outgoing = null
    })
  }

  /** Another conversation has its own plans. */
  forgetAcceptedPlan() {
    this.setAcceptedPlan(null)
  }

  private start(config: Partial<AITaskStartConfig> & Pick<AITaskStartConfig, 'prompt'>): Promise<AITask | null> {
    const { wkpCode, model } = this
    const { thinkingLevel } = this.partner.state
    return useAITaskStore.getState().startTask({
      wkpCode,
      agentId: wkpCode,
      thinkingLevel,
      model,
      browserSessionEnabled: false,
      permissionMode: 'allow-all',
      ...config,
    })
  }

  /** The chosen model, if it is still offered; otherwise the conversation has its own. */
  private get model(): string | undefined {
    const { availableModels, selectedModel } = this.partner.state
    return availableModels.includes(selectedModel) ? selectedModel : undefined
  }

  /** Lets the message stand there before anything is asked of the main process. */
  private async showOutgoing(text: string, taskId: string | undefined, send: () => Promise<AITask | null>) {
    const outgoing: OutgoingMessage = { text, taskId, timestamp: new Date().toISOString() }
    this.set(next => {
      next.outgoing = outgoing
    })
    try {
      return (await send()) !== null
    } finally {
      if (this.state.outgoing === outgoing) this.forgetOutgoing()
    }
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

export function shouldStartNewTaskForIdentityChange(
  task: Pick<AITask, 'systemPromptPreset'>,
  policy: { systemPromptPreset?: string },
): boolean {
  const [before, now] = [task.systemPromptPreset?.trim(), policy.systemPromptPreset?.trim()]
  return Boolean(before && now && before !== now)
}
