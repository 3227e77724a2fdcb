import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../ui'
import { handleIslandEscape, type IslandDialogProps, IslandShield, useIslandDialog } from './island-dialog'
import { asksForEntry, DEFAULT_TRANSITION, type IslandTransitionConfig } from './island-motion'
import { type IslandView, type IslandViewSize, readViews, ViewLayer } from './island-views'
import { acquireBodyScrollLock, releaseBodyScrollLock } from './scroll-lock'
import { useIslandOutline } from './use-island-outline'

export interface IslandProps extends IslandDialogProps {
  /** The first view shows when none has this id. */
  activeViewId: string
  /** The views: `IslandContentView`, or any element with an `id`. */
  children: ReactNode
  /** Read aloud. */
  label?: string
  className?: string
  radius?: number
  transitionConfig?: IslandTransitionConfig
  onActiveViewSizeChange?: (size: IslandViewSize) => void
  /** The owner keeps a hidden island mounted until `onExitComplete`. */
  isVisible?: boolean
  onExitComplete?: () => void
  lockScrollWhileVisible?: boolean
  /** With a new key the island enters again. */
  replayEntryKey?: string | number
  replayOnVisible?: 'auto' | 'always'
  overlayZIndex?: number | string
  /** Where the shield is drawn, in place of the body: a modal overlay lets nothing outside it be touched. */
  shieldContainer?: HTMLElement | null
}

/** A small floating panel that shows one of its views and springs to the size of the next. */
export function Island({ children, activeViewId, ...props }: IslandProps) {
  const views = readViews(children)
  const active = views.find(view => view.id === activeViewId) ?? views[0]
  // An owner resets its state when it closes the island, which leaves with what it showed last.
  const shown = useRef(active)
  if (props.isVisible !== false) shown.current = active
  const view = shown.current
  return view ? <IslandOutline key={`replay:${props.replayEntryKey ?? 'default'}`} {...props} view={view} /> : null
}

function IslandOutline({
  view,
  label,
  className,
  radius = 12,
  transitionConfig = {},
  onActiveViewSizeChange,
  isVisible = true,
  onExitComplete,
  lockScrollWhileVisible = false,
  replayEntryKey,
  replayOnVisible = 'auto',
  overlayZIndex,
  shieldContainer,
  ...dialog
}: Omit<IslandProps, 'children' | 'activeViewId'> & { view: IslandView }) {
  const still = useReducedMotion()
  const transition = { ...DEFAULT_TRANSITION, ...transitionConfig }
  if (still) transition.duration = 0
  const milliseconds = transition.duration * 1_000
  const place = useRef<HTMLDivElement>(null)
  const outline = useRef<HTMLDivElement>(null)
  const { style, resize } = useIslandOutline({
    place,
    isVisible,
    enters: Boolean(view.morphFrom) || asksForEntry(transitionConfig) || replayEntryKey !== undefined,
    restarts: replayOnVisible === 'always',
    morphFrom: view.morphFrom,
    config: transitionConfig,
    transition,
  })
  const reportSize = useSettledSize(view.id, milliseconds + 80, onActiveViewSizeChange)
  useIslandDialog(outline, isVisible ? view.id : undefined, dialog)

  const completeExit = useEffectEvent(() => onExitComplete?.())
  useEffect(() => {
    if (isVisible) return
    const timer = setTimeout(() => completeExit(), Math.max(120, milliseconds + 40))
    return () => clearTimeout(timer)
  }, [isVisible, milliseconds])

  const locksScroll = isVisible && Boolean(view.lockScroll || view.blockOutsideInteraction || lockScrollWhileVisible)
  useEffect(() => {
    if (!locksScroll) return
    acquireBodyScrollLock()
    return releaseBodyScrollLock
  }, [locksScroll])

  const asDialog = dialog.dialogBehavior !== 'none' && {
    role: 'dialog',
    tabIndex: -1,
    'aria-modal': true,
    'aria-label': label,
    'data-dr-island-dialog': 'true',
  }
  return (
    <div ref={place} inert={!isVisible} aria-hidden={!isVisible || undefined} className="w-max">
      <motion.div
        ref={outline}
        {...asDialog}
        data-state={isVisible ? 'open' : 'closed'}
        style={{ ...style, borderRadius: radius }}
        className={cn(
          'window-no-drag relative box-content overflow-clip border bg-background text-foreground text-sm shadow-layer outline-none',
          className,
        )}
      >
        <AnimatePresence initial={false}>
          <ViewLayer
            key={view.id}
            view={view}
            transition={transition}
            onSize={size => {
              resize(size)
              reportSize(size)
            }}
          />
        </AnimatePresence>
      </motion.div>
      {isVisible &&
        view.blockOutsideInteraction &&
        createPortal(
          <IslandShield zIndex={overlayZIndex} onPress={() => handleIslandEscape(dialog)} />,
          shieldContainer ?? document.body,
        )}
    </div>
  )
}

/** Passes sizes on, but only once a new view has come to rest, and none twice. */
function useSettledSize(viewId: string, settleMs: number, onChange?: (size: IslandViewSize) => void) {
  const [size, setSize] = useState<IslandViewSize>()
  const [settled, setSettled] = useState(false)
  useEffect(() => {
    if (!viewId) return
    setSettled(false)
    const timer = setTimeout(() => setSettled(true), settleMs)
    return () => clearTimeout(timer)
  }, [viewId, settleMs])
  const report = useEffectEvent((next: IslandViewSize) => onChange?.(next))
  const reported = useRef<IslandViewSize>(undefined)
  useEffect(() => {
    if (!settled || size?.id !== viewId) return
    const last = reported.current
    if (last?.id === size.id && last.width === size.width && last.height === size.height) return
    reported.current = size
    report(size)
  }, [settled, size, viewId])
  return setSize
}
