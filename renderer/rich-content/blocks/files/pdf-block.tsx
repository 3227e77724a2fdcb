/*
 * Shows the first page of the active PDF named by a JSON fence, with an overlay for the whole
 * document, or the fence's text when the platform offers no reader. Bytes go from the reader to
 * FirstPage, which opens them as a document, and PagePicture draws page one on a canvas. Trouble
 * in reading, opening or drawing puts a note in place of the page.
 */
import { FileText } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shell/i18n'
import { CodeBlock } from '../../markdown/code-block'
import { PDFPreviewOverlay } from '../../overlays/pdf-preview-overlay'
import { usePlatform } from '../../platform'
import type { RichBlockProps } from '../rich-block'
import type { FilePreviewSpec } from './file-fence'
import { BottomFade, FileFrame, FileNote, FilePreview, useFileChoice } from './file-preview'
import { type PdfDocument, usePdf } from './pdf-document'
import { drawPage } from './pdf-page-layers'
import { type FileReader, failureMessage, useFiles, useReadOnce } from './use-files'

/** Documents that lie in files, each with its first page. */
export function MarkdownPdfBlock(props: RichBlockProps) {
  const read = useReadOnce(usePlatform().onReadFileBinary)
  if (!read) return <CodeBlock code={props.code} language="json" className={props.className} />
  return (
    <FilePreview name="pdf-preview" {...props}>
      {spec => <PdfFiles spec={spec} read={read} className={props.className} />}
    </FilePreview>
  )
}

interface PdfFilesProps {
  spec: FilePreviewSpec
  read: FileReader<Uint8Array>
  className?: string
}

function PdfFiles({ spec, read, className }: PdfFilesProps) {
  const choice = useFileChoice(spec.items)
  const { src } = choice.active
  const { files, isReading, failures } = useFiles([src], read)
  // Undefined while the file is being read and after a failure; FileNote tells the two apart.
  const bytes = files.get(src)
  return (
    <FileFrame icon={<FileText />} title={spec.title ?? t('preview.pdfPreview')} choice={choice} className={className}>
      {bytes ? (
        <FirstPage bytes={bytes} />
      ) : (
        <FileNote isReading={isReading} error={failureMessage(failures, 'Failed to read PDF file')} />
      )}
      <PDFPreviewOverlay
        isOpen={choice.isOpen}
        onClose={choice.close}
        filePath={src}
        items={spec.items}
        initialIndex={choice.activeIndex}
        loadPdfData={read}
      />
    </FileFrame>
  )
}

/**
 * The page is laid out at this width in CSS pixels, whatever its own size, and shrinks if the
 * block is narrower.
 */
const WIDTH = 500

function FirstPage({ bytes }: { bytes: Uint8Array }) {
  const { pdf, error } = usePdf(bytes)
  // Set when PagePicture can't get or draw the page. It is kept here because the note replaces
  // PagePicture itself.
  const [isBroken, setBroken] = useState(false)
  if (error || isBroken) return <FileNote error={t('preview.failedToRenderPdf')} />
  return (
    <div className="flex h-100 justify-center overflow-hidden bg-white p-4 text-muted-foreground text-sm">
      {pdf ? <PagePicture pdf={pdf} onFailure={() => setBroken(true)} /> : <p>{t('common.rendering')}</p>}
      <BottomFade />
    </div>
  )
}

function PagePicture({ pdf, onFailure }: { pdf: PdfDocument; onFailure: () => void }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  // Holds the callback outside the effect's dependencies. The parent passes a new function on each
  // render, which would otherwise abort the drawing and start it again.
  const failed = useRef(onFailure)
  useEffect(() => {
    const leaving = new AbortController()
    const draw = async () => {
      const page = await pdf.getPage(1)
      // The viewport at scale 1 tells the page's own width, from which the scale follows: a page
      // 1000 wide is drawn at 0.5, one 250 wide at 2.
      const viewport = page.getViewport({ scale: WIDTH / page.getViewport({ scale: 1 }).width })
      // The block may have gone or got another document while the page was fetched, so both are
      // checked after the wait. The signal goes along to the drawing for the same reason.
      if (canvas.current && !leaving.signal.aborted) await drawPage(page, viewport, canvas.current, leaving.signal)
    }
    // A rejection after leaving is expected and stays silent; any other one shows the note.
    draw().catch(() => leaving.signal.aborted || failed.current())
    return () => leaving.abort()
  }, [pdf])
  return <canvas ref={canvas} className="h-fit max-w-full" style={{ width: WIDTH }} />
}
