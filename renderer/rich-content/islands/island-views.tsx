import { motion, useIsPresent } from 'motion/react'
import { Children, isValidElement, type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { cn } from '../../ui'
import { CONTENT_EASE, type IslandTransition, type MorphTarget } from './island-motion'

export interface IslandViewProps {
  id: string
  /** The sides that the content holds on to while the outline changes its size. */
  anchorX?: 'left' | 'center' | 'right'
  anchorY?: 'top' | 'center' | 'bottom'
  className?: string
  morphFrom?: MorphTarget | null
  lockScroll?: boolean
  /** Lays a shield over the page, and locks its scrolling. */
  blockOutsideInteraction?: boolean
}

export interface IslandView extends IslandViewProps {
  content: ReactNode
}

export interface IslandViewSize {
  id: string
  width: number
  height: number
}

/** Declares a view of the surrounding `Island`, which reads these properties. */
export const IslandContentView = ({ children }: IslandViewProps & { children?: ReactNode }) => children

/** Every child with an `id` is a view. */
export const readViews = (children: ReactNode): IslandView[] =>
  Children.toArray(children).flatMap(child =>
    isValidElement<IslandViewProps>(child) && typeof child.props.id === 'string'
      ? [{ ...child.props, content: child }]
      : [],
  )

const ALONG = { left: 'justify-start', center: 'justify-center', right: 'justify-end' }
const ACROSS = { top: 'items-start', center: 'items-center', bottom: 'items-end' }

const resolveAlignClass = ({ anchorX = 'center', anchorY = 'top' }: IslandViewProps) =>
  cn(ALONG[anchorX], ACROSS[anchorY])

interface ViewLayerProps {
  view: IslandView
  transition: IslandTransition
  onSize: (size: IslandViewSize) => void
}

/** A view at its own size, whatever that of the outline. One that leaves takes no room and no input any more. */
export function ViewLayer({ view, transition: { duration, blurPx }, onSize }: ViewLayerProps) {
  const present = useIsPresent()
  const content = useRef<HTMLDivElement>(null)
  const measure = useEffectEvent(({ offsetWidth: width, offsetHeight: height }: HTMLElement) => {
    if (width > 0 && height > 0) onSize({ id: view.id, width, height })
  })
  useLayoutEffect(() => {
    const element = content.current
    if (!present || !element) return
    const observer = new ResizeObserver(() => measure(element))
    observer.observe(element)
    return () => observer.disconnect()
  }, [present])
  const faded = { opacity: 0, filter: `blur(${blurPx}px)` }
  return (
    <motion.div
      inert={!present}
      aria-hidden={!present || undefined}
      initial={duration > 0 && faded}
      animate={{ opacity: 1, filter: 'blur(0px)' }}
      exit={faded}
      transition={{ duration, ease: CONTENT_EASE }}
      className={cn('flex size-full', resolveAlignClass(view), !present && 'absolute inset-0')}
    >
      <div ref={content} className={cn('w-max shrink-0', view.className)}>
        {view.content}
      </div>
    </motion.div>
  )
}
