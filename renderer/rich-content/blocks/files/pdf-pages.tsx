/*
 * Lays out a PDF as one column of sections and draws those near the view. The first page is
 * measured once, and its size holds the place of each page until that page is drawn and knows its
 * own. Every section watches its own distance from the view: coming near mounts its layers and
 * draws canvas, text and links in that order, leaving aborts the work and unmounts them. The
 * section keeps its size throughout, so the column does not jump while scrolling. A link inside
 * the document goes back up to the column, which scrolls to the page.
 */
import './pdf-pages.css'
import { useEffect, useRef, useState } from 'react'
import { usePlatform } from '../../platform'
import type { PdfDocument } from './pdf-document'
import { drawPage, drawText, type PageLink, readLinks } from './pdf-page-layers'

interface PageSize {
  width: number
  height: number
}

/** All pages in one column. Each keeps its place, and is drawn while it is near the view. */
export function PdfPages({ pdf }: { pdf: PdfDocument }) {
  const column = useRef<HTMLDivElement>(null)
  const [firstSize, setFirstSize] = useState<PageSize>()
  useEffect(() => {
    let isGone = false
    pdf.getPage(1).then(
      page => isGone || setFirstSize(sizeOf(page.getViewport({ scale: SCREEN_SCALE }))),
      error => console.warn('The first page cannot be read:', error),
    )
    return () => {
      isGone = true
    }
  }, [pdf])
  const goTo = async (destination: PageLink['destination']) => {
    // A destination with a name has to be looked up first. Either way the result is a list whose
    // first entry tells the page, as an index or as a reference that `getPageIndex` resolves.
    const place = typeof destination === 'string' ? await pdf.getDestination(destination) : destination
    const page = place?.[0]
    const index = typeof page === 'number' ? page : page && (await pdf.getPageIndex(page))
    // The index counts from 0 and is used on the children directly, so the column may hold nothing
    // but the pages in their order: index 4 is page 5.
    if (index !== undefined) column.current?.children[index]?.scrollIntoView()
  }
  // Without a first size no page could hold its place, so nothing is shown until it is known, nor
  // when the first page cannot be read.
  if (!firstSize) return null
  return (
    <div ref={column} className="flex flex-col items-center gap-4 px-6">
      {Array.from({ length: pdf.numPages }, (_, index) => (
        <PdfPage
          key={String(index)}
          pdf={pdf}
          number={index + 1}
          expectedSize={firstSize}
          onGoTo={destination => void goTo(destination).catch(() => {})}
        />
      ))}
    </div>
  )
}

/** Points of paper are larger than pixels. */
const SCREEN_SCALE = 96 / 72

/**
 * Whole pixels: paper of 595.28 by 841.89 points gives 793 by 1122 at the screen scale.
 */
const sizeOf = ({ width, height }: PageSize): PageSize => ({ width: Math.floor(width), height: Math.floor(height) })

interface PdfPageProps {
  pdf: PdfDocument
  number: number
  /** Most pages are as large as the first. */
  expectedSize: PageSize
  onGoTo: (destination: PageLink['destination']) => void
}

function PdfPage({ pdf, number, expectedSize, onGoTo }: PdfPageProps) {
  const { onOpenUrl } = usePlatform()
  const place = useRef<HTMLElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const words = useRef<HTMLDivElement>(null)
  const [isNear, setNear] = useState(false)
  const [size, setSize] = useState(expectedSize)
  const [links, setLinks] = useState<PageLink[]>([])

  useEffect(() => {
    // Several changes may arrive in one call; the last entry is the newest. The margin lets a page
    // count as near before it scrolls into sight.
    const observer = new IntersectionObserver(entries => setNear(entries.at(-1)?.isIntersecting ?? false), {
      scrollMargin: '100%',
    })
    if (place.current) observer.observe(place.current)
    return () => observer.disconnect()
  }, [])

  useEffect(() => {
    if (!isNear) return
    // One controller for each stay near the view. Its signal ends the drawing, the text and any
    // late change of state together.
    const leaving = new AbortController()
    const draw = async () => {
      const page = await pdf.getPage(number)
      const viewport = page.getViewport({ scale: SCREEN_SCALE })
      // Loading takes time: the page may have left meanwhile, and its canvas and text layer exist
      // only while it is near.
      if (leaving.signal.aborted || !canvas.current || !words.current) return
      leaving.signal.addEventListener('abort', () => page.cleanup())
      setSize(sizeOf(viewport))
      await drawPage(page, viewport, canvas.current, leaving.signal)
      if (leaving.signal.aborted || !words.current) return
      await drawText(page, viewport, words.current, leaving.signal)
      const found = await readLinks(page, viewport)
      // Links stay in the state when the page leaves, so they are there at once when it returns,
      // before it is drawn again.
      if (!leaving.signal.aborted) setLinks(found)
    }
    // Aborting makes a running step reject. That is expected and stays silent; other errors are
    // logged.
    draw().catch(error => leaving.signal.aborted || console.warn(`Page ${number} cannot be drawn:`, error))
    return () => leaving.abort()
  }, [pdf, number, isNear])

  return (
    <section
      ref={place}
      aria-label={String(number)}
      className="pdf-page relative shrink-0 scroll-mt-18 bg-white shadow-card"
      style={{ ...size, ['--total-scale-factor' as string]: SCREEN_SCALE }}
    >
      {isNear && (
        <>
          <canvas ref={canvas} className="block size-full" />
          <div ref={words} className="textLayer" />
          {links.map(({ left, top, width, height, url, destination }) => (
            // No address that the window could follow.
            <button
              key={`${left} ${top} ${url ?? ''}`}
              type="button"
              aria-label={url ?? String(number)}
              title={url}
              onClick={() => (url ? onOpenUrl?.(url) : onGoTo(destination))}
              className="absolute cursor-pointer hover:bg-accent/10"
              style={{ left, top, width, height }}
            />
          ))}
        </>
      )}
    </section>
  )
}
