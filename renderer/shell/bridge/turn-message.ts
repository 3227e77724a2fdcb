import { errorText } from '../../../common/error-text'
import type { SendMessageOptions, StoredAttachment, UploadDescriptor } from '../../../common/sessions/session-types'
import { mapFewAtOnce } from '../few-at-once'
import { getAiApi, getDigitalHumanRuntimeApi } from './bridge'
import type { Departure } from './departure'
import { makeMessage } from './map-session'
import type { AITaskMessage } from './task-records'

/** What the user chose for a single turn. */
export interface TurnOptions {
  localKnowledgeFirst?: boolean
  selectedOfficialToolSlugs?: string[]
  /** A message of the program itself, which the user doesn't see. */
  internal?: boolean
}

/** Only what is switched on; nothing when nothing is. */
export function buildTurnMessageOptions(options: TurnOptions = {}): SendMessageOptions | undefined {
  const { localKnowledgeFirst, selectedOfficialToolSlugs, internal } = options
  const chosen: SendMessageOptions = {
    ...(localKnowledgeFirst && { localKnowledgeFirst }),
    ...(selectedOfficialToolSlugs?.length && { selectedOfficialToolSlugs }),
    ...(internal && { internal }),
  }
  return Object.keys(chosen).length > 0 ? chosen : undefined
}

export const newOptimisticMessageId = () => `optimistic-user-${Date.now()}`

/** The user's message as it stands there until the session manager repeats it under the same id. */
export const makeOptimisticMessage = (id: string, prompt: string, attachments?: StoredAttachment[]): AITaskMessage =>
  makeMessage(id, 'user', prompt, { attachments })

/** Each waits for the disk most of the time. */
const COPIES_AT_ONCE = 16

/** In their order. One that fails fails the step, and then no message is sent. */
export async function storeAttachmentsForSession(
  sessionId: string,
  attachments: readonly UploadDescriptor[] = [],
  departure?: Departure,
): Promise<StoredAttachment[] | undefined> {
  if (attachments.length === 0) return undefined
  const api = getAiApi()
  if (!('storeAttachment' in api)) throw new Error('当前运行环境不支持附件上传')
  // Before any is stored: the others would else be stored a second time at the next try.
  const emptyNames = attachments.filter(({ size }) => size === 0).map(({ name }) => `“${name}”`)
  if (emptyNames.length > 0) throw new Error(`${emptyNames.join('、')}是空文件，请移除后再发送`)
  const store = async (attachment: UploadDescriptor) => {
    departure?.signal.throwIfAborted()
    const stored = await api.storeAttachment(sessionId, attachment).catch(cause => {
      throw new Error(`无法上传“${attachment.name}”：${errorText(cause)}`, { cause })
    })
    departure?.onFileCopied()
    return stored
  }
  return mapFewAtOnce(attachments, store, COPIES_AT_ONCE)
}

/** Ties the conversation to the partner's role. The message goes out also when that fails. */
export async function connectRuntime(
  message: { sessionId: string; workspaceId: string; workspaceRoot: string; userMessage: string },
  occasion: 'new session' | 'follow-up',
) {
  try {
    await getDigitalHumanRuntimeApi().startIfMatched(message)
  } catch (error) {
    const { sessionId, workspaceId } = message
    console.warn(`[digital-human:runtime] failed to connect runtime for ${occasion}`, { sessionId, workspaceId, error })
  }
}
