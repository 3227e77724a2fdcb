/*
 * Shows the attachments of a message as a wrapping row of buttons, each inside a context menu
 * whose two actions come from the page. A click opens the stored file, while the menu gets the
 * same attachment converted to an artifact view. Each button carries the stored thumbnail, or a
 * file icon when there is none.
 */
import type { StoredAttachment } from '../../../common/sessions/session-types'
import { ArtifactContextMenu } from '../artifacts/artifact-menu'
import { FileIcon } from '../artifacts/file-icon'
import type { ArtifactActions } from './artifact-actions'
import { attachmentToArtifactView } from './message-artifacts'
import { openFileOrTell } from './platform-actions'

export const openMessageAttachment = ({ storedPath }: StoredAttachment) => openFileOrTell(storedPath, '打开附件失败')

interface MessageAttachmentStripProps extends ArtifactActions {
  attachments: readonly StoredAttachment[]
}

/** The files that came with a message. */
export function MessageAttachmentStrip({
  attachments,
  onArtifactAddToDialog,
  onArtifactAddToKnowledgeBase,
}: MessageAttachmentStripProps) {
  // Otherwise an empty list with its label would still stand in the page.
  if (attachments.length === 0) return null
  return (
    <ul aria-label="消息附件" className="flex max-w-full flex-wrap justify-end gap-2">
      {attachments.map(attachment => (
        <li key={attachment.id} className="min-w-0">
          <ArtifactContextMenu
            artifact={attachmentToArtifactView(attachment)}
            onAddToDialog={onArtifactAddToDialog}
            onAddToKnowledgeBase={onArtifactAddToKnowledgeBase}
          >
            <button
              type="button"
              title={attachment.name}
              onClick={() => openMessageAttachment(attachment)}
              className="flex h-9 max-w-60 items-center gap-2 rounded-lg border bg-background py-1 pr-3 pl-1.5 text-sm transition-colors hover:bg-hover active:bg-pressed"
            >
              <AttachmentPicture attachment={attachment} />
              <span className="truncate">{attachment.name}</span>
            </button>
          </ArtifactContextMenu>
        </li>
      ))}
    </ul>
  )
}

function AttachmentPicture({ attachment }: { attachment: StoredAttachment }) {
  const { thumbnailBase64, name, mimeType, type } = attachment
  const thumbnail = toAttachmentThumbnailUrl(thumbnailBase64)
  if (!thumbnail) return <FileIcon fileName={name} mimeType={mimeType} attachmentType={type} className="shrink-0" />
  // The empty alt marks the picture as decoration, because the button already holds the file's
  // name as text.
  return <img src={thumbnail} alt="" draggable={false} className="size-7 shrink-0 rounded-md object-cover" />
}

/**
 * Missing or blank text gives undefined, which makes the picture fall back to the icon.
 */
export function toAttachmentThumbnailUrl(thumbnail = ''): string | undefined {
  const text = thumbnail.trim()
  if (!text) return undefined
  // A complete data URL passes unchanged; bare base64 is declared a PNG, so "iVBORw0" becomes
  // "data:image/png;base64,iVBORw0".
  return text.startsWith('data:') ? text : `data:image/png;base64,${text}`
}
