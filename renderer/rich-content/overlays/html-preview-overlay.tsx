import { Globe } from 'lucide-react'
import { useCallback, useRef, useState } from 'react'
import { t } from '../../shell/i18n'
import { cn, SandboxedFrame, Spinner } from '../../ui'
import type { FilePreviewItem } from '../blocks/files/file-fence'
import { type FileReader, failureMessage, useFiles } from '../blocks/files/use-files'
import { CopyButton } from './header/copy-button'
import { ItemNavigator } from './header/item-navigator'
import { LoadPicturesButton, useNetworkPictures } from './network-pictures'
import { PreviewOverlay } from './preview-overlay'
import { useOverlayItem } from './use-overlay-item'

export interface HTMLPreviewOverlayProps {
  isOpen: boolean
  onClose: () => void
  items?: readonly FilePreviewItem[]
  /** One page that lies in no file, in place of items. */
  html?: string
  /** Texts that the host already holds, by their paths. */
  contentCache?: Readonly<Record<string, string>>
  /** Reads an item's text. */
  onLoadContent?: FileReader<string>
  initialIndex?: number
  title?: string
}

const SINGLE = '__single__'

/** A page as high as it is, over the whole window. */
export function HTMLPreviewOverlay({
  isOpen,
  onClose,
  items = [],
  html,
  contentCache,
  onLoadContent,
  initialIndex = 0,
  title,
}: HTMLPreviewOverlayProps) {
  const pages = items.length > 0 ? items : html === undefined ? [] : [{ src: SINGLE }]
  const { index, select } = useOverlayItem(isOpen, initialIndex, pages.length)
  const page = pages[index]
  const path = page?.src ?? ''
  const known = path === SINGLE ? html : contentCache?.[path]
  const { files, isReading, failures } = useFiles(isOpen && path && known === undefined ? [path] : [], onLoadContent)
  const text = known ?? files.get(path)
  const pictures = useNetworkPictures(text)
  const name = page?.label ?? title ?? 'HTML Preview'
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      typeBadge={{ icon: <Globe />, label: 'HTML', variant: 'blue' }}
      title={title ?? name}
      headerActions={
        <>
          <LoadPicturesButton pictures={pictures} />
          <ItemNavigator items={pages} activeIndex={index} onSelect={select} size="md" />
          <CopyButton content={text ?? ''} />
        </>
      }
    >
      {text !== undefined ? (
        <PageCard key={path} html={text} title={name} pictureHosts={pictures.hosts} onEscape={onClose} />
      ) : isReading ? (
        <p className="flex items-center justify-center gap-2 text-muted-foreground">
          <Spinner decorative />
          {t('common.loading')}
        </p>
      ) : (
        <p role="alert" className="px-6 text-center text-muted-foreground">
          {failureMessage(failures, 'Failed to load content')}
        </p>
      )}
    </PreviewOverlay>
  )
}

interface PageCardProps {
  html: string
  title: string
  pictureHosts: readonly string[]
  onEscape: () => void
}

const SMALLEST_HEIGHT = 400
const SIDES = 128
const WIDEST = 10_000

/** Shows nothing until the page is measured, since a first guess would jump. */
function PageCard(props: PageCardProps) {
  const [isMeasured, setMeasured] = useState(false)
  const [width, setWidth] = useState<number>()
  const [height, setHeight] = useState(() => window.innerHeight - 200)
  const page = useRef<HTMLIFrameElement>(undefined)

  const fitHeight = useCallback(() => {
    const natural = measureHeight(page.current)
    if (natural) setHeight(natural)
  }, [])
  const watchWidth = useCallback(
    (place: HTMLDivElement | null) => {
      if (!place) return
      const sizes = new ResizeObserver(fitHeight)
      sizes.observe(place)
      return () => sizes.disconnect()
    },
    [fitHeight],
  )
  return (
    <div
      className={cn(
        // What is wider than the window is scrolled.
        'mx-auto w-full overflow-x-auto rounded-lg bg-white px-16 pt-6 pb-9 shadow-card transition-opacity duration-200 ease-in',
        !isMeasured && 'opacity-0',
      )}
      style={{ maxWidth: width && width + SIDES }}
    >
      <div ref={watchWidth}>
        <SandboxedFrame
          {...props}
          style={{ height: Math.max(height, SMALLEST_HEIGHT), minWidth: width }}
          onLoad={frame => {
            page.current = frame
            setWidth(measureWidth(frame))
            fitHeight()
            setMeasured(true)
          }}
        />
      </div>
    </div>
  )
}

/** How wide the page would like to be. It loses its own scroll bars, since the window scrolls it as a whole. */
function measureWidth(frame: HTMLIFrameElement): number | undefined {
  const { body, documentElement: root } = frame.contentDocument ?? {}
  if (!body || !root) return undefined
  root.style.overflow = 'hidden'
  body.style.overflow = 'hidden'
  const { width } = root.style
  root.style.width = 'fit-content'
  // Half a pixel less, and the longest line breaks.
  const natural = Math.max(Math.ceil(root.getBoundingClientRect().width), body.scrollWidth)
  root.style.width = width
  return Math.min(natural, WIDEST) || undefined
}

function measureHeight(frame: HTMLIFrameElement | undefined): number | undefined {
  const { body, documentElement: root } = frame?.contentDocument ?? {}
  if (!frame || !body || !root) return undefined
  // A page that is as high as its window would otherwise grow with each look.
  const { height } = frame.style
  frame.style.height = `${SMALLEST_HEIGHT}px`
  const natural = Math.max(root.offsetHeight, body.scrollHeight)
  frame.style.height = height
  return natural
}
