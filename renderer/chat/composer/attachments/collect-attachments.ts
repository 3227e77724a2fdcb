import type { UploadDescriptor } from '../../../../common/sessions/session-types'
import { appToast } from '../../../shell/feedback/toast'
import { mapFewAtOnce } from '../../../shell/few-at-once'

/** A file that waits in the composer. Its path tells it from others, since each inspection draws a new id. */
export interface AttachmentCard {
  path: string
  descriptor: UploadDescriptor
  /** It has been on its way in a message that came back, which may have used up its upload. */
  isUsed?: boolean
}

export interface CollectedAttachments {
  added: AttachmentCard[]
  failedCount: number
  duplicateCount: number
}

interface Collection {
  paths: readonly string[]
  currentAttachments?: readonly AttachmentCard[]
  /** Null for a file that can't be attached. */
  inspectUploadFile: (path: string) => Promise<UploadDescriptor | null>
}

/** Cards for the files that have none yet, in the order of their paths. Rejects when one inspection does. */
export async function collectChatSenderAttachments(collection: Collection): Promise<CollectedAttachments> {
  const { paths, currentAttachments = [], inspectUploadFile } = collection
  const listed = new Set(currentAttachments.map(({ path }) => path))
  const wanted = [...new Set(paths)].filter(path => !listed.has(path))
  const cards = await mapFewAtOnce(wanted, async path => {
    const descriptor = await inspectUploadFile(path)
    return descriptor && { path, descriptor }
  })
  const added = cards.filter(card => card !== null)
  return { added, failedCount: wanted.length - added.length, duplicateCount: paths.length - wanted.length }
}

/** Says which files got no card. */
export function tellLeftOut({ added, failedCount, duplicateCount }: CollectedAttachments) {
  if (failedCount > 0) appToast.warning(`${failedCount} 个文件未加入上传列表，请确认文件仍可访问且格式有效。`)
  else if (added.length === 0 && duplicateCount > 0) appToast.info('所选文件已在上传列表中')
}

/** What goes out with a message. Rejects, with its name, when a file can't be read any more. */
export const renewUploads = (
  cards: readonly AttachmentCard[],
  inspectUploadFile: Collection['inspectUploadFile'],
): Promise<UploadDescriptor[]> =>
  mapFewAtOnce(cards, async ({ path, descriptor, isUsed }) => {
    const upload = isUsed ? await inspectUploadFile(path) : descriptor
    if (!upload) throw new Error(`无法读取“${descriptor.name}”，请重新添加或移除后再发送`)
    return upload
  })
