/*
 * Loads the chosen picture as a data address and shows it in a view that can be zoomed. The index
 * picks a path, `useFiles` reads it, and the outcome is a picture, a loading line or an error in
 * place of the view. The zoom state in `view` is shared by the zoomable area, the controls in the
 * header and the navigator, which resets it.
 */
import { Image } from 'lucide-react'
import { useRef } from 'react'
import { t } from '../../shell/i18n'
import { type FilePreviewItem, fileName } from '../blocks/files/file-fence'
import { type FileReader, failureMessage, useFiles } from '../blocks/files/use-files'
import { CopyButton } from './header/copy-button'
import { ItemNavigator } from './header/item-navigator'
import { PreviewOverlay } from './preview-overlay'
import { useOverlayItem } from './use-overlay-item'
import { useRichBlockInteractions } from './use-rich-block-interactions'
import { ViewZoomControls, ZoomableView } from './zoomable-view'

export interface ImagePreviewOverlayProps {
  isOpen: boolean
  onClose: () => void
  /** The one picture, in place of items. */
  filePath?: string
  items?: readonly FilePreviewItem[]
  initialIndex?: number
  title?: string
  /** Reads a picture as a data address. */
  loadDataUrl: FileReader<string>
}

/** A picture over the whole window, to look at closely. */
export function ImagePreviewOverlay({
  isOpen,
  onClose,
  filePath = '',
  items = [],
  initialIndex = 0,
  title,
  loadDataUrl,
}: ImagePreviewOverlayProps) {
  // Items win over `filePath`. The single picture is wrapped as a list of one, so that the rest
  // need not tell the two cases apart.
  const pictures = items.length > 0 ? items : [{ src: filePath }]
  const { index, select } = useOverlayItem(isOpen, initialIndex, pictures.length)
  // The fallback covers an index that lies outside the list.
  const { src: path, label } = pictures[index] ?? { src: filePath }
  // Only the current picture is asked for, and nothing while the overlay is closed.
  const { files, isReading, failures } = useFiles(isOpen ? [path] : [], loadDataUrl)
  const url = files.get(path)
  const error = failureMessage(failures, 'Failed to load image')

  const containerRef = useRef<HTMLDivElement>(null)
  const picture = useRef<HTMLImageElement>(null)
  // The same ref goes to the hook and to `ZoomableView`, so both work on one element.
  const view = useRichBlockInteractions({ isOpen, containerRef })
  // A large photo stands there smaller than it is, and that is what has to fit.
  const zoomToFit = () => {
    // These are layout sizes, which CSS transforms do not change. With a root font of 16 pixels, a
    // photo 4000 wide in a place of 1048 is laid out 1000 wide, since the class takes off 3rem,
    // and 1000 is what gets passed on.
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = picture.current ?? {}
    // Before the picture is laid out both sizes are 0, and `undefined` is passed instead of an
    // empty size. Only the header controls get this wrapper, through the spread below;
    // `ZoomableView` gets the plain `view`.
    view.zoomToFit(width && height ? { width, height } : undefined)
  }
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      typeBadge={{ icon: <Image />, label: 'Image', variant: 'purple' }}
      filePath={path}
      title={title}
      error={error ? { label: 'Load Failed', message: error } : undefined}
      headerActions={
        <>
          <ItemNavigator
            items={pictures}
            activeIndex={index}
            onSelect={next => {
              select(next)
              // Otherwise the zoom chosen for one picture would carry over to the next.
              view.reset()
            }}
            size="md"
          />
          <ViewZoomControls view={{ ...view, zoomToFit }} />
          <CopyButton content={path} title={t('common.copyPath')} />
        </>
      }
    >
      {!error && (
        <ZoomableView view={view} containerRef={containerRef}>
          {url ? (
            <img
              ref={picture}
              src={url}
              alt={label ?? fileName(path)}
              draggable={false}
              className="max-w-[calc(100%-3rem)]"
            />
          ) : (
            isReading && <p className="text-muted-foreground">{t('preview.loadingImage')}</p>
          )}
        </ZoomableView>
      )}
    </PreviewOverlay>
  )
}
