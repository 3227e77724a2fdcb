/*
 * Hands the annotation inputs to one hook and spreads out what it returns: a ref for the element
 * around the text, props for the layer drawn inside that element after the text, and props for a
 * menu that is rendered beside it only when there is one.
 */
import type { ReactNode } from 'react'
import type { AnnotationInputs } from '../../rich-content/annotations/annotation-inputs'
import { AnnotationOverlayLayer } from '../../rich-content/annotations/overlay-layer'
import { useAnnotations } from '../../rich-content/annotations/use-annotations'
import { AnnotationIslandMenu } from '../../rich-content/islands/annotation-island-menu'

/** Marks and notes over the drawn text of a card. */
export function ResponseAnnotations({
  children,
  ...inputs
}: AnnotationInputs & { isStreaming: boolean; children: ReactNode }) {
  const { rootRef, layer, island } = useAnnotations(inputs)
  return (
    <>
      <div ref={rootRef} className="relative isolate">
        {children}
        <AnnotationOverlayLayer {...layer} />
      </div>
      {island && <AnnotationIslandMenu {...island} />}
    </>
  )
}
