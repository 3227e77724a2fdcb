import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { FollowUpMode } from './interaction'

/** Asks from outside to open one annotation. It acts once for each nonce, as soon as the record is there. */
export interface OpenAnnotationRequest {
  messageId: string
  annotationId: string
  nonce: unknown
  mode: FollowUpMode
  /** In the window; else the island hangs at the top of the text. */
  anchorX?: number
  anchorY?: number
}

/** A note that was just stored and is to go to the agent. */
export interface SavedFollowUp {
  messageId: string
  annotationId: string
  note: string
  selectedText: string
}

/** What the owner of the records gives, alike for all its messages. A handler fails by throwing or rejecting. */
export interface AnnotationOwner {
  sessionId?: string
  onAddAnnotation?: (messageId: string, annotation: MessageAnnotation) => unknown
  onUpdateAnnotation?: (messageId: string, annotationId: string, patch: Partial<MessageAnnotation>) => unknown
  onRemoveAnnotation?: (messageId: string, annotationId: string) => unknown
  onSaveAndSendFollowUp?: (saved: SavedFollowUp) => void
  /** With any other than "enter" a note is saved by Ctrl or Cmd with Enter only. */
  sendMessageKey?: string
  openAnnotationRequest?: OpenAnnotationRequest | null
  /** "tooltip-only" draws the marks and never opens a note. */
  annotationInteractionMode?: 'interactive' | 'tooltip-only'
}

export interface AnnotationInputs extends AnnotationOwner {
  messageId?: string
  /** In their stored order. The owner passes a new list after each change. */
  annotations?: readonly MessageAnnotation[]
}

export const canAnnotateMessage = ({
  onAddAnnotation,
  messageId,
  isStreaming,
}: AnnotationInputs & { isStreaming: boolean }) => Boolean(onAddAnnotation && messageId) && !isStreaming
