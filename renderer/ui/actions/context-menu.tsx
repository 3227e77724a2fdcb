import { ContextMenu as Primitive } from 'radix-ui'
import type { ReactElement } from 'react'
import { cn } from '../cn'
import { MenuEntries, type MenuEntry, menuSurface } from './menu-entries'

export interface ContextMenuProps {
  /** The area that answers a right click. */
  children: ReactElement
  entries: MenuEntry[]
  onOpenChange?: (open: boolean) => void
  disabled?: boolean
}

export function ContextMenu({ children, entries, onOpenChange, disabled }: ContextMenuProps) {
  return (
    <Primitive.Root onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild disabled={disabled}>
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          collisionPadding={8}
          className={cn(menuSurface, 'max-w-90 [--menu-height:var(--radix-context-menu-content-available-height)]')}
        >
          <MenuEntries entries={entries} parts={Primitive} />
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
