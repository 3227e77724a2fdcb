import { OFFICIAL_IMAGE_GENERATION_SLUG } from '../../../common/official-tools'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import type { TurnOptions } from '../../shell/bridge/turn-message'

/** What the user chose for the one message. */
export type ChatSendOptions = Pick<TurnOptions, 'localKnowledgeFirst' | 'selectedOfficialToolSlugs'>

export interface ChatSenderSubmitPayload {
  effectiveText: string
  attachments?: UploadDescriptor[]
  options?: ChatSendOptions
}

export type SubmitHandler = (text: string, attachments?: UploadDescriptor[], options?: ChatSendOptions) => unknown

export const buildSubmitOptions = (localKnowledgeFirst: boolean): ChatSendOptions => ({
  selectedOfficialToolSlugs: [OFFICIAL_IMAGE_GENERATION_SLUG],
  ...(localKnowledgeFirst && { localKnowledgeFirst }),
})

/** Nothing when there is nothing to send. */
export function buildChatSenderSubmitPayload(
  text: string,
  attachments: UploadDescriptor[] = [],
  options?: ChatSendOptions,
): ChatSenderSubmitPayload | undefined {
  const trimmed = text.trim()
  if (!trimmed && attachments.length === 0) return undefined
  return {
    effectiveText: trimmed || '请处理我上传的文件。',
    ...(attachments.length > 0 && { attachments }),
    ...(options && { options }),
  }
}

export interface ChatSenderContent {
  text: string
  attachments?: UploadDescriptor[]
  options?: ChatSendOptions
  onSubmit: SubmitHandler
  clearAfterSubmit: () => void
}

/** False when there was nothing to send. Rejects when `onSubmit` does. */
export async function submitChatSenderContent(content: ChatSenderContent): Promise<boolean> {
  const payload = buildChatSenderSubmitPayload(content.text, content.attachments, content.options)
  if (!payload) return false
  const sending = content.onSubmit(payload.effectiveText, payload.attachments, payload.options)
  // Before the wait: what is typed during it belongs to the next message.
  content.clearAfterSubmit()
  await sending
  return true
}
