import type { ReactElement } from 'react'
import { Menu, type MenuEntry } from '../../ui'

export interface SimpleDropdownProps {
  trigger: ReactElement
  entries: MenuEntry[]
  /** The edge of the trigger at which the menu stands. */
  align?: 'start' | 'end'
  onOpenChange?: (open: boolean) => void
  className?: string
}

/** A menu inside something that answers clicks itself: neither the trigger nor a choice reaches what lies around. */
export const SimpleDropdown = ({ align = 'end', ...menu }: SimpleDropdownProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it only keeps clicks inside.
  <span className="inline-flex" onClick={event => event.stopPropagation()}>
    <Menu align={align} {...menu} />
  </span>
)
