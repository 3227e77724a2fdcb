/*
 * Turns picked or dropped files into paths, has each inspected through the bridge, and hands the
 * resulting cards to the owner, who keeps the list. Both ways meet in `processAttachmentPaths`,
 * which sets `isReading`; `acceptsFiles` is false until it ends.
 */
import { useState } from 'react'
import { pageGlobals } from '../../../shell/bridge/bridge'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import { type AttachmentCard, collectChatSenderAttachments, tellLeftOut } from './collect-attachments'

interface AttachmentOwner {
  cards: readonly AttachmentCard[]
  disabled: boolean
  onAdd: (cards: AttachmentCard[]) => void
  /** The red line of the composer; an empty text removes it. */
  onErrorText: (text: string) => void
}

const UNSUPPORTED = '当前运行环境不支持文件上传'
const NO_PATHS = '无法读取拖入文件路径，请使用上传按钮选择文件'

/** The two ways in which files get a card: picked in the system's dialog, or dropped. One batch is read at a time. */
export function useAttachments({ cards, disabled, onAdd, onErrorText }: AttachmentOwner) {
  const [isReading, setReading] = useState(false)
  const acceptsFiles = !disabled && !isReading
  // Each failure shows twice, in the composer's red line and as a toast, whose kind the caller may
  // choose.
  const fail = (text: string, tell = appToast.error) => {
    onErrorText(text)
    tell(text)
  }

  async function processAttachmentPaths(paths: string[], options?: { explicitSelection: boolean }) {
    const api = pageGlobals().aiApi
    if (!api) return fail(UNSUPPORTED)
    // Nothing was chosen, so an earlier error text stays.
    if (paths.length === 0) return
    setReading(true)
    onErrorText('')
    try {
      const inspectUploadFile = (path: string) => api.inspectUploadFile(path, options)
      const collected = await collectChatSenderAttachments({ paths, currentAttachments: cards, inspectUploadFile })
      onAdd(collected.added)
      tellLeftOut(collected)
    } catch (failure) {
      fail(failureText(failure, '读取文件失败'))
    } finally {
      // Also runs after a failure; otherwise no further drop would be accepted.
      setReading(false)
    }
  }

  async function openAttachmentPicker() {
    const api = pageGlobals().aiApi
    if (!api) return fail(UNSUPPORTED)
    try {
      // Failed inspections are reported inside the call, so the `catch` here serves the dialog.
      await processAttachmentPaths(await api.openAttachmentDialog())
    } catch (failure) {
      fail(failureText(failure, '选择文件失败'))
    }
  }

  function addDropped(files: readonly File[]) {
    // A file with an empty path adds nothing: '/a', '' and '/b' give two paths.
    const paths = files.flatMap(file => pageGlobals().api?.getFilePath(file).trim() || [])
    if (paths.length === 0) fail(NO_PATHS, appToast.warning)
    else void processAttachmentPaths(paths, { explicitSelection: true })
  }

  return { isReading, acceptsFiles, openAttachmentPicker, addDropped }
}
