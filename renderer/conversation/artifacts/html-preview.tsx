/*
 * Shows the HTML text it is given in a sandboxed frame that fills the window. The header holds a
 * button for pictures from the network and one to copy the source.
 */
import { Copy, Globe } from 'lucide-react'
import { LoadPicturesButton, useNetworkPictures } from '../../rich-content/overlays/network-pictures'
import { Button, ErrorNote, SandboxedFrame, Spinner } from '../../ui'
import { copyText } from './copy-text'
import { PreviewFrame } from './preview-frame'

export interface SessionArtifactHtmlOverlayProps {
  open: boolean
  onClose: () => void
  content: string
  title: string
  /**
   * Comes before `error` and the page, so a stale text or error stays hidden during a read. It
   * also disables copying, as empty content does.
   */
  loading: boolean
  error?: string
}

/** A delivered page, as a browser shows it but without its scripts. */
export function SessionArtifactHtmlOverlay({
  open,
  onClose,
  content,
  title,
  loading,
  error,
}: SessionArtifactHtmlOverlayProps) {
  // One result serves the button in the header and the frame below, which takes its `pictureHosts`
  // from it. The hook stands above the branches, so it runs while loading too.
  const pictures = useNetworkPictures(content)
  return (
    <PreviewFrame
      open={open}
      onClose={onClose}
      fullWindow
      badge={{ icon: <Globe />, label: 'HTML' }}
      title={title}
      actions={
        <>
          <LoadPicturesButton pictures={pictures} />
          <Button
            variant="ghost"
            size="sm"
            icon={<Copy />}
            disabled={loading || !content}
            onClick={() => copyText(content, '已复制 HTML')}
          >
            复制
          </Button>
        </>
      }
    >
      {loading ? (
        <p className="m-auto flex items-center gap-2 text-muted-foreground">
          <Spinner decorative className="size-4" />
          正在读取 HTML…
        </p>
      ) : error ? (
        <ErrorNote className="m-auto max-w-120 pr-4">{error}</ErrorNote>
      ) : (
        <SandboxedFrame html={content} title={title} pictureHosts={pictures.hosts} className="flex-1" />
      )}
    </PreviewFrame>
  )
}
