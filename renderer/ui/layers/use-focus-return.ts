import { type FocusEvent, useRef } from 'react'

/** Where the focus returns from each layer: to its opener, or where it would from the layer of that one. */
const waysBack = new WeakMap<EventTarget, Element[]>()

/** Gives the focus back to where it was before a layer opened; the toolkit does so only for layers with a trigger. */
export function useFocusReturn() {
  const wayBack = useRef<Element[]>([])
  const remember = (layer: EventTarget | null, focused: Element | null) => {
    const opener = openerOf(focused)
    const below = opener?.closest('[role="dialog"]')
    wayBack.current = opener ? [opener, ...((below && waysBack.get(below)) ?? [])] : []
    if (layer) waysBack.set(layer, wayBack.current)
  }
  return {
    onOpenAutoFocus: (event: Event) => remember(event.target, document.activeElement),
    /** The toolkit reports no opening when a control with `autoFocus` has taken the focus before it. */
    onFocus: ({ currentTarget, relatedTarget }: FocusEvent) => {
      if (!waysBack.has(currentTarget)) remember(currentTarget, relatedTarget)
    },
    onCloseAutoFocus: (event: Event) => {
      event.preventDefault()
      // A dialog that has made way for this one took its button with it.
      const place = wayBack.current.find(({ isConnected }) => isConnected)
      if (place instanceof HTMLElement) place.focus()
    },
  }
}

/** A menu is gone by then: its button counts. */
function openerOf(active: Element | null): Element | null {
  const button = active?.closest('[role="menu"]')?.getAttribute('aria-labelledby')
  return button ? openerOf(document.getElementById(button)) : active
}
