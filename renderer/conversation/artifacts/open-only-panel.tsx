/*
 * Draws a panel in place of a preview: the icon, a fixed heading, the caller's reason and a button
 * to open the file locally. Nothing of the file is read here.
 */
import type { ReactNode } from 'react'
import { Button } from '../../ui'
import { PreviewFrame } from './preview-frame'

export interface SessionArtifactOpenOnlyOverlayProps {
  open: boolean
  onClose: () => void
  /**
   * Only handed to `onOpenFile`; the panel itself shows the title and not the path.
   */
  filePath: string
  title: string
  badgeLabel: string
  /**
   * Drawn twice, in the header's badge and large above the heading.
   */
  icon: ReactNode
  onOpenFile: (path: string) => void
  /** Why the file isn't shown here. */
  description: string
}

/** Stands for a file that another program shows better. */
export const SessionArtifactOpenOnlyOverlay = ({
  open,
  onClose,
  filePath,
  title,
  badgeLabel,
  icon,
  onOpenFile,
  description,
}: SessionArtifactOpenOnlyOverlayProps) => {
  // Shared by the buttons in the header and the body. The wrapper drops the click event, so that
  // `onOpenFile` gets the path as its argument.
  const openFile = () => onOpenFile(filePath)
  return (
    <PreviewFrame
      open={open}
      onClose={onClose}
      badge={{ icon, label: badgeLabel }}
      title={title}
      actions={
        <Button variant="primary" size="sm" onClick={openFile}>
          在本地打开
        </Button>
      }
    >
      <div className="mx-auto my-6 flex shrink-0 w-[min(880px,100%-48px)] flex-col items-center gap-2 rounded-xl border bg-background px-8 py-16 text-center shadow-card">
        <span aria-hidden className="pb-2 text-muted-foreground [&_svg]:size-12 [&_svg]:stroke-1">
          {icon}
        </span>
        <h2 className="font-semibold text-lg">此类文件不在会话内预览</h2>
        <p className="max-w-110 text-muted-foreground">{description}</p>
        <Button className="mt-4" onClick={openFile}>
          在本地打开
        </Button>
      </div>
    </PreviewFrame>
  )
}
