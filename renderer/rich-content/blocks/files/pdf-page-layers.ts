/*
 * Turns one page of a PDF into what lies on the screen: pixels on a canvas, text in a container
 * over it, and the places of its links. The three functions share no state. What ties them
 * together is the viewport: the caller hands the same one to each, so that text and links cover
 * what the canvas shows.
 */
import type { PageViewport, PDFPageProxy } from 'pdfjs-dist'

export async function drawPage(
  page: PDFPageProxy,
  viewport: PageViewport,
  canvas: HTMLCanvasElement,
  signal?: AbortSignal,
) {
  const density = devicePixelRatio
  canvas.width = Math.floor(viewport.width * density)
  canvas.height = Math.floor(viewport.height * density)
  // The viewport counts CSS pixels and the canvas device pixels, so the drawing is scaled by the
  // same density: at 2, a page 600 wide fills a canvas of 1200.
  const task = page.render({ canvas, viewport, transform: [density, 0, 0, density, 0, 0] })
  // Cancelling makes `task.promise` reject, so a caller that aborts must expect an error here.
  signal?.addEventListener('abort', () => task.cancel())
  await task.promise
}

export async function drawText(
  page: PDFPageProxy,
  viewport: PageViewport,
  container: HTMLElement,
  signal: AbortSignal,
) {
  const { TextLayer } = await import('pdfjs-dist')
  const layer = new TextLayer({ textContentSource: page.streamTextContent(), container, viewport })
  signal.addEventListener('abort', () => layer.cancel())
  await layer.render()
}

/** The part of a page that leads elsewhere: to a web address, or to another place of the document. */
export interface PageLink {
  left: number
  top: number
  width: number
  height: number
  url?: string
  destination?: string | readonly (number | { num: number; gen: number })[]
}

interface LinkAnnotation {
  subtype?: string
  rect: number[]
  url?: string
  dest?: PageLink['destination'] | null
}

export async function readLinks(page: PDFPageProxy, viewport: PageViewport): Promise<PageLink[]> {
  const annotations: LinkAnnotation[] = await page.getAnnotations()
  return annotations.flatMap(({ subtype, rect, url, dest }) => {
    if (subtype !== 'Link' || (!url && !dest)) return []
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = viewport.convertToViewportRectangle(rect)
    // Paper counts upwards and the screen downwards, so the corners may come in either order: y1
    // 700 and y2 680 give top 680 and height 20.
    const place = { left: Math.min(x1, x2), top: Math.min(y1, y2), width: Math.abs(x2 - x1), height: Math.abs(y2 - y1) }
    return [{ ...place, url, destination: dest ?? undefined }]
  })
}
