import { ChevronRight } from 'lucide-react'
import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import { memo, type ReactNode, useDeferredValue, useState } from 'react'
import { cn, EllipsisText, ErrorNote, Tooltip } from '../../ui'

const EASE = [0.4, 0, 0.2, 1] as const
const MAX_GLYPHS = 8
const NO_ITEMS: readonly CapabilitySummaryItem[] = []

export interface CapabilitySummaryItem {
  key: string
  title: string
  glyph: ReactNode
}

export interface CapabilitySectionProps {
  label: string
  /** Its place in the panel: the cards enter one after the other. */
  index: number
  items: readonly CapabilitySummaryItem[]
  empty: ReactNode
  /** The button that adds one. */
  add: ReactNode
  /** Why the list could not be loaded. */
  error?: string
  onRetry?: () => void
  /** The rows, drawn only while the card is open. */
  children: ReactNode
}

/** One kind of capability: its signs at a glance, and its rows when it is opened. */
export function CapabilitySection({
  label,
  index,
  items,
  empty,
  add,
  error,
  onRetry,
  children,
}: CapabilitySectionProps) {
  const [isWanted, setWanted] = useState(false)
  const isStill = useReducedMotion()
  const count = items.length
  // The lists come when the user begins to type, so their signs give way to the keys.
  const signs = useDeferredValue(items, NO_ITEMS)
  const isOpen = isWanted && count > 0
  return (
    <motion.section
      aria-label={label}
      initial={isStill ? false : { opacity: 0, y: 4 }}
      animate={{ opacity: 1, y: 0 }}
      transition={{ duration: 0.18, delay: Math.min(index * 0.03, 0.12), ease: EASE }}
      className="shrink-0 rounded-lg border p-1.5"
    >
      <div className="flex items-center gap-1">
        <button
          type="button"
          disabled={count === 0}
          aria-expanded={isOpen}
          onClick={() => setWanted(!isOpen)}
          className="flex h-7 min-w-0 flex-1 select-none items-center gap-1.5 rounded-md px-1.5 font-medium transition-colors enabled:hover:bg-hover"
        >
          {label}
          {count > 0 && (
            <>
              <span className="font-normal text-muted-foreground tabular-nums">{count}</span>
              <ChevronRight
                className={cn(
                  'size-3.5 text-muted-foreground transition-transform duration-180 ease-in-out',
                  isOpen && 'rotate-90',
                )}
              />
            </>
          )}
        </button>
        {add}
      </div>
      {error && (
        <ErrorNote onRetry={onRetry} className="mt-1">
          {error}
        </ErrorNote>
      )}
      {count > 0 && <CapabilitySummaryRow items={signs} />}
      {count === 0 && !error && <p className="px-1.5 py-1.75 text-muted-foreground text-xs">{empty}</p>}
      <AnimatePresence initial={false}>
        {isOpen && (
          <motion.div
            initial={{ height: 0, opacity: 0 }}
            animate={{ height: 'auto', opacity: 1 }}
            exit={{ height: 0, opacity: 0 }}
            transition={{ duration: isStill ? 0 : 0.2, ease: EASE }}
            className="overflow-hidden"
          >
            <ul className="mt-1 border-t pt-1">{children}</ul>
          </motion.div>
        )}
      </AnimatePresence>
    </motion.section>
  )
}

const CapabilitySummaryRow = memo(({ items }: { items: readonly CapabilitySummaryItem[] }) => (
  <div className="flex h-8 items-center gap-1 px-1.5">
    {items.slice(0, MAX_GLYPHS).map(({ key, title, glyph }) => (
      <Tooltip key={key} content={title}>
        <span role="img" aria-label={title} className="flex size-6 shrink-0 items-center justify-center">
          {glyph}
        </span>
      </Tooltip>
    ))}
    {items.length > MAX_GLYPHS && (
      <span className="shrink-0 pl-0.5 text-muted-foreground text-xs tabular-nums">+{items.length - MAX_GLYPHS}</span>
    )}
  </div>
))

/** For a button of a row that shows only under the pointer or with the keyboard's focus. */
export const SHOWN_ON_HOVER = 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 aria-busy:opacity-100'

interface CapabilityRowProps {
  glyph: ReactNode
  name: string
  /** Shown over the name. */
  hint?: string
  /** Its controls. */
  children: ReactNode
}

/** Not painted while it is out of sight: two hundred rows would add to each frame of the whole page. */
export const CapabilityRow = ({ glyph, name, hint, children }: CapabilityRowProps) => (
  <li className="group flex h-9 items-center gap-2 rounded-md px-1.5 transition-colors [content-visibility:auto] hover:bg-foreground-3">
    {glyph}
    {hint ? (
      <Tooltip content={hint} delay={300} side="left">
        <span className="min-w-0 flex-1 truncate">{name}</span>
      </Tooltip>
    ) : (
      <EllipsisText className="flex-1">{name}</EllipsisText>
    )}
    <span className="flex shrink-0 items-center gap-0.5">{children}</span>
  </li>
)
