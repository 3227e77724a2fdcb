/*
 * Draws the waiting files as a grid of cards, each with a picture, name, type, size and a button
 * that hands the card back to the owner. It holds no state: a card goes when the owner passes a
 * list without it. Since `memo` compares both props by identity, the owner must keep the same
 * array and the same `onRemove` while nothing changes, or each key typed draws all cards again.
 */
import { X } from 'lucide-react'
import { memo } from 'react'
import { formatBytes } from '../../../../common/format-bytes'
import type { UploadDescriptor } from '../../../../common/sessions/session-types'
import { FileIcon } from '../../../conversation/artifacts/file-icon'
import { toAttachmentThumbnailUrl } from '../../../conversation/panel/attachment-strip'
import { cn, IconButton } from '../../../ui'
import type { AttachmentCard } from './collect-attachments'

const TYPE_LABELS: Record<string, string> = { image: '图片', pdf: 'PDF', office: '文档', video: '视频', text: '文本' }

/**
 * `pdf` gives “PDF”; a type missing from the table falls back to “文件”.
 */
const getAttachmentTypeLabel = ({ type }: UploadDescriptor) => TYPE_LABELS[type] ?? '文件'

interface AttachmentCardsProps {
  cards: readonly AttachmentCard[]
  onRemove: (card: AttachmentCard) => void
}

/** Three rows of four. With more, the list has its full height, and the browser needn't look into it at each key. */
const MOST_IN_SIGHT = 12

/** The files that go out with the next message. Hundreds may wait, so a key must not draw them again. */
export const AttachmentCards = memo(function AttachmentCards({ cards, onRemove }: AttachmentCardsProps) {
  // Without this, an empty list would still take up its top padding above the editor.
  if (cards.length === 0) return null
  // At Tailwind's default spacing the height is 188px: 12 of padding, three rows of 48 and two
  // gaps of 8 make 172, and the other 16 show the next gap and the edge of a fourth row.
  // `contain-strict` makes the browser ignore the cards when it sizes the list, so it needs the
  // fixed `h-47` beside it; with `max-h-47` alone the list would collapse.
  return (
    <ul
      aria-label="待上传文件"
      className={cn(
        'grid max-h-47 grid-cols-[repeat(auto-fill,minmax(168px,1fr))] gap-2 overflow-y-auto px-3 pt-3',
        cards.length > MOST_IN_SIGHT && 'h-47 contain-strict',
      )}
    >
      {cards.map(card => {
        const { descriptor } = card
        // The browser skips drawing a card that is out of sight, and the fixed `h-12` keeps its
        // place, so the scrollbar stays steady.
        return (
          <li
            key={descriptor.id}
            title={descriptor.name}
            className="flex h-12 [content-visibility:auto] items-center gap-2 rounded-lg bg-foreground-5 pr-1 pl-1.5"
          >
            <CardPicture {...descriptor} />
            <span className="min-w-0 flex-1">
              <span className="block truncate">{descriptor.name}</span>
              <span className="block truncate text-muted-foreground text-xs">
                {getAttachmentTypeLabel(descriptor)} · {formatBytes(descriptor.size)}
              </span>
            </span>
            <IconButton
              label={`移除 ${descriptor.name}`}
              tooltip="移除"
              icon={<X />}
              size="xs"
              onClick={() => onRemove(card)}
            />
          </li>
        )
      })}
    </ul>
  )
})

/**
 * Falls back to an icon chosen by name and type when there is no thumbnail. The `alt` is empty
 * because the name stands beside it.
 */
function CardPicture({ thumbnailBase64, name, mimeType, type }: UploadDescriptor) {
  const thumbnail = toAttachmentThumbnailUrl(thumbnailBase64)
  return (
    <span className="flex size-9 shrink-0 items-center justify-center overflow-hidden rounded-md bg-background">
      {thumbnail ? (
        <img src={thumbnail} alt="" draggable={false} className="size-full object-cover" />
      ) : (
        <FileIcon fileName={name} mimeType={mimeType} attachmentType={type} />
      )}
    </span>
  )
}
