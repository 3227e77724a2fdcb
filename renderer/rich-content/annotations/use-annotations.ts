/*
 * Joins the interaction state, gestures, island and geometry of one message into what its view
 * draws: a root ref, a layer of marks and chips, and an island. A gesture in the root ends as an
 * opened selection, a stored block mark or a close, and the resulting state drives the island and
 * the preview mark. Storing is left to the owner's callbacks, so a lasting mark shows only once
 * the owner passes a new `annotations` list. Two checks during render close an interaction whose
 * message or annotation has gone, before a stale one is committed.
 */
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { AnnotationIslandMenuProps } from '../islands/annotation-island-menu'
import { type AnnotationInputs, canAnnotateMessage, type SavedFollowUp } from './annotation-inputs'
import { findEnclosingBlock, marksBlock } from './block-markers'
import { captureSelection } from './capture-selection'
import { clearDomSelection, scheduleDomSelectionRestore } from './dom-selection'
import { getAnnotationInteractionSourceKey, hasAnnotationInteraction } from './interaction'
import { createBlockAnnotation, createSelectionPreviewAnnotation } from './new-annotations'
import { storeNote } from './store-note'
import { getCanonicalText } from './text-offsets'
import { useAnnotationInteractionController } from './use-interaction-controller'
import { useAnnotationIslandEvents } from './use-island-events'
import { useAnnotationIslandPresentation } from './use-island-presentation'
import { useOverlayGeometry } from './use-overlay-geometry'
import { useSelectionGestures } from './use-selection-gestures'

/**
 * One shared list keeps its identity between renders. With a fresh `[]` each time, `drawn` would
 * change on every render while a selection is previewed, and the measuring effect, which sets
 * state, would render again without end.
 */
const NONE: readonly MessageAnnotation[] = []

/** Telling the user is the owner's part, who knows why. */
const logFailure = (error: unknown) => console.warn('Failed to store an annotation:', error)

/** Marks and notes of one drawn message: what its layer and its island show, and what the user does with them. */
export function useAnnotations(inputs: AnnotationInputs & { isStreaming: boolean }) {
  const { messageId, sessionId, annotations = NONE, onSaveAndSendFollowUp, openAnnotationRequest: request } = inputs
  const canAnnotate = canAnnotateMessage(inputs)
  const isInteractive = (inputs.annotationInteractionMode ?? 'interactive') === 'interactive'
  const rootRef = useRef<HTMLDivElement>(null)
  const { state, dispatch, entry, openFromSelection, openFromAnnotation } = useAnnotationInteractionController(
    rootRef,
    annotations,
    isInteractive && request && request.messageId === messageId ? request : undefined,
  )
  const { renderState, isVisible, openedAtRef, handleExitComplete, resetPresentation } =
    useAnnotationIslandPresentation(state)
  const { pendingSelection, activeAnnotationDetail } = state
  const isCompactView = state.selectionMenuView === 'compact'
  const close = () => dispatch({ type: 'CLOSE_ALL' })

  // Compared as text, because a new array would differ on every render. `setLastScope` must run in
  // the same branch, or the check would hold again on the next pass. Closing alone would leave the
  // old island drawn for its exit, so the presentation is dropped as well.
  const scope = JSON.stringify([sessionId, messageId, canAnnotate, isInteractive])
  const [lastScope, setLastScope] = useState(scope)
  if (scope !== lastScope) {
    setLastScope(scope)
    close()
    resetPresentation()
  }
  if (activeAnnotationDetail && !annotations.some(({ id }) => id === activeAnnotationDetail.annotationId)) close()

  // The owner's list shows a block only when it has been stored.
  const blocksOnTheirWay = useRef(new Set<string>())
  // A block's path stays in the set until the owner's promise settles, so a second shift-click
  // meanwhile stores nothing. It is released after a failure too, which lets the user try again.
  const markBlock = async (target: Element) => {
    const block = findEnclosingBlock(target)
    const awaited = blocksOnTheirWay.current
    if (!block || !messageId || awaited.has(block.path) || annotations.some(known => marksBlock(known, block))) return
    awaited.add(block.path)
    try {
      await inputs.onAddAnnotation?.(messageId, createBlockAnnotation(messageId, block, sessionId))
    } finally {
      awaited.delete(block.path)
    }
  }

  useSelectionGestures(rootRef, {
    enabled: canAnnotate,
    onSelectionEnd: (root, dragStart, pointer) => {
      const selection = isInteractive && captureSelection(root, annotations, pointer)
      if (selection) openFromSelection(selection, dragStart, pointer)
      else close()
    },
    onShiftClick: target => {
      markBlock(target).catch(logFailure)
      close()
    },
  })

  const stepBack = () => {
    dispatch({ type: 'CANCEL_FOLLOW_UP' })
    scheduleDomSelectionRestore(rootRef, pendingSelection)
  }
  const isOpen = hasAnnotationInteraction(state)
  useAnnotationIslandEvents({ enabled: isOpen, rootRef, openedAtRef, isCompactView, onBack: stepBack, onClose: close })

  const subject = pendingSelection ?? activeAnnotationDetail
  // `save` keeps the subject of the render it was called in. This ref holds that of the latest
  // commit, so comparing the two after the wait tells whether the user is still at the same
  // passage.
  const subjectRef = useRef(subject)
  useLayoutEffect(() => {
    subjectRef.current = subject
  })
  const [isSaving, setIsSaving] = useState(false)
  const save = async (draft: string, onSaved?: (saved: SavedFollowUp) => void) => {
    const note = draft.trim()
    if (isSaving || !note || !rootRef.current) return
    setIsSaving(true)
    let saved: SavedFollowUp | undefined
    try {
      saved = await storeNote(inputs, state, note, getCanonicalText(rootRef.current))
    } catch (error) {
      // Leaves the island open with its draft, and `finally` still ends the saving state.
      return logFailure(error)
    } finally {
      setIsSaving(false)
    }
    // While the owner was busy the user may have gone on to another passage.
    if (subjectRef.current === subject) {
      dispatch({ type: 'SUBMIT_SUCCESS' })
      clearDomSelection()
    }
    // Runs even if the user has moved on, since the note is stored. `saved` is undefined when
    // `storeNote` found nothing to store it in, and then nothing is sent.
    if (saved) onSaved?.(saved)
  }

  const remove = async () => {
    if (!messageId || !activeAnnotationDetail || !inputs.onRemoveAnnotation) return
    // Closes before the owner answers. The id is still at hand below, because this closure keeps
    // the detail of its own render.
    dispatch({ type: 'DELETE_SUCCESS' })
    await inputs.onRemoveAnnotation(messageId, activeAnnotationDetail.annotationId)
  }

  // In the compact view the page's own selection still marks the passage. Opening the follow-up
  // clears that selection, and the preview mark takes its place.
  const previewed = isCompactView ? null : pendingSelection
  const drawn = useMemo(
    () =>
      previewed && messageId
        ? [...annotations, createSelectionPreviewAnnotation(messageId, previewed, sessionId)]
        : annotations,
    [annotations, previewed, messageId, sessionId],
  )
  const { marks, chips } = useOverlayGeometry(rootRef, drawn, annotations)

  // Drawn from `renderState`, which outlives `state` while the island leaves. The handlers act on
  // the live state.
  const island: AnnotationIslandMenuProps | undefined = renderState && {
    anchor: renderState.selectionMenuAnchor,
    sourceKey: getAnnotationInteractionSourceKey(renderState, messageId),
    replayNonce: entry.count,
    transitionConfig: entry.transition,
    isVisible,
    activeView: renderState.selectionMenuView,
    mode: renderState.followUpMode,
    draft: renderState.followUpDraft,
    sendMessageKey: inputs.sendMessageKey,
    isSaving,
    onDraftChange: draft => dispatch({ type: 'SET_DRAFT', draft }),
    onOpenFollowUp: () => {
      clearDomSelection()
      dispatch({ type: 'OPEN_FOLLOW_UP_FROM_SELECTION' })
    },
    onCancel: isCompactView ? close : stepBack,
    onRequestBack: () => {
      if (!isCompactView) stepBack()
      return !isCompactView
    },
    onRequestEdit: () => dispatch({ type: 'REQUEST_EDIT' }),
    onSubmit: draft => void save(draft),
    onSubmitAndSend: onSaveAndSendFollowUp && (draft => void save(draft, onSaveAndSendFollowUp)),
    onDelete: renderState.activeAnnotationDetail ? () => void remove().catch(logFailure) : undefined,
    onExitComplete: handleExitComplete,
  }
  return { rootRef, layer: { marks, chips, onChipOpen: isInteractive ? openFromAnnotation : undefined }, island }
}
