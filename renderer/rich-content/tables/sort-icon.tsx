import { ChevronDown, ChevronsUpDown, ChevronUp } from 'lucide-react'
import type { Sort } from './sort-and-group'

/** Which way a column is sorted, or that it can be. */
export function SortIcon({ direction }: { direction?: Sort['direction'] }) {
  if (!direction) return <ChevronsUpDown aria-hidden className="size-3 shrink-0 text-foreground/30" />
  const Arrow = direction === 'asc' ? ChevronUp : ChevronDown
  return <Arrow aria-hidden className="size-3 shrink-0 text-accent" />
}
