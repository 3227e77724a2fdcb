/*
 * Draws text that is already loaded as a Markdown document in the preview dialog, with header
 * buttons to open the original file and to copy the text. It reads nothing itself: the text, the
 * error and the callbacks all come from the caller. An error is drawn above the text and does not
 * replace it.
 */
import { Copy, ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { Markdown } from '../../rich-content/markdown/markdown'
import { Button, ErrorNote } from '../../ui'
import { copyText } from './copy-text'
import { PreviewFrame } from './preview-frame'

export interface SessionArtifactMarkdownOverlayProps {
  open: boolean
  onClose: () => void
  content: string
  /**
   * Goes back to `onOpenFile` unchanged from the header button. Clicks on files named in the text
   * reach that same callback through `Markdown`.
   */
  filePath: string
  title: string
  badgeLabel: string
  /** Said when the text has been copied. */
  copyLabel: string
  icon: ReactNode
  onOpenFile: (path: string) => void
  onOpenUrl: (url: string) => void
  /**
   * An empty string counts as no error, since the note is drawn only for a truthy value.
   */
  error?: string
}

/** A text file as a document to read. */
export const SessionArtifactMarkdownOverlay = ({
  open,
  onClose,
  content,
  filePath,
  title,
  badgeLabel,
  copyLabel,
  icon,
  onOpenFile,
  onOpenUrl,
  error,
}: SessionArtifactMarkdownOverlayProps) => (
  <PreviewFrame
    open={open}
    onClose={onClose}
    badge={{ icon, label: badgeLabel }}
    title={title}
    actions={
      <>
        <Button variant="ghost" size="sm" icon={<ExternalLink />} onClick={() => onOpenFile(filePath)}>
          打开原文件
        </Button>
        <Button variant="ghost" size="sm" icon={<Copy />} onClick={() => copyText(content, copyLabel)}>
          复制
        </Button>
      </>
    }
  >
    {/* As high as the panel can be, so that it doesn't grow when the text arrives. */}
    <article className="mx-auto my-6 shrink-0 min-h-[calc(100vh-170px)] w-[min(880px,100%-48px)] rounded-xl border bg-background shadow-card">
      <header className="flex items-center gap-1.5 border-b px-8 py-2.5 text-muted-foreground text-xs [&_svg]:size-3.5">
        {icon}
        {badgeLabel}
      </header>
      <div className="flex flex-col gap-4 px-8 py-6">
        {error && <ErrorNote>{error}</ErrorNote>}
        <Markdown mode="full" onFileClick={onOpenFile} onUrlClick={onOpenUrl}>
          {content}
        </Markdown>
      </div>
    </article>
  </PreviewFrame>
)
