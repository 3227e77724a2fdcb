import type { AnnotationInputs, SavedFollowUp } from './annotation-inputs'
import { extractAnnotationSelectedText } from './annotation-notes'
import type { AnnotationInteractionState } from './interaction'
import { createNotePatch, createTextSelectionAnnotation } from './new-annotations'
import { hasExistingTextRangeAnnotation } from './resolve-annotations'

/**
 * Hands a note to the owner, as a new record or as a change, and fails as the owner does. Gives nothing when there is
 * nothing to store it in. `text` is the message as it is drawn, in which positions count.
 */
export async function storeNote(
  { messageId, sessionId, annotations = [], onAddAnnotation, onUpdateAnnotation }: AnnotationInputs,
  { pendingSelection, activeAnnotationDetail }: AnnotationInteractionState,
  note: string,
  text: string,
): Promise<SavedFollowUp | undefined> {
  if (!messageId) return undefined
  if (pendingSelection) {
    if (!onAddAnnotation || hasExistingTextRangeAnnotation(text, annotations, pendingSelection)) return undefined
    const annotation = createTextSelectionAnnotation(messageId, pendingSelection, note, sessionId)
    await onAddAnnotation(messageId, annotation)
    return { messageId, annotationId: annotation.id, note, selectedText: pendingSelection.selectedText }
  }
  const annotation = annotations.find(({ id }) => id === activeAnnotationDetail?.annotationId)
  if (!annotation || !onUpdateAnnotation) return undefined
  await onUpdateAnnotation(messageId, annotation.id, createNotePatch(annotation, note))
  return { messageId, annotationId: annotation.id, note, selectedText: extractAnnotationSelectedText(annotation, text) }
}
