/*
 * Shows a diagram that is already drawn in a view that can be zoomed, with zoom controls and a
 * copy button in the header. `useRichBlockInteractions` holds the zoom state, and both the
 * controls and the view get that one object, so they stay in step.
 */
import { Workflow } from 'lucide-react'
import { useRef } from 'react'
import { t } from '../../shell/i18n'
import type { Diagram } from '../blocks/draw-diagram'
import { DrawnDiagram } from '../blocks/drawn-diagram'
import { CopyButton } from './header/copy-button'
import { PreviewOverlay } from './preview-overlay'
import { useRichBlockInteractions } from './use-rich-block-interactions'
import { ViewZoomControls, ZoomableView } from './zoomable-view'

export interface MermaidPreviewOverlayProps {
  isOpen: boolean
  onClose: () => void
  /**
   * Also passed to the controls as `contentSize`, so its size need not be measured on the page as
   * a picture's is.
   */
  diagram: Diagram
  /** The text of the diagram, to copy. */
  code: string
}

export function MermaidPreviewOverlay({ isOpen, onClose, diagram, code }: MermaidPreviewOverlayProps) {
  // Has to reach both the hook and `ZoomableView`, which are tied together by this element.
  const containerRef = useRef<HTMLDivElement>(null)
  const view = useRichBlockInteractions({ isOpen, containerRef })
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      typeBadge={{ icon: <Workflow />, label: 'Diagram', variant: 'purple' }}
      title={t('overlay.mermaidDiagram')}
      headerActions={
        <>
          <ViewZoomControls view={view} contentSize={diagram} />
          <CopyButton content={code} title={t('common.copyCode')} />
        </>
      }
    >
      {/* The overlay is as grey as the shapes of a diagram are in a text. */}
      <ZoomableView view={view} containerRef={containerRef} className="[--mermaid-mainBkg:var(--background)]">
        <DrawnDiagram diagram={diagram} className="shrink-0" />
      </ZoomableView>
    </PreviewOverlay>
  )
}
