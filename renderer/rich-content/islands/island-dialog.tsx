import { type RefObject, type SyntheticEvent, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'

export interface IslandDialogProps {
  /** What Escape and the shield do. With "none" the island is no dialog. */
  dialogBehavior?: 'back-or-close' | 'close-only' | 'none'
  /** Answers true when it went a step back. */
  onRequestBack?: () => boolean
  onRequestClose?: () => void
  dismissOnPointerDownOutside?: boolean
}

/** Goes a step back or closes, and says whether it did either. */
export function handleIslandEscape({
  dialogBehavior = 'back-or-close',
  onRequestBack,
  onRequestClose,
}: IslandDialogProps) {
  if (dialogBehavior === 'none') return false
  if (dialogBehavior === 'back-or-close' && onRequestBack?.()) return true
  onRequestClose?.()
  return onRequestClose !== undefined
}

/** Focus, Escape and presses outside, while the view `shownViewId` shows. */
export function useIslandDialog(
  outline: RefObject<HTMLElement | null>,
  shownViewId: string | undefined,
  props: IslandDialogProps,
) {
  const shown = shownViewId !== undefined
  const modal = shown && props.dialogBehavior !== 'none'

  const opener = useRef<Element | null>(null)
  useLayoutEffect(() => {
    const element = outline.current
    const inside = element?.contains(document.activeElement)
    if (modal && shownViewId) {
      if (!inside) opener.current ??= document.activeElement
      element?.focus({ preventScroll: true })
    } else {
      if (inside && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true })
      opener.current = null
    }
  }, [modal, shownViewId, outline])

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // An open menu of the island closes first, by itself.
    if (event.key !== 'Escape' || outline.current?.querySelector('[aria-haspopup][aria-expanded="true"]')) return
    // This Escape ends the composition, and nothing else may hear it.
    if (event.isComposing) return event.stopPropagation()
    if (!handleIslandEscape(props)) return
    event.preventDefault()
    event.stopPropagation()
  })
  useLayoutEffect(() => {
    if (!modal) return
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    // The window hears it before the document, where Radix would close the overlay below the island.
    window.addEventListener('keydown', listener, true)
    return () => window.removeEventListener('keydown', listener, true)
  }, [modal])

  const onPointerDown = useEffectEvent(({ target }: PointerEvent) => {
    if (!(target instanceof Node && outline.current?.contains(target))) props.onRequestClose?.()
  })
  const dismissable = shown && props.dismissOnPointerDownOutside
  useEffect(() => {
    if (!dismissable) return
    const listener = (event: PointerEvent) => onPointerDown(event)
    document.addEventListener('pointerdown', listener, true)
    return () => document.removeEventListener('pointerdown', listener, true)
  }, [dismissable])
}

export function swallow(event: Event | SyntheticEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/** Covers the window below the island and takes its clicks. */
export function IslandShield({ zIndex, onPress }: { zIndex?: number | string; onPress: () => void }) {
  // A drag that selects text in the island often ends out here, and must not throw that text away.
  const pressed = useRef(false)
  return (
    <div
      aria-hidden
      data-dr-island-blocker="true"
      className="window-no-drag fixed inset-0"
      style={{ zIndex }}
      onMouseDown={swallow}
      onPointerDown={event => {
        swallow(event)
        pressed.current = true
      }}
      onPointerLeave={() => {
        pressed.current = false
      }}
      onPointerUp={event => {
        swallow(event)
        if (pressed.current) onPress()
        pressed.current = false
      }}
    />
  )
}
