import { Tooltip as Primitive } from 'radix-ui'
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { cn } from '../cn'

/** Milliseconds that the pointer rests before a tooltip shows. Where people read, one that came at once would be in the way. */
export const TooltipDelay = createContext(0)

export interface TooltipProps {
  content: ReactNode
  /** The control that it explains. */
  children: ReactElement
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  /** In place of the surrounding `TooltipDelay`. */
  delay?: number
  open?: boolean
  onOpenChange?: (open: boolean) => void
  className?: string
}

export function Tooltip({
  content,
  children,
  side = 'top',
  align,
  delay,
  open,
  onOpenChange,
  className,
}: TooltipProps) {
  const usualDelay = useContext(TooltipDelay)
  const [isDismissed, setDismissed] = useState(false)
  return (
    <Primitive.Provider delayDuration={delay ?? usualDelay} disableHoverableContent>
      <Primitive.Root
        open={open}
        onOpenChange={next => {
          setDismissed(false)
          onOpenChange?.(next)
        }}
      >
        <Primitive.Trigger
          asChild
          onFocus={event => {
            // A closing menu gives the focus back to its button; that is no question about the button.
            if (!event.currentTarget.matches(':focus-visible')) event.preventDefault()
          }}
        >
          {children}
        </Primitive.Trigger>
        {content && !isDismissed ? (
          <Primitive.Portal>
            <Primitive.Content
              side={side}
              align={align}
              sideOffset={6}
              collisionPadding={8}
              className={cn(
                'layer-motion pointer-events-none z-(--z-tooltip) max-w-80 rounded-md bg-foreground px-2 py-1 text-background text-xs',
                className,
              )}
            >
              {content}
              <EscapePassing onEscape={() => setDismissed(true)} />
            </Primitive.Content>
          </Primitive.Portal>
        ) : null}
      </Primitive.Root>
    </Primitive.Provider>
  )
}

/**
 * The toolkit takes an open tooltip for the topmost layer, which would keep the Escape that is meant for the dialog
 * below. So the tooltip goes before the key gets there, and the layers look anew which of them is on top.
 */
function EscapePassing({ onEscape }: { onEscape: () => void }) {
  const onKeyDown = useEffectEvent(({ key, isComposing }: KeyboardEvent) => {
    if (key !== 'Escape' || isComposing) return
    flushSync(onEscape)
    flushSync(() => document.dispatchEvent(new CustomEvent('dismissableLayer.update')))
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    window.addEventListener('keydown', listener, true)
    return () => window.removeEventListener('keydown', listener, true)
  }, [])
  return null
}
