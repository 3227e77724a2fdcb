/*
 * Shows a picture or a PDF file in an overlay that is open for as long as it is mounted, so the
 * parent closes it by no longer rendering it.
 */
import { PreviewOverlay } from '../../rich-content/overlays/preview-overlay'
import { Spinner } from '../../ui'
import { readArtifactDataUrl } from './artifact-files'
import { type ArtifactView, getArtifactDisplayTitle } from './artifact-view'
import { PdfFrame } from './pdf-frame'
import { useArtifactRead } from './use-artifact-read'

interface MediaPreviewProps {
  artifact: ArtifactView
  onClose: () => void
}

export function ImagePreview({ artifact, onClose }: MediaPreviewProps) {
  const { loading, value, error } = useArtifactRead(artifact, readArtifactDataUrl)
  const title = getArtifactDisplayTitle(artifact)
  // Without an error this is the text "undefined", which the check on `error` below keeps off the
  // screen.
  const message = error instanceof Error ? error.message : String(error)
  return (
    <PreviewOverlay
      isOpen
      onClose={onClose}
      filePath={title}
      error={error === undefined ? undefined : { label: 'Load Failed', message }}
    >
      {loading && <Spinner className="m-auto" />}
      {value && <img src={value} alt={title} className="m-auto max-h-[calc(100vh-120px)] max-w-[calc(100%-48px)]" />}
    </PreviewOverlay>
  )
}

/**
 * `PdfFrame` reads the file and draws its own waiting and error states, so the overlay is given no
 * error.
 */
export const PdfPreview = ({ artifact, onClose }: MediaPreviewProps) => (
  <PreviewOverlay isOpen onClose={onClose} filePath={getArtifactDisplayTitle(artifact)}>
    <PdfFrame artifact={artifact} className="h-[calc(100vh-120px)]" />
  </PreviewOverlay>
)
