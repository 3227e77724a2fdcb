import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps, ReactElement, ReactNode } from 'react'
import { cn } from '../cn'
import { useLayerHome } from './layer-home'

const popoverSurface =
  'layer-motion z-(--z-floating-menu) max-w-(--radix-popover-content-available-width) rounded-lg border bg-background text-foreground text-sm shadow-layer outline-none'

export interface PopoverProps {
  /** The button that opens and closes it. */
  trigger?: ReactElement
  /** What it lies beside, where that is not the trigger. */
  anchor?: ReactElement
  children: ReactNode
  label?: string
  open?: boolean
  onOpenChange?: (open: boolean) => void
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  sideOffset?: number
  width?: number | string
  /** The element that it is drawn into; the end of the page or of the surrounding dialog unless given. */
  container?: HTMLElement | null
  /** Leaves the focus where it is, for lists that follow what somebody types. */
  keepFocus?: boolean
  className?: string
  contentProps?: Omit<ComponentProps<typeof Primitive.Content>, 'children' | 'className'>
}

export function Popover({
  trigger,
  anchor,
  children,
  label,
  open,
  onOpenChange,
  side,
  align = 'start',
  sideOffset = 4,
  width,
  container,
  keepFocus = false,
  className,
  contentProps,
}: PopoverProps) {
  const home = useLayerHome()
  const leaveFocus = keepFocus ? (event: Event) => event.preventDefault() : undefined
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      {trigger && <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>}
      {anchor && <Primitive.Anchor asChild>{anchor}</Primitive.Anchor>}
      <Primitive.Portal container={container ?? home}>
        <Primitive.Content
          aria-label={label}
          side={side}
          align={align}
          sideOffset={sideOffset}
          collisionPadding={8}
          style={{ width }}
          onOpenAutoFocus={leaveFocus}
          onCloseAutoFocus={leaveFocus}
          {...contentProps}
          className={cn(popoverSurface, 'p-3', className)}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
