import type { AnnotationSelector, MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { TextRange } from './text-offsets'

/** A selected passage that has no record yet. */
export interface PendingSelection extends TextRange {
  selectedText: string
  prefix: string
  suffix: string
  /** Where in the window the island's bottom centre goes. */
  anchorX: number
  anchorY: number
}

export type BlockSelector = Extract<AnnotationSelector, { type: 'block' }>

export const PREVIEW_ANNOTATION_ID = '__pending-selection-preview__'

function createHighlight(messageId: string, sessionId: string, selectors: AnnotationSelector[]): MessageAnnotation {
  const createdAt = Date.now()
  return {
    id: `ann-${createdAt}-${Math.random().toString(36).slice(2, 8)}`,
    schemaVersion: 1,
    createdAt,
    intent: 'highlight',
    body: [{ type: 'highlight' }],
    target: { source: { sessionId, messageId }, selectors },
    style: { color: 'yellow' },
  }
}

const noteBody = (text: string) => ({ type: 'note', text, format: 'plain' })

export function createTextSelectionAnnotation(
  messageId: string,
  { start, end, selectedText, prefix, suffix }: PendingSelection,
  note = '',
  sessionId = '',
): MessageAnnotation {
  const highlight = createHighlight(messageId, sessionId, [
    { type: 'text-position', start, end },
    { type: 'text-quote', exact: selectedText, prefix, suffix },
  ])
  const text = note.trim()
  if (!text) return highlight
  return {
    ...highlight,
    intent: 'comment',
    body: [...highlight.body, noteBody(text)],
    meta: { followUp: { text, createdAt: highlight.createdAt } },
  }
}

/** Keeps a passage marked while its note is written. It is drawn, never stored. */
export const createSelectionPreviewAnnotation = (
  messageId: string,
  selection: PendingSelection,
  sessionId = '',
): MessageAnnotation => ({
  ...createTextSelectionAnnotation(messageId, selection, '', sessionId),
  id: PREVIEW_ANNOTATION_ID,
  meta: { ephemeral: true, source: 'follow-up-selection-preview' },
})

export const createBlockAnnotation = (messageId: string, block: BlockSelector, sessionId = '') =>
  createHighlight(messageId, sessionId, [block])

/** The change that gives a record another note. What told that the old one was sent goes with it. */
export function createNotePatch({ body, meta }: MessageAnnotation, text: string): Partial<MessageAnnotation> {
  const updatedAt = Date.now()
  const others = body.filter(({ type }) => type !== 'highlight' && type !== 'note')
  return {
    body: [{ type: 'highlight' }, noteBody(text), ...others],
    intent: 'comment',
    updatedAt,
    meta: { ...meta, followUp: { text, updatedAt } },
  }
}
