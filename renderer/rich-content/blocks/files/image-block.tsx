/*
 * Shows the pictures named by a JSON fence: one alone as a button, several as a pile of cards, and
 * both open the same overlay. Unlike a block that reads only its active file, this one asks for
 * all items at once, because the pile needs them together. Pictures that fail are left out of the
 * pile and counted in a message, while the choice keeps referring to positions in the full list.
 */
import { useMemo } from 'react'
import { cn } from '../../../ui'
import { CodeBlock } from '../../markdown/code-block'
import { ImagePreviewOverlay } from '../../overlays/image-preview-overlay'
import { usePlatform } from '../../platform'
import type { RichBlockProps } from '../rich-block'
import { type FilePreviewSpec, fileName } from './file-fence'
import { FileNote, FilePreview, FullscreenButton, useFileChoice } from './file-preview'
import { ImageCardStack } from './image-card-stack'
import { type PictureFile, readPicture } from './picture-file'
import { type FileReader, useFiles, useReadOnce } from './use-files'

/** A picture that lies in a file, or a pile of them. */
export function MarkdownImageBlock(props: RichBlockProps) {
  const { onReadFileDataUrl } = usePlatform()
  // The wrapped reader stays the same function as long as the platform's does, so useReadOnce is
  // not handed another one on each render.
  const read = useReadOnce(useMemo(() => onReadFileDataUrl && readPicture(onReadFileDataUrl), [onReadFileDataUrl]))
  if (!read) return <CodeBlock code={props.code} language="json" className={props.className} />
  return (
    <FilePreview name="image-preview" {...props}>
      {spec => <ImageFiles spec={spec} read={read} className={props.className} />}
    </FilePreview>
  )
}

interface ImageFilesProps {
  spec: FilePreviewSpec
  read: FileReader<PictureFile>
  className?: string
}

function ImageFiles({ spec: { title, items }, read, className }: ImageFilesProps) {
  const choice = useFileChoice(items)
  const { files, isReading, failures } = useFiles(
    items.map(({ src }) => src),
    read,
  )
  const { active } = choice
  // Stays undefined for several items, even if just one of them could be read; that one is shown
  // as a pile of one.
  const only = items.length === 1 ? files.get(active.src) : undefined
  // Each entry keeps its position in the full list. If the second of three pictures fails, the
  // pile holds positions 0 and 2, the latter called Image 3 if it has no label, and choosing it
  // still opens the right item in the overlay. A ratio written in the fence wins over that of the
  // file.
  const loaded = items.flatMap(({ src, label, ratio }, position) => {
    const file = files.get(src)
    return file ? [{ position, src: file.url, alt: label ?? `Image ${position + 1}`, ratio: ratio ?? file.ratio }] : []
  })
  const isPile = items.length > 1 && loaded.length > 0
  const error = countFailures(failures.length, items.length)
  return (
    <figure
      className={cn(
        'group/file relative flex max-h-80 flex-col items-center justify-center overflow-hidden rounded-lg border bg-foreground-3 p-3',
        (isReading || loaded.length > 0) && 'h-80',
        className,
      )}
    >
      {isPile && (
        <ImageCardStack
          items={loaded}
          current={choice.activeIndex}
          onChange={choice.select}
          onTap={position => {
            // The card on top may stand in for a chosen picture that is not loaded. With 0 chosen
            // but missing, the top card is position 1, so the choice has to move there or the
            // overlay would start at another picture.
            choice.select(position)
            choice.open()
          }}
        />
      )}
      {only && (
        <button type="button" onClick={choice.open} className="flex max-h-full max-w-full cursor-zoom-in rounded-md">
          <img
            src={only.url}
            alt={active.label ?? fileName(active.src)}
            draggable={false}
            className="max-h-full max-w-full rounded-md object-contain"
          />
        </button>
      )}
      {isPile && error && (
        <p role="alert" className="absolute bottom-2 text-destructive-text text-xs">
          {error}
        </p>
      )}
      {!isPile && !only && <FileNote isReading={isReading} error={error} />}
      <FullscreenButton choice={choice} className="absolute top-2 right-2 bg-background shadow-card" />
      <ImagePreviewOverlay
        isOpen={choice.isOpen}
        onClose={choice.close}
        filePath={active.src}
        items={items}
        initialIndex={choice.activeIndex}
        title={title}
        loadDataUrl={async path => (await read(path)).url}
      />
    </figure>
  )
}

/**
 * With five pictures, two failures give "Failed to load 2 images" and five give the general
 * message, as does a single picture that fails.
 */
function countFailures(failed: number, all: number) {
  if (failed === 0) return undefined
  return failed === all ? 'Failed to load image files' : `Failed to load ${failed} image${failed > 1 ? 's' : ''}`
}
