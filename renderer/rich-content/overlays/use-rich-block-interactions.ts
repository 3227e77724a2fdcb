/*
 * Keeps one scale and one translation for the content of an overlay and changes them by wheel,
 * keys, mouse and the calls of buttons. Steps, presets, fit and reset go through animateTo, while
 * wheel and drag switch the animation off so that the content follows the hand at once. Whoever
 * draws the content applies both values and calls setIsAnimating(false) when the transition ends.
 */
import { type MouseEvent, type RefObject, useEffect, useState } from 'react'
import {
  clampScale,
  computeFitScale,
  cursorAnchoredTranslate,
  type Point,
  RICH_BLOCK_DEFAULTS,
  type Size,
  zoomStepScale,
} from './zoom-math'

export interface RichBlockInteractionOptions {
  isOpen: boolean
  /** The area that shows the content. It may appear later than the hook runs. */
  containerRef: RefObject<HTMLElement | null>
  minScale?: number
  maxScale?: number
  zoomStepFactor?: number
  wheelSensitivity?: { mouse: number; trackpadPinch: number }
  keyboardShortcuts?: boolean
}

interface View {
  scale: number
  /** From the centre of the area to the centre of the content, in pixels of the screen. */
  translate: Point
}

const CENTRE: Point = { x: 0, y: 0 }
const START: View = { scale: 1, translate: CENTRE }

export type RichBlockInteractions = ReturnType<typeof useRichBlockInteractions>

/** Zooms and moves what a full-window view shows. */
export function useRichBlockInteractions({
  isOpen,
  containerRef,
  minScale = RICH_BLOCK_DEFAULTS.minScale,
  maxScale = RICH_BLOCK_DEFAULTS.maxScale,
  zoomStepFactor = RICH_BLOCK_DEFAULTS.zoomStepFactor,
  wheelSensitivity = RICH_BLOCK_DEFAULTS.wheelSensitivity,
  keyboardShortcuts = true,
}: RichBlockInteractionOptions) {
  const [view, setView] = useState(START)
  const [isAnimating, setIsAnimating] = useState(false)
  /** What a drag adds to the place of the mouse. */
  const [grip, setGrip] = useState<Point>()

  // Resetting while rendering, not in an effect, keeps the zoom of the last opening from being
  // painted for a moment. React renders again at once, and the two values are then equal, which
  // ends the loop.
  const [wasOpen, setWasOpen] = useState(isOpen)
  if (wasOpen !== isOpen) {
    setWasOpen(isOpen)
    setView(START)
    setIsAnimating(false)
    setGrip(undefined)
  }

  const animateTo = (change: View | ((old: View) => View)) => {
    setIsAnimating(true)
    setView(change)
  }
  const reset = () => animateTo(START)
  // Zooms around the centre of the area. From scale 1 and x 40, a step in by 1.25 gives scale 1.25
  // and x 0 - 1.25 * (0 - 40) = 50. At a limit the ratio is 1 and nothing moves.
  const zoomByStep = (direction: 'in' | 'out') =>
    animateTo(({ scale, translate }) => {
      const next = zoomStepScale(scale, direction, zoomStepFactor, minScale, maxScale)
      return { scale: next, translate: cursorAnchoredTranslate(translate, CENTRE, next / scale) }
    })
  const zoomToPreset = (percent: number) =>
    animateTo({ scale: clampScale(percent / 100, minScale, maxScale), translate: CENTRE })
  // Without a size of the content or an area in the page it goes back to the start.
  const zoomToFit = (content?: Size) => {
    const area = containerRef.current?.getBoundingClientRect()
    if (!area || !content) return reset()
    animateTo({ scale: computeFitScale(area, content, minScale, maxScale), translate: CENTRE })
  }

  // Listens on the window, so a drag goes on when the mouse leaves the area. The grip stays the
  // same throughout, so one drag subscribes once.
  useEffect(() => {
    if (!grip) return
    const move = ({ clientX, clientY }: globalThis.MouseEvent) =>
      setView(({ scale }) => ({ scale, translate: { x: clientX + grip.x, y: clientY + grip.y } }))
    const drop = () => setGrip(undefined)
    addEventListener('mousemove', move)
    addEventListener('mouseup', drop)
    return () => {
      removeEventListener('mousemove', move)
      removeEventListener('mouseup', drop)
    }
  }, [grip])

  // Taken apart so that the effect depends on two numbers. A caller that writes the object inline
  // would otherwise cause a new subscription on every render.
  const { mouse, trackpadPinch } = wheelSensitivity
  useEffect(() => {
    if (!isOpen) return
    const zoom = (event: WheelEvent) => {
      const area = containerRef.current
      if (!area || !(event.target instanceof Node) || !area.contains(event.target)) return
      // Takes effect only because the listener is registered with passive: false. Chromium treats
      // wheel listeners on the window as passive by default.
      event.preventDefault()
      event.stopPropagation()
      const { left, top, width, height } = area.getBoundingClientRect()
      // Counted from the centre, like translate. In an area 800 wide that starts at 0, clientX 500
      // gives x 100.
      const cursor = { x: event.clientX - left - width / 2, y: event.clientY - top - height / 2 }
      // Chromium sends a pinch on a trackpad as a wheel with the Ctrl key.
      const factor = 2 ** (-event.deltaY * (event.ctrlKey ? trackpadPinch : mouse))
      setIsAnimating(false)
      setView(({ scale, translate }) => {
        const next = clampScale(scale * factor, minScale, maxScale)
        return { scale: next, translate: cursorAnchoredTranslate(translate, cursor, next / scale) }
      })
    }
    // On the window, since the dialog puts the area into the page after this effect has run.
    addEventListener('wheel', zoom, { capture: true, passive: false })
    return () => removeEventListener('wheel', zoom, { capture: true })
  }, [isOpen, containerRef, minScale, maxScale, mouse, trackpadPinch])

  // Has no dependency list on purpose: it subscribes after each render, so the keys use the
  // current limits and step.
  useEffect(() => {
    if (!isOpen || !keyboardShortcuts) return
    const press = (event: KeyboardEvent) => {
      if (!event.metaKey && !event.ctrlKey) return
      if (event.key === '=' || event.key === '+') zoomByStep('in')
      else if (event.key === '-') zoomByStep('out')
      else if (event.key === '0') reset()
      else return
      // The window would zoom its whole page.
      event.preventDefault()
    }
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  })

  return {
    ...view,
    isDragging: grip !== undefined,
    isAnimating,
    setIsAnimating,
    zoomByStep,
    zoomToPreset,
    zoomToFit,
    reset,
    onMouseDown: (event: MouseEvent) => {
      if (event.button !== 0) return
      event.preventDefault()
      setIsAnimating(false)
      // With the content at x 30 and a press at 100 the grip is -70, so a move to 120 puts the
      // content at x 50, without a jump at the start.
      setGrip({ x: view.translate.x - event.clientX, y: view.translate.y - event.clientY })
    },
    onDoubleClick: reset,
  }
}
