import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import { cutText } from '../../../common/cut-text'
import type { LocalProductTaskInput } from '../../../common/partners/product-task'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import { formatMentionsForDisplay } from '../mention-names'
import { normalizeWorkspaceSessionCode } from '../paths'
import { getAiApi, getWorkspaceSessionApi } from './bridge'
import { mapDrellisSession } from './map-session'
import type { AITask } from './task-records'
import { sendAfterRender } from './task-updates'
import {
  buildTurnMessageOptions,
  connectRuntime,
  makeOptimisticMessage,
  newOptimisticMessageId,
  storeAttachmentsForSession,
  type TurnOptions,
} from './turn-message'

const MAX_TITLE_LENGTH = 60

export interface AITaskStartConfig extends TurnOptions, Partial<LocalProductTaskInput> {
  prompt: string
  /** Counts where `wkpCode` is blank. */
  agentId?: string
  thinkingLevel?: ThinkingLevel
  attachments?: UploadDescriptor[]
  browserSessionEnabled?: boolean
  /** Makes the conversation without sending the prompt. */
  suppressInitialMessage?: boolean
}

export function requireWorkspaceSessionCode(
  value: string | null | undefined,
  message = '请先选择数字伙伴后再发起任务',
): string {
  const code = normalizeWorkspaceSessionCode(value)
  if (!code) throw new Error(message)
  return code
}

/** Skills and agents at its start stay whole tokens: only the page that shows the title knows their names. */
function toTitle(prompt: string): string {
  const tokens = /^(?:\[(?:skill|agent):[^\]]*\]\s*)*/.exec(prompt)?.[0] ?? ''
  return tokens + cutText(formatMentionsForDisplay(prompt.slice(tokens.length)), MAX_TITLE_LENGTH)
}

/** Makes a conversation and sends its first message. Returns as soon as that can be shown. */
export async function startTask(config: AITaskStartConfig): Promise<AITask> {
  const { prompt, thinkingLevel, suppressInitialMessage } = config
  const wkpCode = requireWorkspaceSessionCode(config.wkpCode?.trim() || config.agentId)
  const api = getAiApi()
  const workspace = await getWorkspaceSessionApi().ensureSessionWorkspace(wkpCode)
  const { sessionName, model, permissionMode, systemPromptAppendOverride } = config
  const session = await api.createLocalProductTaskSession({
    wkpCode,
    sessionName,
    model,
    permissionMode,
    systemPromptAppendOverride,
  })
  if (thinkingLevel) await api.setThinkingLevel(session.id, thinkingLevel)
  const title = sessionName?.trim() || toTitle(prompt.trim()) || '新对话'
  await api.renameSession(session.id, title).catch(() => {
    // It gets a title from its first answer.
  })
  await api.setActiveSession(session.id, workspace.id)

  const optimisticMessageId = newOptimisticMessageId()
  const [attachments] = await Promise.all([
    storeAttachmentsForSession(session.id, config.attachments).catch(async error => {
      // Each try would leave an empty conversation in the list.
      await api.deleteSession(session.id).catch(() => {})
      throw error
    }),
    connectRuntime(
      { sessionId: session.id, workspaceId: workspace.id, workspaceRoot: workspace.rootPath, userMessage: prompt },
      'new session',
    ),
  ])
  if (!suppressInitialMessage) {
    const options = { ...buildTurnMessageOptions(config), optimisticMessageId }
    sendAfterRender(session.id, () => api.sendMessage(session.id, prompt, attachments, options))
  }
  const task = mapDrellisSession(session, wkpCode)
  return {
    ...task,
    prompt,
    summary: title,
    status: suppressInitialMessage ? 'completed' : 'running',
    messages: suppressInitialMessage ? [] : [makeOptimisticMessage(optimisticMessageId, prompt, attachments)],
    browserSessionEnabled: Boolean(config.browserSessionEnabled),
    thinkingLevel: thinkingLevel ?? task.thinkingLevel,
    model: model ?? task.model,
  }
}
