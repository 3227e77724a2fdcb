import type { MouseEvent } from 'react'

/** For a card or row that opens as a whole: buttons on it, and texts that somebody marks, keep their own meaning. */
export function openUnlessHandled(event: MouseEvent<HTMLElement>, onOpen: () => void) {
  const { target, currentTarget } = event
  // React hands on clicks in menus and dialogs that were opened from here, though they lie elsewhere.
  if (!(target instanceof Element) || !currentTarget.contains(target)) return
  if (target.closest('button, a, input, label, [role="switch"]')) return
  if (window.getSelection()?.type === 'Range') return
  onOpen()
}
