import { DropdownMenu } from 'radix-ui'
import type { ComponentProps, ReactElement } from 'react'
import { cn } from '../cn'
import { MenuEntries, type MenuEntry, menuSurface } from './menu-entries'

export interface MenuProps {
  /** The button that opens the menu. */
  trigger: ReactElement
  entries: MenuEntry[]
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  width?: number
  open?: boolean
  onOpenChange?: (open: boolean) => void
  className?: string
  contentProps?: Omit<ComponentProps<typeof DropdownMenu.Content>, 'children' | 'className'>
}

export function Menu({
  trigger,
  entries,
  side,
  align = 'start',
  width,
  open,
  onOpenChange,
  className,
  contentProps,
}: MenuProps) {
  return (
    <DropdownMenu.Root open={open} onOpenChange={onOpenChange}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          style={{ width }}
          {...contentProps}
          className={cn(
            menuSurface,
            'max-w-90 [--menu-height:var(--radix-dropdown-menu-content-available-height)]',
            className,
          )}
        >
          <MenuEntries entries={entries} parts={DropdownMenu} />
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}
