import { Tooltip as Primitive } from 'radix-ui'
import type { ReactElement, ReactNode } from 'react'
import { cn } from '../cn'

export interface TooltipProps {
  content: ReactNode
  /** The control that it explains. */
  children: ReactElement
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  /** Milliseconds that the pointer rests before it shows. */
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
  delay = 0,
  open,
  onOpenChange,
  className,
}: TooltipProps) {
  return (
    <Primitive.Provider delayDuration={delay} disableHoverableContent>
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
