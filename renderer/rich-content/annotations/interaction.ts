/*
 * Holds the state of one message's annotation island and the pure reducer that moves it. A
 * selection opens the compact menu first and goes on to the note view by a second action, while a
 * stored annotation opens the note view at once with its text as the draft. Both openings build a
 * whole new state, which keeps the two sources from being set together. The source key is derived
 * from that same state.
 */
import type { PendingSelection } from './new-annotations'

export type FollowUpMode = 'edit' | 'view'

/** The stored annotation whose note is open, and where in the window. */
export interface AnnotationDetail {
  annotationId: string
  /** The number on its chip. */
  index: number
  anchorX: number
  anchorY: number
}

/** What the island of one message is about: a selection or a stored annotation, never both. */
export interface AnnotationInteractionState {
  pendingSelection: PendingSelection | null
  activeAnnotationDetail: AnnotationDetail | null
  selectionMenuView: 'compact' | 'confirm-follow-up'
  followUpMode: FollowUpMode
  followUpDraft: string
  /** The island's bottom centre in the window; none while it is closed. */
  selectionMenuAnchor: { x: number; y: number } | null
}

export type AnnotationInteractionAction =
  | { type: 'SET_DRAFT'; draft: string }
  | { type: 'OPEN_FROM_SELECTION'; selection: PendingSelection }
  | { type: 'OPEN_FROM_ANNOTATION'; detail: AnnotationDetail; noteText: string; mode: FollowUpMode }
  | { type: 'OPEN_FOLLOW_UP_FROM_SELECTION' | 'REQUEST_EDIT' | 'CANCEL_FOLLOW_UP' }
  | { type: 'SUBMIT_SUCCESS' | 'DELETE_SUCCESS' | 'CLOSE_ALL' }

export const initialAnnotationInteractionState: AnnotationInteractionState = {
  pendingSelection: null,
  activeAnnotationDetail: null,
  selectionMenuView: 'compact',
  followUpMode: 'edit',
  followUpDraft: '',
  selectionMenuAnchor: null,
}

/**
 * Starts from the initial state, so a draft or an open annotation left from before is dropped.
 */
const menuFor = (selection: PendingSelection): AnnotationInteractionState => ({
  ...initialAnnotationInteractionState,
  pendingSelection: selection,
  selectionMenuAnchor: { x: selection.anchorX, y: selection.anchorY },
})

export function annotationInteractionReducer(
  state: AnnotationInteractionState,
  action: AnnotationInteractionAction,
): AnnotationInteractionState {
  switch (action.type) {
    case 'SET_DRAFT':
      return { ...state, followUpDraft: action.draft }
    case 'OPEN_FROM_SELECTION':
      return menuFor(action.selection)
    case 'OPEN_FOLLOW_UP_FROM_SELECTION':
      // The draft and the anchor stay as they are. Without a selection the same object comes back,
      // so nothing changes.
      return state.pendingSelection ? { ...state, selectionMenuView: 'confirm-follow-up', followUpMode: 'edit' } : state
    case 'OPEN_FROM_ANNOTATION':
      return {
        pendingSelection: null,
        activeAnnotationDetail: action.detail,
        selectionMenuView: 'confirm-follow-up',
        followUpMode: action.mode,
        followUpDraft: action.noteText,
        selectionMenuAnchor: { x: action.detail.anchorX, y: action.detail.anchorY },
      }
    case 'REQUEST_EDIT':
      // Only the mode changes, so the note text loaded on opening becomes the draft to edit.
      return { ...state, followUpMode: 'edit' }
    case 'CANCEL_FOLLOW_UP':
      // A selection goes back to its compact menu with an empty draft; for a stored annotation
      // there is no such menu, so everything closes.
      return state.pendingSelection ? menuFor(state.pendingSelection) : initialAnnotationInteractionState
    case 'SUBMIT_SUCCESS':
    case 'DELETE_SUCCESS':
    case 'CLOSE_ALL':
      return initialAnnotationInteractionState
  }
}

export const hasAnnotationInteraction = (state: AnnotationInteractionState) =>
  Boolean(state.pendingSelection ?? state.activeAnnotationDetail)

/** Another key gets a fresh island. */
export function getAnnotationInteractionSourceKey(
  { pendingSelection, activeAnnotationDetail }: AnnotationInteractionState,
  messageId = 'no-message',
): string {
  // Offsets 5 to 12 in message m1 give `selection:m1:5:12`. View, mode and draft are left out, so
  // typing or switching to edit keeps the key.
  if (pendingSelection) return `selection:${messageId}:${pendingSelection.start}:${pendingSelection.end}`
  if (activeAnnotationDetail) return `annotation:${messageId}:${activeAnnotationDetail.annotationId}`
  return `none:${messageId}`
}
