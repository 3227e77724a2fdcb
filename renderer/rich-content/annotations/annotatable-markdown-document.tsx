/*
 * Draws a Markdown text, the marks of its annotations over it and, when one is opened or a passage
 * is selected, the menu for it. The annotation hook supplies the ref and the props of both the
 * overlay and the menu. Text and overlay share one positioned wrapper, while the menu is portalled
 * into the surrounding dialog or else the page body.
 */
import { createPortal } from 'react-dom'
import { AnnotationIslandMenu } from '../islands/annotation-island-menu'
import { Markdown } from '../markdown/markdown'
import type { AnnotationInputs } from './annotation-inputs'
import { AnnotationOverlayLayer } from './overlay-layer'
import { useAnnotations } from './use-annotations'

export interface AnnotatableMarkdownDocumentProps
  extends Omit<AnnotationInputs, 'onSaveAndSendFollowUp' | 'annotationInteractionMode'> {
  /** Markdown */
  content: string
  isStreaming?: boolean
  onOpenUrl?: (url: string) => void
  onOpenFile?: (path: string) => void
  islandZIndex?: number
  markdownClassName?: string
}

/** A document whose passages and blocks can be marked. */
export function AnnotatableMarkdownDocument({
  content,
  isStreaming = false,
  onOpenUrl,
  onOpenFile,
  islandZIndex,
  markdownClassName,
  ...inputs
}: AnnotatableMarkdownDocumentProps) {
  // The `undefined` comes after the spread, so notes cannot be sent from here even if a caller's
  // object carries such a handler.
  const { rootRef, layer, island } = useAnnotations({ ...inputs, isStreaming, onSaveAndSendFollowUp: undefined })
  return (
    <>
      <div ref={rootRef} className="relative">
        <Markdown
          growing={isStreaming}
          className={markdownClassName}
          onUrlClick={onOpenUrl}
          onFileClick={onOpenFile}
          hideFirstMermaidExpand={false}
        >
          {content}
        </Markdown>
        <AnnotationOverlayLayer {...layer} />
      </div>
      {island &&
        // Outside an open overlay nothing takes the pointer or the focus, and its body fades whatever nears the edges.
        createPortal(
          <AnnotationIslandMenu {...island} usePortal={false} zIndex={islandZIndex} />,
          rootRef.current?.closest('[role="dialog"]') ?? document.body,
        )}
    </>
  )
}
