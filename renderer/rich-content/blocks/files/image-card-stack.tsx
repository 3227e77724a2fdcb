/*
 * Draws pictures as a pile in which the top card can be dragged sideways or tapped. The pile holds
 * no order of its own: the parent passes the position on top, a swipe reports the next one through
 * onChange, and the new value gives each card another place. Each card then springs to the height
 * and size of its place, while its drag offset springs back to zero.
 */
import { animate, cubicBezier, MotionConfig, motion, useMotionValue, useTransform } from 'motion/react'
import { useCallback, useRef, useState } from 'react'

export interface StackEntry {
  /** Its position among all pictures, of which some may be missing here. */
  position: number
  src: string
  alt: string
  ratio?: number
}

export interface ImageCardStackProps {
  items: readonly StackEntry[]
  /** The position of the picture on top. */
  current: number
  onChange: (position: number) => void
  onTap: (position: number) => void
}

const STEP = 12
const MAX_TILT = 5
const SMALLEST_SWIPE = 80
/** Pixels a second at which a short flick counts too. */
const SWIPE_SPEED = 50
/** Milliseconds in which the end of a drag is no tap. */
const TAP_REST = 260
const easeIn = cubicBezier(0.42, 0, 1, 1)

/** A pile of pictures. The top one is swiped aside, and comes back below the others. */
export function ImageCardStack({ items, current, onChange, onTap }: ImageCardStackProps) {
  // Stands in until the observer reports the real width. Half the width is the distance of a
  // swipe, but at least 80 pixels: 400 gives 200, and 100 gives 80.
  const [width, setWidth] = useState(400)
  // The empty dependency list keeps this ref the same function, so React doesn't detach it and
  // build a new observer on each render.
  const measure = useCallback((stack: HTMLDivElement | null) => {
    if (!stack) return
    const sizes = new ResizeObserver(() => setWidth(stack.clientWidth))
    sizes.observe(stack)
    return () => sizes.disconnect()
  }, [])
  const count = items.length
  // Falls back to the first card when the chosen picture is missing here. Places count onward from
  // the top and wrap around: with three cards and top 1, cards 0, 1 and 2 get places 2, 0 and 1.
  const top = Math.max(
    items.findIndex(({ position }) => position === current),
    0,
  )
  return (
    <MotionConfig reducedMotion="user">
      <div ref={measure} className="relative size-full">
        {items.map((entry, index) => (
          <StackImage
            key={entry.position}
            src={entry.src}
            alt={entry.alt}
            ratio={entry.ratio}
            index={index}
            place={(index - top + count) % count}
            count={count}
            swipeDistance={Math.max(SMALLEST_SWIPE, width / 2)}
            onSwipe={() => onChange(items[(top + 1) % count]?.position ?? 0)}
            onTap={() => onTap(entry.position)}
          />
        ))}
      </div>
    </MotionConfig>
  )
}

interface StackImageProps extends Omit<StackEntry, 'position'> {
  index: number
  /** 0 is the top of the pile. */
  place: number
  count: number
  swipeDistance: number
  onSwipe: () => void
  onTap: () => void
}

function StackImage({ src, alt, ratio = 4 / 3, index, place, count, swipeDistance, onSwipe, onTap }: StackImageProps) {
  const x = useMotionValue(0)
  // The tilt comes from the index, not the place, so a card keeps its angle as the pile turns.
  // Card 1 leans about 4.2 degrees, and a drag of 80 pixels adds 2.
  const rotate = useTransform(x, offset => MAX_TILT * Math.sin(index) + offset / 40)
  // Minus infinity lets a tap count before there has been any drag.
  const draggedAt = useRef(Number.NEGATIVE_INFINITY)
  const isTop = place === 0
  // Moves the pile up by nearly half its spread, to keep it about centred. Three cards give 10.8,
  // so they lie at -10.8, 1.2 and 13.2.
  const lift = 0.45 * STEP * (count - 1)
  // Runs from 0 at the top to 1 at the bottom, which scales cards from 1 down to 0.84. A single
  // card would divide by zero, so it gets 0.
  const depth = count > 1 ? place / (count - 1) : 0
  return (
    <div
      className="pointer-events-none absolute inset-0 flex items-center justify-center"
      style={{ zIndex: count - place }}
    >
      <motion.button
        type="button"
        tabIndex={isTop ? 0 : -1}
        aria-hidden={!isTop}
        drag={isTop && 'x'}
        dragMomentum={false}
        initial={{ opacity: 0, scale: 0.3, y: 2 * STEP - lift }}
        animate={{ opacity: 1, scale: 1 - 0.16 * easeIn(depth), y: STEP * place - lift }}
        whileTap={isTop ? { scale: 0.98 } : undefined}
        transition={{ type: 'spring', stiffness: 600, damping: 30 }}
        style={{ x, rotate, aspectRatio: ratio }}
        className="pointer-events-auto h-4/5 max-w-full overflow-hidden rounded-lg bg-background shadow-layer"
        onDragStart={() => {
          draggedAt.current = performance.now()
        }}
        onDragEnd={(_event, { offset, velocity }) => {
          const isSwiped = Math.abs(offset.x) > swipeDistance || Math.abs(velocity.x) > SWIPE_SPEED
          if (isSwiped) onSwipe()
          // Runs after a swipe too: the card returns to the middle while its new place puts it
          // below the others.
          animate(x, 0, { type: 'spring', stiffness: isSwiped ? 600 : 300, damping: 50 })
        }}
        onTap={() => isTop && performance.now() - draggedAt.current >= TAP_REST && onTap()}
      >
        <img src={src} alt={alt} draggable={false} className="pointer-events-none size-full max-h-none! object-cover" />
      </motion.button>
    </div>
  )
}
