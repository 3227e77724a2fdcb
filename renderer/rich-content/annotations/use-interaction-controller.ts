/*
 * Holds the reducer state of one message's interaction and a counter with the transition for each
 * opening. All ways in raise the counter and then dispatch, and a request from outside goes
 * through the same function as a chip. Such a request waits until its annotation is in the list
 * and is answered once per nonce.
 */
import { type RefObject, useCallback, useEffect, useEffectEvent, useReducer, useRef, useState } from 'react'
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import {
  buildAnnotationChipEntryTransition,
  buildSelectionEntryTransition,
  type PointerSnapshot,
} from '../islands/island-motion'
import type { OpenAnnotationRequest } from './annotation-inputs'
import { getAnnotationNoteText } from './annotation-notes'
import {
  type AnnotationDetail,
  annotationInteractionReducer,
  type FollowUpMode,
  initialAnnotationInteractionState,
} from './interaction'
import type { PendingSelection } from './new-annotations'

/** The interaction of one message, and the three ways into it: a selection, a chip, a request from outside. */
export function useAnnotationInteractionController(
  rootRef: RefObject<HTMLElement | null>,
  annotations: readonly MessageAnnotation[],
  request: OpenAnnotationRequest | undefined,
) {
  const [state, dispatch] = useReducer(annotationInteractionReducer, initialAnnotationInteractionState)
  // Each opening counts, so that the island enters again even for the same passage.
  const [entry, setEntry] = useState(() => ({ count: 0, transition: buildAnnotationChipEntryTransition() }))

  const openFromSelection = (selection: PendingSelection, from: PointerSnapshot | undefined, to: PointerSnapshot) => {
    setEntry(({ count }) => ({ count: count + 1, transition: buildSelectionEntryTransition(from, to) }))
    dispatch({ type: 'OPEN_FROM_SELECTION', selection })
  }

  const openFromAnnotation = useCallback(
    (detail: AnnotationDetail, mode: FollowUpMode = 'view') => {
      // An id that is not in the list opens nothing and leaves the counter as it was.
      const annotation = annotations.find(({ id }) => id === detail.annotationId)
      if (!annotation) return
      setEntry(({ count }) => ({ count: count + 1, transition: buildAnnotationChipEntryTransition() }))
      dispatch({ type: 'OPEN_FROM_ANNOTATION', detail, noteText: getAnnotationNoteText(annotation), mode })
    },
    [annotations],
  )

  const handled = useRef<OpenAnnotationRequest>(undefined)
  // Counts from 1, so the third annotation gives 3, and 0 means that there is no request or its
  // annotation is not in the list yet.
  const index = annotations.findIndex(({ id }) => id === request?.annotationId) + 1
  const consumeExternalOpenRequest = useEffectEvent((request: OpenAnnotationRequest, index: number) => {
    const box = rootRef.current?.getBoundingClientRect()
    // Without a root the request stays unhandled. The nonce stops a second opening when the effect
    // runs again, for example because the annotation's index has changed.
    if (!box || (handled.current && handled.current.nonce === request.nonce)) return
    handled.current = request
    // A request without an anchor opens at the middle of the root, 20 pixels below its top: with
    // left 100 and width 600, `anchorX` is 400.
    const { annotationId, mode, anchorX = box.left + box.width / 2, anchorY = box.top + 20 } = request
    openFromAnnotation({ annotationId, index, anchorX, anchorY }, mode)
  })
  useEffect(() => {
    if (request && index > 0) consumeExternalOpenRequest(request, index)
  }, [request, index])

  return { state, dispatch, entry, openFromSelection, openFromAnnotation }
}
