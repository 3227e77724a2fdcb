// Gets the bytes of one PDF from its parent, sends back a picture of each page, and is then ended.
import { createCanvas, DOMMatrix, ImageData, Path2D } from '@napi-rs/canvas'
import { errorText } from '../../../common/error-text'
import { openPdf } from '../../knowledge/open-pdf'
import type { PdfWorkerMessage } from './pdf-pages'

const MAX_PDF_PAGES = 120
const MAX_PAGE_WIDTH = 1280
const MAX_PAGE_HEIGHT = 2048
const MAX_SCALE = 2

const send = (message: PdfWorkerMessage) => process.send?.(message)

async function drawPages(bytes: Uint8Array): Promise<void> {
  const document = await openPdf(bytes)
  if (document.numPages === 0) throw new Error('PDF 没有可渲染页面')
  if (document.numPages > MAX_PDF_PAGES) throw new Error(`PDF 超过自动检查上限（${MAX_PDF_PAGES} 页）`)
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number)
    const { width, height } = page.getViewport({ scale: 1 })
    const scale = Math.min(MAX_SCALE, MAX_PAGE_WIDTH / Math.max(width, 1), MAX_PAGE_HEIGHT / Math.max(height, 1))
    // A product can come out a hair above its limit.
    const pixels = (length: number, most: number) => Math.min(most, Math.max(1, Math.ceil(length * scale)))
    const canvas = createCanvas(pixels(width, MAX_PAGE_WIDTH), pixels(height, MAX_PAGE_HEIGHT))
    await page.render({ canvas, viewport: page.getViewport({ scale }) }).promise
    const payload = await canvas.encode('png')
    send({ type: 'page', page: { pixelWidth: canvas.width, pixelHeight: canvas.height, payload } })
    page.cleanup()
  }
}

// The library looks for them when it is loaded.
Object.assign(globalThis, { DOMMatrix, ImageData, Path2D })
process.once('disconnect', () => process.exit())
process.once('message', (bytes: Uint8Array) =>
  drawPages(bytes).then(
    () => send({ type: 'done' }),
    error => send({ type: 'failed', message: errorText(error) }),
  ),
)
