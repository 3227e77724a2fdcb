import { Tooltip as Primitive } from 'radix-ui'
import { createContext, type ReactElement, type ReactNode, useContext } from 'react'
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
  return (
    <Primitive.Provider delayDuration={delay ?? usualDelay} disableHoverableContent>
      <Primitive.Root open={open} onOpenChange={onOpenChange}>
        <Primitive.Trigger
          asChild
          onFocus={event => {
            // A closing menu gives the focus back to its button; that is no question about the button.
            if (!event.currentTarget.matches(':focus-visible')) event.preventDefault()
          }}
        >
          {children}
        </Primitive.Trigger>
        {content ? (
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
            </Primitive.Content>
          </Primitive.Portal>
        ) : null}
      </Primitive.Root>
    </Primitive.Provider>
  )
}
