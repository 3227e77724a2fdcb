/*
 * Draws Mermaid code as a diagram that fits its column and opens over the window. `useDiagram`
 * asks a drawing object for the diagram at each render and renders again once parts it lacked have
 * been loaded. Without a diagram the code itself is shown. With one, `DiagramInColumn` measures
 * its width, places the diagram by it, and hands the same diagram to the overlay, so that opening
 * it needs no second drawing.
 */
import { Maximize2 } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useReducer, useState } from 'react'
import { t } from '../../shell/i18n'
import { cn, IconButton } from '../../ui'
import { diagramWork, MOST_WORK } from '../drawing-budget'
import { CodeBlock } from '../markdown/code-block'
import { useReadOn } from '../markdown/use-read-on'
import { MermaidPreviewOverlay } from '../overlays/mermaid-preview-overlay'
import { placeDiagram } from './diagram-size'
import { type Diagram, DiagramDrawing, loadDiagramParts } from './draw-diagram'
import { DrawnDiagram, isLink } from './drawn-diagram'
import type { RichBlockProps } from './rich-block'
import { useScrollFade } from './scroll-fade'

export interface MermaidBlockProps extends RichBlockProps {
  showExpandButton?: boolean
  /** Whether a click on the diagram opens it over the window. */
  tapToOpen?: boolean
  minHeight?: number
}

/** A diagram in its column, or its text while there is nothing to draw. */
export function MarkdownMermaidBlock({ code, growing = false, className, ...look }: MermaidBlockProps) {
  const diagram = useDiagram(code, growing)
  if (!diagram) {
    // Tells the code block that size is the reason why there is no diagram, as opposed to code
    // that is unfinished or cannot be read.
    const tooLarge = diagramWork(code) > MOST_WORK
    return <CodeBlock code={code} language="mermaid" tooLarge={tooLarge} className={className} />
  }
  return <DiagramInColumn diagram={diagram} code={code} className={className} {...look} />
}

function useDiagram(code: string, growing: boolean) {
  // One object for the life of the block, made on the first render only. It stays the same while
  // the text grows, so React does not notice changes inside it.
  const [drawing] = useState(() => new DiagramDrawing())
  // The count is never read: raising it is how a render is asked for after the drawing object
  // could do more than before.
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const diagram = drawing.read(code, growing)
  // Taken after `read`, so that whatever that call changes already counts in this render.
  const { lacksParts } = drawing
  useReadOn(drawing.isBehind)
  useEffect(() => {
    if (!lacksParts) return
    let gone = false
    // A text that cannot be read fails here too, and is drawn as code.
    const done = () => gone || redraw()
    // Success and failure both lead to a new render, which calls `read` again. After a change of
    // code or an unmount, the cleanup keeps the old load from causing one.
    loadDiagramParts(code).then(done, done)
    return () => {
      gone = true
    }
  }, [code, lacksParts])
  return diagram
}

interface DiagramInColumnProps extends Omit<MermaidBlockProps, 'growing'> {
  diagram: Diagram
}

function DiagramInColumn({
  diagram,
  code,
  className,
  showExpandButton = true,
  tapToOpen = true,
  minHeight,
}: DiagramInColumnProps) {
  const [isOpen, setOpen] = useState(false)
  const [columnWidth, setColumnWidth] = useState(0)
  // Has to stay the same function between renders: with a new one React would run the cleanup and
  // attach it again each time, with a new observer.
  const measure = useCallback((column: HTMLDivElement | null) => {
    if (!column) return
    const look = () => setColumnWidth(column.clientWidth)
    const sizes = new ResizeObserver(look)
    sizes.observe(column)
    // Measures at once instead of waiting for the observer. Until the width is above 0 the diagram
    // is drawn without a placement.
    look()
    return () => sizes.disconnect()
  }, [])
  const { scrollRef, maskImage } = useScrollFade()
  const open = () => setOpen(true)
  // When this is false, spreading it adds nothing: no role, no place in the tab order and no
  // handlers.
  const tap = tapToOpen && {
    role: 'button',
    tabIndex: 0,
    'aria-label': 'Open Mermaid diagram fullscreen',
    // A link within the diagram keeps its own click and does not open the overlay as well.
    onClick: (event: { target: EventTarget }) => isLink(event.target) || open(),
    onKeyDown: (event: KeyboardEvent) => {
      // Keys pressed on something focused inside the diagram bubble up to here, and must not open
      // it.
      if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
      // Otherwise the space bar would also scroll the page.
      event.preventDefault()
      open()
    },
  }
  return (
    <div ref={measure} className={cn('group/diagram relative', className)} style={{ minHeight }}>
      <div
        {...tap}
        ref={scrollRef}
        className={cn('flex items-center overflow-x-auto overflow-y-hidden', tapToOpen && 'cursor-pointer')}
        style={{ maskImage, minHeight }}
      >
        <DrawnDiagram
          diagram={diagram}
          className="mx-auto shrink-0"
          style={columnWidth > 0 ? placeDiagram(diagram, columnWidth) : undefined}
        />
      </div>
      {showExpandButton && (
        <IconButton
          variant="plain"
          label={t('common.viewFullscreen')}
          icon={<Maximize2 />}
          onClick={open}
          className="absolute top-1 right-1 opacity-0 transition-opacity focus-visible:opacity-100 group-hover/diagram:opacity-100 [&_svg]:size-3.5"
        />
      )}
      <MermaidPreviewOverlay isOpen={isOpen} onClose={() => setOpen(false)} diagram={diagram} code={code} />
    </div>
  )
}
