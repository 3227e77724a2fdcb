/*
 * Connects the page's attachment calls to one AttachmentUploads, whose waiting files all pages
 * share. The dialog call records a grant for each picked path; inspecting then turns a path into
 * an upload id, and storing takes that id with a session.
 */
import { endingsOf } from '../../../common/file-kinds'
import type { FileFilter } from '../../../common/ipc/channels/ai'
import { files } from '../../../common/ipc/channels/files'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { ATTACHMENT_ENDINGS } from '../../config/files/attachment-types'
import { handleFamily } from '../../desktop/handle-family'
import { traceOperation } from '../../logging/operation-trace'
import { type AttachmentServices, AttachmentUploads } from './attachment-uploads'
import { addDialogSelectionGrant } from './selection-grants'

const PICTURES = endingsOf(({ family }) => family === 'image', 'ico icns heic heif avif apng psd')
const { video: VIDEOS, office: OFFICE } = ATTACHMENT_ENDINGS
const TEXTS = [
  ...endingsOf(({ reading }) => reading === 'text', 'text tsv env rtf htm'),
  ...['js', 'jsx', 'ts', 'tsx', 'py'],
]

/**
 * The first entry joins the lists of all the others, so an ending added to one of those lists
 * appears there too.
 */
const CHAT_ATTACHMENT_DIALOG_FILTERS: FileFilter[] = [
  { name: '可上传文件', extensions: [...PICTURES, ...VIDEOS, 'pdf', ...OFFICE, ...TEXTS] },
  { name: '图片', extensions: PICTURES },
  { name: '视频', extensions: VIDEOS },
  { name: 'PDF', extensions: ['pdf'] },
  { name: 'Office', extensions: OFFICE },
  { name: '文本和代码', extensions: TEXTS },
]

export function registerFileIpc(services: AttachmentServices): void {
  const uploads = new AttachmentUploads(services)
  handleFamily(files, {
    async openAttachmentDialog({ page }) {
      const { dialogs, windows } = desktopShell()
      const filters = CHAT_ATTACHMENT_DIALOG_FILTERS
      // A dialog without a result counts as an empty choice, so the page gets an empty list rather
      // than null.
      const paths = (await dialogs.open(windows.of(page), { pick: 'files', several: true, filters })) ?? []
      traceOperation('file', paths.length > 0 ? 'dialog.select' : 'dialog.cancel', { paths })
      // Awaited before the paths are returned, so the page can inspect them at once.
      for (const path of paths) await addDialogSelectionGrant(path)
      return [...paths]
    },
    inspectUploadFile: (_context, path, options) =>
      uploads.inspectSelectedUploadFile(path, options?.explicitSelection === true),
    storeAttachment: (_context, sessionId, uploadId) => uploads.storeAttachment(sessionId, uploadId),
  })
}
