/*
 * Lays a Markdown text out as a centred page inside `FullscreenOverlayBase`, which brings the
 * dialog, the header and the place for an error. The props that concern the window are taken out
 * by name; the rest stay together as `page` and feed either the annotatable document or the plain
 * Markdown view. `page.content` is also what the header gets to copy.
 */
import { ListTodo } from 'lucide-react'
import {
  AnnotatableMarkdownDocument,
  type AnnotatableMarkdownDocumentProps,
} from '../annotations/annotatable-markdown-document'
import { Markdown } from '../markdown/markdown'
import { FullscreenOverlayBase } from './fullscreen-overlay-base'
import type { OverlayHead } from './overlay-frame'

/**
 * Callers cannot set `islandZIndex`, because the overlay passes its own level to the annotatable
 * document.
 */
export interface DocumentFormattedMarkdownOverlayProps
  extends Omit<AnnotatableMarkdownDocumentProps, 'islandZIndex' | 'markdownClassName'>,
    Pick<OverlayHead, 'filePath' | 'typeBadge'> {
  isOpen: boolean
  onClose: () => void
  /**
   * Only 'plan' changes the page: it adds a labelled strip above the text.
   */
  variant?: 'response' | 'plan'
  /** Why the document could not be written. */
  error?: string
}

const ISLAND_LEVEL = 420

/** An answer or a plan as a page over the whole window. With a message id and an add handler it takes annotations. */
export function DocumentFormattedMarkdownOverlay({
  isOpen,
  onClose,
  variant = 'response',
  filePath,
  typeBadge,
  error,
  ...page
}: DocumentFormattedMarkdownOverlayProps) {
  // Both a non-empty `messageId` and `onAddAnnotation` are needed for annotations; with just one
  // of them the plain view is drawn. That view gets its props one by one because the names differ,
  // as `isStreaming` becomes `growing`. An empty `error` counts as none.
  return (
    <FullscreenOverlayBase
      isOpen={isOpen}
      onClose={onClose}
      filePath={filePath}
      typeBadge={typeBadge}
      copyContent={page.content}
      error={error ? { label: 'Write Failed', message: error } : undefined}
    >
      <div className="px-6">
        <article className="fade-in-0 zoom-in-95 mx-auto max-w-260 animate-in overflow-clip rounded-2xl bg-background shadow-card ring-1 ring-border duration-200">
          <div className="h-0.5 bg-accent/60" />
          {variant === 'plan' && (
            <div className="flex items-center gap-1.5 border-b bg-success/5 px-6 py-2.5 font-medium text-success-text">
              <ListTodo className="size-3.5" />
              Plan
            </div>
          )}
          <div className="mx-auto box-content max-w-220 px-10 py-10">
            {page.messageId && page.onAddAnnotation ? (
              <AnnotatableMarkdownDocument {...page} islandZIndex={ISLAND_LEVEL} />
            ) : (
              <Markdown
                growing={page.isStreaming}
                onUrlClick={page.onOpenUrl}
                onFileClick={page.onOpenFile}
                hideFirstMermaidExpand={false}
              >
                {page.content}
              </Markdown>
            )}
          </div>
        </article>
      </div>
    </FullscreenOverlayBase>
  )
}
