/*
 * Creates a conversation for a partner, prepares it and sends its first message. The code is
 * checked and the workspace ensured before anything is created, so a failure there leaves no
 * conversation behind. From then on the level, the title, the active session, the attachments and
 * the runtime are set up before the message goes, and a failure among them that isn't caught on
 * the spot deletes the conversation again. The send itself runs in the background, so the caller
 * gets a record that already shows the message.
 */
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import { cutText } from '../../../common/cut-text'
import type { LocalProductTaskInput } from '../../../common/partners/product-task'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import { formatMentionsForDisplay } from '../mention-names'
import { normalizeWorkspaceSessionCode } from '../paths'
import { getAiApi, getWorkspaceSessionApi } from './bridge'
import type { Departure } from './departure'
import { mapDrellisSession } from './map-session'
import type { AITask } from './task-records'
import { sendInBackground } from './task-updates'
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
  /** For a page that shows the message before it calls. */
  departure?: Departure
}

/**
 * Returns the normalized code and throws the message for the user when nothing is left of it, so
 * callers needn't check for an empty one.
 */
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
  // The group may match zero times, so a plain prompt gives an empty string. For "[skill:a]
  // [agent:b] Write it" the tokens are "[skill:a] [agent:b] ", and just "Write it" is formatted
  // and cut. The limit thus counts the text behind the tokens, not the whole title.
  const tokens = /^(?:\[(?:skill|agent):[^\]]*\]\s*)*/.exec(prompt)?.[0] ?? ''
  return tokens + cutText(formatMentionsForDisplay(prompt.slice(tokens.length)), MAX_TITLE_LENGTH)
}

/** Makes a conversation and sends its first message. A conversation whose message doesn't leave goes again. */
export async function startTask(config: AITaskStartConfig): Promise<AITask> {
  const { departure } = config
  // A wkpCode of spaces trims to an empty string and gives way to agentId.
  const wkpCode = requireWorkspaceSessionCode(config.wkpCode?.trim() || config.agentId)
  const api = getAiApi()
  const workspace = await getWorkspaceSessionApi().ensureSessionWorkspace(wkpCode)
  // Leaving here costs nothing, since no conversation exists yet.
  departure?.signal.throwIfAborted()
  const { sessionName, model, permissionMode, systemPromptAppendOverride } = config
  const session = await api.createLocalProductTaskSession({
    wkpCode,
    sessionName,
    model,
    permissionMode,
    systemPromptAppendOverride,
  })
  // The page learns the id before the slow steps below, and also before it is sure that the
  // conversation stays.
  departure?.onConversation(session.id)
  try {
    // The await matters: a bare return would hand the rejected promise to the caller past this
    // catch, and the conversation would remain.
    return await sendFirstMessage(mapDrellisSession(session, wkpCode), workspace, config)
  } catch (error) {
    // A failed deletion is swallowed, so that the caller sees the error that caused it.
    await api.deleteSession(session.id).catch(() => {})
    throw error
  }
}

async function sendFirstMessage(
  task: AITask,
  workspace: { id: string; rootPath: string },
  config: AITaskStartConfig,
): Promise<AITask> {
  const { prompt, thinkingLevel, suppressInitialMessage, departure } = config
  const { sessionId } = task
  const api = getAiApi()
  if (thinkingLevel) await api.setThinkingLevel(sessionId, thinkingLevel)
  // A blank session name falls back to the title made from the prompt, and a blank prompt to
  // "新对话".
  const title = config.sessionName?.trim() || toTitle(prompt.trim()) || '新对话'
  await api.renameSession(sessionId, title).catch(() => {
    // It gets a title from its first answer.
  })
  await api.setActiveSession(sessionId, workspace.id)
  const [attachments] = await Promise.all([
    storeAttachmentsForSession(sessionId, config.attachments, departure),
    connectRuntime(
      { sessionId, workspaceId: workspace.id, workspaceRoot: workspace.rootPath, userMessage: prompt },
      'new session',
    ),
  ])
  // Throws into the catch of startTask, which deletes the conversation. Past this point the
  // message is on its way.
  departure?.signal.throwIfAborted()
  const optimisticMessageId = departure?.messageId ?? newOptimisticMessageId()
  if (!suppressInitialMessage) {
    const options = { ...buildTurnMessageOptions(config), optimisticMessageId }
    // Not awaited, so a failure of the send doesn't reach the catch in startTask.
    void sendInBackground(sessionId, departure?.messageId, () =>
      api.sendMessage(sessionId, prompt, attachments, options),
    )
  }
  // The fresh session knows neither the prompt nor the title, so both are laid over the mapped
  // task. Without a first message the list is empty and nothing runs, hence "completed".
  return {
    ...task,
    prompt,
    summary: title,
    status: suppressInitialMessage ? 'completed' : 'running',
    messages: suppressInitialMessage ? [] : [makeOptimisticMessage(optimisticMessageId, prompt, attachments)],
    browserSessionEnabled: Boolean(config.browserSessionEnabled),
    thinkingLevel: thinkingLevel ?? task.thinkingLevel,
    model: config.model ?? task.model,
  }
}
