/*
 * Shows one PDF at a time from a list and lets the reader move through that list. The chosen index
 * gives a path, useFiles reads its bytes with the loader of the host, usePdf turns them into a
 * document, and PdfPages draws it. While the overlay is closed it asks for no file and hands on no
 * bytes.
 */
import { FileText } from 'lucide-react'
import { t } from '../../shell/i18n'
import type { FilePreviewItem } from '../blocks/files/file-fence'
import { usePdf } from '../blocks/files/pdf-document'
import { PdfPages } from '../blocks/files/pdf-pages'
import { type FileReader, failureMessage, useFiles } from '../blocks/files/use-files'
import { CopyButton } from './header/copy-button'
import { ItemNavigator } from './header/item-navigator'
import { PreviewOverlay } from './preview-overlay'
import { useOverlayItem } from './use-overlay-item'

export interface PDFPreviewOverlayProps {
  isOpen: boolean
  onClose: () => void
  /** The one document, in place of items. */
  filePath?: string
  items?: readonly FilePreviewItem[]
  initialIndex?: number
  loadPdfData: FileReader<Uint8Array>
}

/** All pages of a document, over the whole window. */
export function PDFPreviewOverlay({
  isOpen,
  onClose,
  filePath = '',
  items = [],
  initialIndex = 0,
  loadPdfData,
}: PDFPreviewOverlayProps) {
  // A single path becomes a list of one, so the code below has one case to handle. Items win over
  // filePath unless they are empty.
  const documents = items.length > 0 ? items : [{ src: filePath }]
  const { index, select } = useOverlayItem(isOpen, initialIndex, documents.length)
  // The hook keeps the index between 0 and the last document, even when the list shrinks while the
  // overlay is open.
  const path = documents[index]?.src ?? filePath
  const { files, isReading, failures } = useFiles(isOpen ? [path] : [], loadPdfData)
  const { pdf, error } = usePdf(isOpen ? files.get(path) : undefined)
  // An error from parsing wins over one from reading. Either one also hides the progress text
  // below.
  const failure = error ? `Failed to load PDF: ${error}` : failureMessage(failures, 'Failed to load PDF')
  // The path is the key of PdfPages, so another document starts with fresh state instead of that
  // of the one before.
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      typeBadge={{ icon: <FileText />, label: 'PDF', variant: 'orange' }}
      filePath={path}
      error={failure ? { label: 'Load Failed', message: failure } : undefined}
      headerActions={
        <>
          <ItemNavigator items={documents} activeIndex={index} onSelect={select} size="md" />
          <CopyButton content={path} title={t('common.copyPath')} />
        </>
      }
    >
      {pdf ? (
        <PdfPages key={path} pdf={pdf} />
      ) : (
        !failure && (
          <p className="text-center text-muted-foreground">
            {isReading ? t('preview.loadingPdf') : t('common.rendering')}
          </p>
        )
      )}
    </PreviewOverlay>
  )
}
